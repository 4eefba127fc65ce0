import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { startLimit, withTimeout } from '@/common/timing';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { logCopy } from '../wire/log-copy';
import type { ChannelMessage } from '../wire/message-codec';
import { RequestError } from '../wire/request-error';
import type { AccountMqttClient } from './account-mqtt-client';

const DEFAULT_TIMEOUT = 15_000;
/**
 * How long an empty acknowledgement waits for the real reply that may follow. Over a slow network that takes a while, and
 * the reply may be a refusal.
 */
const ACKNOWLEDGEMENT_DELAY = 1000;
const MAX_TRANSACTION_ID = 60_000;

interface Caller {
  resolve(reply: ChannelMessage): void;
  /** Ends the wait that follows an empty acknowledgement. */
  stopWaiting?(): void;
}

const isAcknowledgement = ({ code, data }: ChannelMessage) => code === 0 && (data ?? undefined) === undefined;

/** A reply without a code comes from neither the cloud nor the machine, and would pass for a success. */
const isCloudReply = (result: unknown): result is PlainRecord => isRecord(result) && 'code' in result;

/**
 * An error of the cloud itself is no refusal: it may only have waited too long for a machine that begins all the same. The
 * machine's own replies carry the number of the request.
 */
function assertNoDoubt({ does }: RequestEntry, reply: unknown): void {
  const isCloudsOwn = isCloudReply(reply) && reply.code !== 0 && reply.transactionId === undefined;
  if (does && isCloudsOwn) throw new Error(failureText(reply), { cause: reply });
}

/** The cloud wraps the machine's reply into its own one, or refuses to pass the request on. */
function readCloudReply(result: unknown): unknown {
  if (!isCloudReply(result)) throw new RequestError('disconnected', 'the cloud gave no reply');
  if (result.code !== 0) return result;
  return isRecord(result.data) && 'code' in result.data ? result.data : result;
}

// All phones of a user get all replies. If they counted from 1, two phones would take each other's replies.
let lastTransactionId = Math.floor(Math.random() * MAX_TRANSACTION_ID);
/**
 * Shared by all requesters: a machine that was lost and is back has a new requester, which gets the replies to the old one's
 * requests.
 */
const callers = new Map<string, Caller>();

/** Requests through the cloud. The replies to some of them arrive as messages of the machine. */
export class MqttRequester implements Requester {
  constructor(
    private readonly deviceId: string,
    private readonly account: Pick<AccountMqttClient, 'sendRequest'>,
  ) {}

  async sendRequest(
    context: ConnectorContext,
    entry: RequestEntry,
    request: RequestRecord,
  ): Promise<unknown> {
    const target = this.deviceId || context.ip;
    lastTransactionId = (lastTransactionId % MAX_TRANSACTION_ID) + 1;
    const record = { ...request, reqId: lastTransactionId, timeout: request.timeout ?? DEFAULT_TIMEOUT };
    const { isMQTTForGetAllDeviceInfo, mqtt } = entry;
    const reply = mqtt
      ? await this.sendForMessage(target, record)
      : await this.account.sendRequest(target, record, { isMQTTForGetAllDeviceInfo });
    assertNoDoubt(entry, reply);
    return mqtt ? reply : readCloudReply(reply);
  }

  handleResponse(message: ChannelMessage): void {
    const caller = callers.get(this.keyOf(message.transactionId!));
    if (!caller) return;
    caller.stopWaiting?.();
    if (isAcknowledgement(message)) {
      caller.stopWaiting = startLimit(ACKNOWLEDGEMENT_DELAY, () => caller.resolve(message));
    } else {
      caller.resolve(message);
    }
  }

  private keyOf(transactionId: number): string {
    return `${this.deviceId} ${transactionId}`;
  }

  private async sendForMessage(target: string, record: RequestRecord & { reqId: number }): Promise<unknown> {
    const { timeout } = record;
    const key = this.keyOf(record.reqId);
    const reply = new Promise<unknown>((resolve, reject) => {
      callers.set(key, { resolve });
      // The cloud's own reply only matters if it is a refusal, as then the machine will send no message.
      this.account.sendRequest(target, record).then((result) => {
        if (isCloudReply(result) && result.code !== 0) resolve(result);
      }, reject);
    });
    const late = new RequestError('timeout', `wsRequest timeout. param: ${logCopy(record)}`);
    try {
      return await withTimeout(reply, timeout, late);
    } finally {
      callers.get(key)?.stopWaiting?.();
      callers.delete(key);
    }
  }
}
