import { BusinessError, CheckKey } from '@/common/business-error';
import { type HttpErrorCode, isPage } from '@/common/http-client';
import { isOtherMachine } from '@/common/ids';
import { hasPassed, singleFlight, sleep, succeeds, withTimeout } from '@/common/timing';
import { activityOf } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { DisconnectReason } from '../wire/disconnect';
import { DELIVERY_MS, lateStops } from '../wire/late-stops';
import { DEFAULT_TIMEOUT } from '../wire/request-error';
import type { ReportedInfo } from './reported-info';

/** The machine answers the app's heartbeat every second, so after a longer silence the link is in doubt. */
const MAX_SILENCE = 2500;
const ANSWER_MS = 5000;
/** The pause between two looks whether the machine is back. */
const LOOK_MS = 500;
/**
 * The errors of requests that the phone may still deliver after they were given up. After all others the connection has
 * ended.
 */
const GIVEN_UP: readonly HttpErrorCode[] = ['ECONNABORTED', 'ERR_CANCELED'];

/** The address at which a machine tells its serial number. */
const IDENTITY = '/device/machineInfo';

type Identity = Pick<DeviceInfo, 'snCode'>;

/** If another machine has got the address, this link is closed, so that nothing more is sent to it. */
function assertSameMachine({ ip, disconnect }: ConnectorContext, meant?: Identity, found?: Identity): void {
  if (!isOtherMachine(meant?.snCode, found?.snCode)) return;
  disconnect(DisconnectReason.TransportError);
  throw new Error(`another machine answers at ${ip}`);
}

/**
 * The old protocol sends orders to an address, outside the connection. If the router has given the address to another
 * machine, a dead connection may not have noticed yet, and the other machine would burn the job.
 */
export class OldRequester implements Requester {
  private stops = 0;
  /** Asked only once at a time: a browser keeps few connections to a machine, and stops need them. */
  private readonly findMachine = singleFlight((context: ConnectorContext) => context.getInfo());

  constructor(private readonly http: Requester) {}

  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const { does, isUrgent } = entry;
    const isOrder = activityOf(entry, record) !== undefined;
    // A stop of a move, a feed or heat may be the same request as its start, with another action. Some questions are sent
    // that way, too, and also count as stops here.
    const isStop = !isOrder && (isUrgent || does !== undefined);
    // Read before the request: if the link ends, the context forgets its machine, maybe before a late reply comes.
    const { deviceInfo } = context;
    const send = async () => {
      const sent = this.http.sendRequest(context, entry, record);
      if (isStop) void this.followStop(context, sent);
      const reply = await sent;
      // A stop would seem to be obeyed, and a photo to be taken.
      if (isPage(reply instanceof Blob ? await reply.slice(0, 100).text() : reply))
        throw new Error(`a page came in place of the answer from ${context.ip}`);
      // The reply tells who the machine is. The extension would take the identity of another machine for its own, and nobody
      // would look for the right one.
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
    // A stop is sent at once. Whether the right machine is there is asked at the same time.
    const [reply, found] = await Promise.all([send(), isSilent() && this.findSameMachine(context)]);
    // A network gap may have held the stop back until another machine had the address, and that one has obeyed it. Or it was
    // answered by a network that answers everything.
    if (!found && isSilent()) {
      const answering = await context.getInfo();
      if (!answering && isSilent()) throw new Error(`what answers at ${context.ip} is no machine`);
      assertSameMachine(context, deviceInfo, answering);
    }
    return reply;
  }

  close(): void {
    this.http.close?.();
  }

  async assertAddress(context: ConnectorContext): Promise<void> {
    if (hasPassed(MAX_SILENCE, context.heardAt)) await this.assertWanted(context);
  }

  /**
   * What is sent during a network gap may arrive after it, even if it was given up since. The machine would begin when
   * nobody expects it. So a silent machine has to answer before it gets an order.
   */
  private async assertWanted(context: ConnectorContext): Promise<void> {
    const { stops } = this;
    const start = Date.now();
    const found = await this.findSameMachine(context);
    // The phone may have slept meanwhile. By now the user no longer expects the machine to begin.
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
   * A stop that a network gap has held back would end a job that was begun after it, so new orders wait for the stop. It may
   * arrive even after it was given up: the phone tries again at doubling intervals, so at the latest after twice the length
   * of the gap.
   */
  private async followStop(context: ConnectorContext, sent: Promise<unknown>): Promise<void> {
    const stop = {};
    // Not the phone's clock, which may be changed. While the phone sleeps this time stands still, but then its network
    // delivers nothing either.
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
      // A busy machine may not answer the question, but still sends reports.
      const isSilent = () => context.heardAt === heardAt;
      while (mayCome() && isSilent() && !(await this.findMachine(context))) await sleep(LOOK_MS);
      return elapsed();
    };
    lateStops.set(stop, context.ip);
    const silence = measureSilence();
    // Limited, as some requests are never given up.
    await succeeds(withTimeout(end, DEFAULT_TIMEOUT));
    if (!isOver) await sleep(Math.min(2 * (await silence) + LOOK_MS, DELIVERY_MS) - elapsed());
    lateStops.delete(stop);
  }
}
