import { BusinessError, CheckKey } from '@/common/business-error';
import type { HttpErrorCode } from '@/common/http-client';
import { isOtherMachine } from '@/common/ids';
import { hasPassed, singleFlight, sleep, succeeds, withTimeout } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { DisconnectReason } from '../wire/disconnect';
import { DELIVERY_MS, lateStops } from '../wire/late-stops';
import { DEFAULT_TIMEOUT } from '../wire/request-error';
import type { ReportedInfo } from './reported-info';

/** The machine answers the app's heartbeat every second. */
const MAX_SILENCE = 2500;
const ANSWER_MS = 5000;
/** Between two looks whether the machine is there again. */
const LOOK_MS = 500;
/** How requests fail that the phone may still deliver. Of all others the connection has ended. */
const GIVEN_UP: readonly HttpErrorCode[] = ['ECONNABORTED', 'ERR_CANCELED'];

/** Where a machine tells who it is. */
const IDENTITY = '/device/machineInfo';

type Identity = Pick<DeviceInfo, 'snCode'>;

/** Who else has the address now gets nothing more by this link. */
function assertSameMachine({ ip, disconnect }: ConnectorContext, meant?: Identity, found?: Identity): void {
  if (!isOtherMachine(meant?.snCode, found?.snCode)) return;
  disconnect(DisconnectReason.TransportError);
  throw new Error(`another machine answers at ${ip}`);
}

/**
 * The old protocol sends orders to an address, past the connection. While a dead connection still passes for alive,
 * the router may have given its address to another machine, which would burn the job.
 */
export class OldRequester implements Requester {
  private stops = 0;
  /** Stops need the few connections that a browser keeps to a machine. */
  private readonly findMachine = singleFlight((context: ConnectorContext) => context.getInfo());

  constructor(private readonly http: Requester) {}

  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const { does, isUrgent } = entry;
    const isOrder = activityOf(entry, record) !== undefined;
    // That of a move, a feed or heat may be the same request with another action. What only asks there may count as one.
    const isStop = !isOrder && (isUrgent || does !== undefined);
    // The link may end, and forget its machine, ahead of a late reply.
    const { deviceInfo } = context;
    const send = async () => {
      const sent = this.http.sendRequest(context, entry, record);
      if (isStop) void this.followStop(context, sent);
      const reply = await sent;
      // Some networks answer in any address's place with the page of their sign-in: a stop would pass for obeyed.
      const isPage = typeof reply === 'string' && /^\s*<(!|html|head|meta|script)/i.test(reply);
      if (isPage) throw new Error(`a page came in place of the answer from ${context.ip}`);
      // The extension would take itself for that one, and nobody would look for its own machine.
      if (record.url === IDENTITY) {
        const { sn: snCode } = (reply as { data?: ReportedInfo } | null)?.data ?? {};
        assertSameMachine(context, deviceInfo, { snCode });
      }
      return reply;
    };
    if (isStop) this.stops++;
    const isSilent = () => hasPassed(MAX_SILENCE, context.heardAt);
    if (isOrder) return isSilent() ? this.assertWanted(context).then(send) : send();
    if (!isStop) return send();
    // A stop can't wait for the answer.
    const [reply, found] = await Promise.all([send(), isSilent() && this.findSameMachine(context)]);
    // A gap may have held it back until another machine had the address, which has obeyed it.
    if (!found && isSilent()) assertSameMachine(context, deviceInfo, await context.getInfo());
    return reply;
  }

  close(): void {
    this.http.close?.();
  }

  async assertAddress(context: ConnectorContext): Promise<void> {
    if (hasPassed(MAX_SILENCE, context.heardAt)) await this.assertWanted(context);
  }

  /**
   * What is sent into a gap of the network may arrive behind it, even if it was given up since: the machine would begin when
   * nobody expects it.
   */
  private async assertWanted(context: ConnectorContext): Promise<void> {
    const { stops } = this;
    const start = Date.now();
    const found = await this.findSameMachine(context);
    // The phone may have slept since: then nobody waits for it any more.
    if (!found || hasPassed(ANSWER_MS, start)) {
      throw new BusinessError(CheckKey.COMMON_DISCONNECTED, 'the machine has not answered in time');
    }
    if (stops !== this.stops) {
      throw new BusinessError(CheckKey.COMMON_OPERATION_FAIL, 'a stop was sent before it');
    }
  }

  private async findSameMachine(context: ConnectorContext): Promise<DeviceInfo | undefined> {
    const { deviceInfo } = context;
    const found = await this.findMachine(context);
    assertSameMachine(context, deviceInfo, found);
    return found;
  }

  /**
   * A stop that a gap has held back would end what has begun since, so that waits for it. Given up, it may still come: the phone
   * tries at doubling intervals, so behind the gap that takes no longer than the gap itself.
   */
  private async followStop(context: ConnectorContext, sent: Promise<unknown>): Promise<void> {
    const stop = {};
    // Somebody may set the phone's clock, and while it sleeps its network delivers nothing.
    const startedRunning = performance.now();
    const elapsed = () => performance.now() - startedRunning;
    let isOver = false;
    const end = sent.then(
      () => {
        isOver = true;
      },
      (error) => {
        isOver = !GIVEN_UP.includes(error?.code);
      },
    );
    const mayCome = () => !isOver && elapsed() < DELIVERY_MS;
    const measureSilence = async () => {
      await sleep(LOOK_MS);
      const { heardAt } = context;
      // A busy machine may answer no other request either, but tells that it is there.
      const isSilent = () => context.heardAt === heardAt;
      while (mayCome() && isSilent() && !(await this.findMachine(context))) await sleep(LOOK_MS);
      return elapsed();
    };
    lateStops.set(stop, context.ip);
    const silence = measureSilence();
    // Some requests are never given up.
    await succeeds(withTimeout(end, DEFAULT_TIMEOUT));
    if (!isOver) await sleep(Math.min(2 * (await silence) + LOOK_MS, DELIVERY_MS) - elapsed());
    lateStops.delete(stop);
  }
}
