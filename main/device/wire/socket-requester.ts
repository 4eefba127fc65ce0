import { BusinessError, CheckKey } from '@/common/business-error';
import { hasPassed, startLimit, succeeds, TimeoutError, withTimeout } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from './connector-context';
import { DELIVERY_MS, lateStops } from './late-stops';
import { logCopy } from './log-copy';
import type { ChannelMessage } from './message-codec';
import { DEFAULT_TIMEOUT, RequestError } from './request-error';

const MAX_ID = 60_000;

/** The heartbeat brings an answer every 3 s. */
const MAX_SILENCE = 4000;
const PING_TIMEOUT = 5000;
const PING: RequestRecord = { url: '/user/ping', method: 'get', timeout: PING_TIMEOUT };

const isQuestion = ({ method = 'get' }: RequestRecord): boolean => method.toLowerCase() === 'get';

interface Caller {
  resolve(reply: ChannelMessage): void;
  reject(error: RequestError): void;
}

/** Requests of the new protocol: sent as frames, and matched to their replies by id. */
export class SocketRequester implements Requester {
  private lastId = 0;
  private readonly callers = new Map<number, Caller>();
  /** What was sent that neither asks nor orders: stops are among it. */
  private changes = 0;
  private ping: Promise<boolean> | undefined;
  /** The last one of them that may not have arrived. */
  private lastChange: number | undefined;
  private onArrival = () => {};
  private isClosed = false;

  /**
   * What is sent into a gap of the network arrives behind it, even if the connection was given up since: the machine would
   * begin when nobody expects it. So a silent one has to answer first. Stops never wait.
   */
  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const isOrder = activityOf(entry, record);
    const isInDoubt = this.ping || hasPassed(MAX_SILENCE, context.heardAt);
    // All else is sent at once: a stop that is given right behind its order must not overtake it.
    if (isOrder && isInDoubt) await this.assertWanted(context);
    const isChange = !isOrder && (entry.isUrgent || !isQuestion(record));
    if (isChange) this.changes++;
    const reply = this.send(context, record);
    if (isChange && !this.isClosed) this.lastChange = this.lastId;
    return reply;
  }

  /** Fails in a way that tells that the machine has nothing to begin. */
  private async assertWanted(context: ConnectorContext): Promise<void> {
    const { changes } = this;
    const start = Date.now();
    // Orders that wait together keep their order.
    this.ping ??= succeeds(this.send(context, PING)).finally(() => {
      this.ping = undefined;
    });
    const isAnswered = await this.ping;
    // The phone may have slept since: then nobody waits for it any more.
    if (!isAnswered || hasPassed(PING_TIMEOUT, start)) {
      throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'the machine has not answered in time');
    }
    // It may have been the stop of this very order.
    if (changes !== this.changes) {
      throw new BusinessError(CheckKey.COMMON_OPERATION_FAIL, 'something else was sent before it');
    }
  }

  private async send(context: ConnectorContext, record: RequestRecord): Promise<unknown> {
    // Several pipelines share one socket, each with a count of its own.
    this.lastId = (this.lastId % MAX_ID) + 1;
    const id = this.lastId;
    // Of what is given up only the arrival of the last stop is asked for.
    const isOver = this.isClosed && record !== PING;
    if (isOver || !context.isOpen) throw new RequestError('disconnected', 'device disconnected');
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
    const id = message.transactionId!;
    // Whatever was sent before has arrived, too. Behind the last id the count begins anew.
    const isBehind = (id - (this.lastChange ?? id) + MAX_ID) % MAX_ID < MAX_ID / 2;
    if (isBehind) this.forgetChanges();
    this.callers.get(id)?.resolve(message);
  }

  forgetChanges(): void {
    this.lastChange = undefined;
    this.onArrival();
  }

  /**
   * The phone sends the stops of a lost connection even behind its end: they would end what the machine has been given over
   * the next one. So that waits until they have arrived.
   */
  deliverChanges(context: ConnectorContext): Promise<void> | undefined {
    if (this.lastChange === undefined || !context.isOpen) return undefined;
    lateStops.set(this, context.ip);
    void this.askUntilArrival(context);
    return new Promise((resolve) => {
      const stopLimit = startLimit(DELIVERY_MS, () => this.onArrival());
      this.onArrival = () => {
        stopLimit();
        lateStops.delete(this);
        this.close();
        resolve();
      };
    });
  }

  /** Not every firmware answers all that it takes, and one that was busy for long may have dropped it. */
  private async askUntilArrival(context: ConnectorContext): Promise<void> {
    while (lateStops.has(this) && context.isOpen) await succeeds(this.send(context, PING));
  }

  close(): void {
    this.isClosed = true;
    for (const caller of this.callers.values()) {
      caller.reject(new RequestError('disconnected', 'device disconnected'));
    }
  }
}
