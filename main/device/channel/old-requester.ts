import { isOtherMachine } from '@/common/ids';
import { hasPassed } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { DisconnectReason } from '../wire/disconnect';

/** The machine answers the app's heartbeat every second. */
const MAX_SILENCE = 2500;

/**
 * The old protocol sends orders to an address, past the connection. While a dead connection still passes for alive,
 * the router may have given its address to another machine, which would burn the job.
 */
export class OldRequester implements Requester {
  constructor(private readonly http: Requester) {}

  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const { does, isUrgent } = entry;
    const send = async () => {
      const reply = await this.http.sendRequest(context, entry, record);
      // Some networks answer in any address's place with the page of their sign-in: a stop would pass for obeyed.
      const isPage = typeof reply === 'string' && /^\s*<(!doctype|html)/i.test(reply);
      if (isPage) throw new Error(`a page came in place of the answer from ${context.ip}`);
      return reply;
    };
    const isInDoubt = (does || isUrgent) && hasPassed(MAX_SILENCE, context.heardAt);
    if (!isInDoubt) return send();
    if (activityOf(entry, record)) return assertSameMachine(context).then(send);
    // A stop can't wait for it. That of a move may be the same request with another action.
    const [reply] = await Promise.all([send(), assertSameMachine(context)]);
    return reply;
  }

  close(): void {
    this.http.close?.();
  }

  async assertAddress(context: ConnectorContext): Promise<void> {
    if (hasPassed(MAX_SILENCE, context.heardAt)) await assertSameMachine(context);
  }
}

async function assertSameMachine({ ip, deviceInfo, getInfo, disconnect }: ConnectorContext): Promise<void> {
  const found = await getInfo();
  if (!isOtherMachine(deviceInfo?.snCode, found?.snCode)) return;
  disconnect(DisconnectReason.TransportError);
  throw new Error(`another machine answers at ${ip}`);
}
