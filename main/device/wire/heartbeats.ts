import { randomKey } from '@/common/ids';
import { createRestartableTimeout, hasPassed, IntervalTimer, succeeds, withTimeout } from '@/common/timing';
import type { ConnectorContext, Heartbeat } from './connector-context';
import { DisconnectReason } from './disconnect';

const PING_INTERVAL = 3000;
const PING_TIMEOUT = 5000;
/**
 * A file that fills a slow link holds up the answers. If the connection was given up each time, the file would never arrive.
 */
const LATE_PING_TIMEOUT = 15_000;
const MAX_FAILED_PINGS = 3;
/**
 * A machine ends a connection that was silent for a minute. In the background, browsers run the interval no more often than
 * that, but a new timer still ends in time.
 */
const KEEP_ALIVE_MS = 30_000;
/** Together at least as long as three failed pings, so that a busy machine or a short gap of the network ends nothing. */
const DOUBT_MS = 5000;
const DOUBT_PING_TIMEOUT = 10_000;
const SLEPT_MS = DOUBT_MS + DOUBT_PING_TIMEOUT + 5000;

/** New protocol: asks the machine for an answer and gives up after several that did not come. */
export class RequestHeartbeat implements Heartbeat {
  private context: ConnectorContext | undefined;
  private failCount = 0;
  private doubtTimer: ReturnType<typeof setTimeout> | undefined;
  /** `heardAt` at the time when the doubt began. */
  private doubtedSince: number | undefined;
  private readonly timer = new IntervalTimer(PING_INTERVAL, () => void this.ping());
  private readonly keepAlive = createRestartableTimeout(() => void this.ping(), KEEP_ALIVE_MS);

  start(context: ConnectorContext): void {
    this.stop();
    this.context = context;
    this.timer.start();
    this.keepAlive.start(true);
  }

  stop(): void {
    this.timer.stop();
    this.keepAlive.stop();
    clearTimeout(this.doubtTimer);
    this.doubtedSince = undefined;
    this.context = undefined;
    this.failCount = 0;
  }

  notifyMessage(): void {}

  /**
   * The machine was heard on another channel: if it stays silent on this one, the connection is ended. In the background the
   * regular ping runs only once a minute, so a dead channel would hold back alarms for minutes. A new timer is hardly late
   * there.
   */
  doubt(): void {
    const { context } = this;
    if (!context || this.doubtedSince === context.heardAt) return;
    const { heardAt } = context;
    this.doubtedSince = heardAt;
    clearTimeout(this.doubtTimer);
    const start = Date.now();
    // After a sleep of the phone the network may not be back yet, so the silence says nothing.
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
    this.keepAlive.stop();
    const context = this.context!;
    const timeout = context.isLinkBusy ? LATE_PING_TIMEOUT : PING_TIMEOUT;
    const answer = this.ask(context, timeout).then(() => {
      if (this.context !== context) return;
      this.failCount = 0;
      this.keepAlive.start(true);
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
/** A machine that was asked less than this ago may still answer. */
const ANSWER_MS = 500;

/** Old protocol: sends its id and takes anything that arrives as a sign of life. */
export class SilenceHeartbeat implements Heartbeat {
  private readonly id = randomKey(12);
  private context: ConnectorContext | undefined;
  /** When the machine was first asked since it was last heard. */
  private sentAt: number | undefined;
  private readonly sendTimer = new IntervalTimer(SEND_INTERVAL, () => this.send());
  private readonly silence = createRestartableTimeout(() => {
    // In the background the interval runs once a minute: the machine may be silent only because nobody has asked it.
    if (this.sentAt === undefined || !hasPassed(ANSWER_MS, this.sentAt)) {
      this.silence.start(true);
      return this.send();
    }
    this.context?.logger.log('心跳超时，断开连接');
    this.context?.disconnect(DisconnectReason.HeartbeatTimeout);
  }, MAX_SILENCE);

  start(context: ConnectorContext): void {
    this.stop();
    this.context = context;
    this.sendTimer.start();
    this.notifyMessage();
  }

  private send(): void {
    this.sentAt ??= Date.now();
    if (this.context?.isConnected) this.context.rawSend(this.id);
  }

  stop(): void {
    this.context = undefined;
    this.sendTimer.stop();
    this.silence.stop();
  }

  notifyMessage(): void {
    if (!this.context) return;
    this.sentAt = undefined;
    this.silence.start(true);
  }
}
