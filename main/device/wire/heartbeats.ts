import { randomKey } from '@/common/ids';
import { createRestartableTimeout, IntervalTimer } from '@/common/timing';
import type { ConnectorContext, Heartbeat } from './connector-context';
import { DisconnectReason } from './disconnect';

const PING_INTERVAL = 3000;
const PING_TIMEOUT = 5000;
const MAX_FAILED_PINGS = 3;

/** New protocol: asks the machine for an answer and gives up after several that did not come. */
export class RequestHeartbeat implements Heartbeat {
  private context: ConnectorContext | undefined;
  private failCount = 0;
  private readonly timer = new IntervalTimer(PING_INTERVAL, () => void this.ping());

  start(context: ConnectorContext): void {
    this.stop();
    this.context = context;
    this.timer.start();
  }

  stop(): void {
    this.timer.stop();
    this.context = undefined;
    this.failCount = 0;
  }

  notifyMessage(): void {}

  private async ping(): Promise<void> {
    const context = this.context!;
    try {
      await context.request({ url: '/user/ping', noLog: true, timeout: PING_TIMEOUT });
      this.failCount = 0;
    } catch {
      if (this.context !== context) return;
      this.failCount++;
      context.logger.error('ping fail', this.failCount);
      if (this.failCount < MAX_FAILED_PINGS) return;
      context.logger.log(`心跳连续失败 ${MAX_FAILED_PINGS} 次，断开连接`);
      context.disconnect(DisconnectReason.HeartbeatTimeout);
    }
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
