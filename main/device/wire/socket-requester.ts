import { BusinessError, CheckKey } from '@/common/business-error';
import { hasPassed, startLimit, succeeds, TimeoutError, withTimeout } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from './connector-context';
import { DELIVERY_MS, lateStops } from './late-stops';
import { logCopy } from './log-copy';
import type { ChannelMessage } from './message-codec';
import { DEFAULT_TIMEOUT, RequestError } from './request-error';

const MAX_ID = 60_000;

/** The heartbeat brings an answer every 3 s, so after a longer silence the link is in doubt. */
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
  /** How many requests were sent that are neither questions nor orders. Stops are among them. */
  private changes = 0;
  private ping: Promise<boolean> | undefined;
  /** The id of the last such request that may not have arrived. */
  private lastChange: number | undefined;
  private onArrival = () => {};
  private isClosed = false;

  /**
   * What is sent during a network gap arrives after it, even if the connection was given up since. The machine would begin
   * when nobody expects it. So a silent machine has to answer before it gets an order. Stops never wait.
   */
  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const isOrder = activityOf(entry, record);
    const isInDoubt = this.ping || hasPassed(MAX_SILENCE, context.heardAt);
    // Everything else is sent at once, without an `await`: a stop that follows right after its order must not overtake it.
    if (isOrder && isInDoubt) await this.assertWanted(context);
    const isChange = !isOrder && (entry.isUrgent || !isQuestion(record));
    if (isChange) this.changes++;
    const reply = this.send(context, record);
    if (isChange && !this.isClosed) this.lastChange = this.lastId;
    return reply;
  }

  /** Fails with an error which says that the order was not sent, so the machine has nothing to begin. */
  private async assertWanted(context: ConnectorContext): Promise<void> {
    const { changes } = this;
    const start = Date.now();
    // Orders that wait share one ping, so they are sent in their order.
    this.ping ??= succeeds(this.send(context, PING)).finally(() => {
      this.ping = undefined;
    });
    const isAnswered = await this.ping;
    // The phone may have slept during the ping. By now the user no longer expects the machine to begin.
    if (!isAnswered || hasPassed(PING_TIMEOUT, start)) {
      throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'the machine has not answered in time');
    }
    // A stop may have been sent meanwhile that was meant for this very order.
    if (changes !== this.changes) {
      throw new BusinessError(CheckKey.COMMON_OPERATION_FAIL, 'something else was sent before it');
    }
  }

  private async send(context: ConnectorContext, record: RequestRecord): Promise<unknown> {
    // Several pipelines share this socket, and each has its own count. So the ids are given here.
    this.lastId = (this.lastId % MAX_ID) + 1;
    const id = this.lastId;
    // After the close only pings are sent, to learn whether the last stop has arrived.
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
    // A reply to the last change, or to anything sent after it, shows that the change has arrived. After `MAX_ID` the ids
    // begin anew.
    const isBehind = (id - (this.lastChange ?? id) + MAX_ID) % MAX_ID < MAX_ID / 2;
    if (isBehind) this.forgetChanges();
    this.callers.get(id)?.resolve(message);
  }

  forgetChanges(): void {
    this.lastChange = undefined;
    this.onArrival();
  }

  /**
   * The phone delivers the stops of a lost connection even after its end. They would end a job that the machine got over the
   * next connection, so that one waits until they have arrived.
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

  /**
   * Asks again and again: not every firmware answers every request, and a machine that was busy for long may have dropped
   * one.
   */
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
