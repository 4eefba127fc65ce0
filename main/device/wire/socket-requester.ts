import { hasPassed, TimeoutError, withTimeout } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from './connector-context';
import { logCopy } from './log-copy';
import type { ChannelMessage } from './message-codec';
import { DEFAULT_TIMEOUT, RequestError } from './request-error';

const MAX_ID = 60_000;

/** The heartbeat brings an answer every 3 s. */
const MAX_SILENCE = 4000;
const PING_TIMEOUT = 5000;

interface Caller {
  resolve(reply: ChannelMessage): void;
  reject(error: RequestError): void;
}

/** Requests of the new protocol: sent as frames, and matched to their replies by id. */
export class SocketRequester implements Requester {
  private lastId = 0;
  private readonly callers = new Map<number, Caller>();

  /**
   * What is sent into a gap of the network arrives behind it, even if the connection was given up since: the machine would
   * begin when nobody expects it. So a silent one has to answer first. Stops never wait.
   */
  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const isInDoubt = activityOf(entry, record) && hasPassed(MAX_SILENCE, context.heardAt);
    if (isInDoubt) await this.assertAnswers(context);
    return this.send(context, record);
  }

  private async assertAnswers(context: ConnectorContext): Promise<void> {
    const start = Date.now();
    await this.send(context, { url: '/user/ping', method: 'get', timeout: PING_TIMEOUT });
    // The phone may have slept since: then nobody waits for it any more.
    if (hasPassed(PING_TIMEOUT, start))
      throw new RequestError('timeout', 'the machine has answered too late');
  }

  private async send(context: ConnectorContext, record: RequestRecord): Promise<unknown> {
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
