import { randomKey } from '@/common/ids';
import { createRestartableTimeout, hasPassed, IntervalTimer, succeeds, withTimeout } from '@/common/timing';
import type { ConnectorContext, Heartbeat } from './connector-context';
import { DisconnectReason } from './disconnect';

const PING_INTERVAL = 3000;
const PING_TIMEOUT = 5000;
/** A file that fills a slow link holds up the answers, and would never arrive if each of its connections were given up. */
const LATE_PING_TIMEOUT = 15_000;
const MAX_FAILED_PINGS = 3;
/** Together no shorter than three pings that fail: a busy machine or a short gap of the network ends nothing. */
const DOUBT_MS = 5000;
const DOUBT_PING_TIMEOUT = 10_000;
const SLEPT_MS = DOUBT_MS + DOUBT_PING_TIMEOUT + 5000;

/** New protocol: asks the machine for an answer and gives up after several that did not come. */
export class RequestHeartbeat implements Heartbeat {
  private context: ConnectorContext | undefined;
  private failCount = 0;
  private doubtTimer: ReturnType<typeof setTimeout> | undefined;
  /** Since when the machine has been silent as the timer began. */
  private doubtedSince: number | undefined;
  private readonly timer = new IntervalTimer(PING_INTERVAL, () => void this.ping());

  start(context: ConnectorContext): void {
    this.stop();
    this.context = context;
    this.timer.start();
  }

  stop(): void {
    this.timer.stop();
    clearTimeout(this.doubtTimer);
    this.doubtedSince = undefined;
    this.context = undefined;
    this.failCount = 0;
  }

  notifyMessage(): void {}

  /**
   * The machine was heard by another way. In the background the heart beats once a minute: a dead channel would hold back its
   * alarms for minutes. A timer that is new there is hardly late.
   */
  doubt(): void {
    const { context } = this;
    if (!context || this.doubtedSince === context.heardAt) return;
    const { heardAt } = context;
    this.doubtedSince = heardAt;
    clearTimeout(this.doubtTimer);
    const start = Date.now();
    // Behind a sleep of the phone the network may still be on its way.
    const isSilent = () =>
      this.context === context && context.heardAt === heardAt && !hasPassed(SLEPT_MS, start);
    this.doubtTimer = setTimeout(async () => {
      this.doubtedSince = undefined;
      if (!isSilent() || (await succeeds(this.ask(context, DOUBT_PING_TIMEOUT))) || !isSilent()) return;
      context.disconnect(DisconnectReason.HeartbeatTimeout);
    }, DOUBT_MS);
  }

  private ask(context: ConnectorContext, timeout: number): Promise<unknown> {
    return context.request({ url: '/user/ping', noLog: true, timeout });
  }

  private async ping(): Promise<void> {
    const context = this.context!;
    const timeout = context.isTransferring ? LATE_PING_TIMEOUT : PING_TIMEOUT;
    const answer = this.ask(context, timeout).then(() => {
      if (this.context === context) this.failCount = 0;
    });
    if ((await succeeds(withTimeout(answer, PING_TIMEOUT))) || this.context !== context) return;
    this.failCount++;
    context.logger.error('ping fail', this.failCount);
    if (this.failCount < MAX_FAILED_PINGS) return;
    context.logger.log(`心跳连续失败 ${MAX_FAILED_PINGS} 次，断开连接`);
    context.disconnect(DisconnectReason.HeartbeatTimeout);
  }
}

const SEND_INTERVAL = 1000;
const MAX_SILENCE = 10_000;

/** Old protocol: sends its id and takes anything that arrives as a sign of life. */
export class SilenceHeartbeat implements Heartbeat {
  private readonly id = randomKey(12);
  private context: ConnectorContext | undefined;
  private readonly sendTimer = new IntervalTimer(SEND_INTERVAL, () => {
    if (this.context?.isConnected) this.context.rawSend(this.id);
  });
  private readonly silence = createRestartableTimeout(() => {
    this.context?.logger.log('心跳超时，断开连接');
    this.context?.disconnect(DisconnectReason.HeartbeatTimeout);
  }, MAX_SILENCE);

  start(context: ConnectorContext): void {
    this.stop();
    this.context = context;
    this.sendTimer.start();
    this.silence.start(true);
  }

  stop(): void {
    this.context = undefined;
    this.sendTimer.stop();
    this.silence.stop();
  }

  notifyMessage(): void {
    if (this.context) this.silence.start(true);
  }
}
