import { TimeoutError, withTimeout } from '@/common/timing';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from './connector-context';
import { logCopy } from './log-copy';
import type { ChannelMessage } from './message-codec';
import { DEFAULT_TIMEOUT, RequestError } from './request-error';

const MAX_ID = 60_000;

interface Caller {
  resolve(reply: ChannelMessage): void;
  reject(error: RequestError): void;
}

/** Requests of the new protocol: sent as frames, and matched to their replies by id. */
export class SocketRequester implements Requester {
  private lastId = 0;
  private readonly callers = new Map<number, Caller>();

  async sendRequest(
    context: ConnectorContext,
    _entry: RequestEntry,
    record: RequestRecord,
  ): Promise<unknown> {
    // Several pipelines share one socket, each with a count of its own.
    this.lastId = (this.lastId % MAX_ID) + 1;
    const id = this.lastId;
    if (!context.isOpen) throw new RequestError('disconnected', 'device disconnected');
    context.sendFrame({ ...record, reqId: id });
    const reply = new Promise<ChannelMessage>((resolve, reject) => this.callers.set(id, { resolve, reject }));
    try {
      return await withTimeout(reply, record.timeout || DEFAULT_TIMEOUT);
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      throw new RequestError('timeout', `wsRequest timeout. param: ${logCopy(record)}`);
    } finally {
      this.callers.delete(id);
    }
  }

  handleResponse(message: ChannelMessage): void {
    this.callers.get(message.transactionId!)?.resolve(message);
  }

  close(): void {
    for (const caller of this.callers.values()) {
      caller.reject(new RequestError('disconnected', 'device disconnected'));
    }
  }
}
