import type { Logger } from '@/common/log';

const PROBE_INTERVAL = 5000;

/** What the watch asks of the connection that it watches. */
export interface RecoveringConnection {
  readonly logger: Logger;
  readonly config: { deviceItem: { ip: string } };
  readonly isLocalConnected: boolean;
  /** Only the cloud carries the machine, and the LAN channel is wanted. */
  shouldProbeLocalRecovery(): boolean;
  /** Builds the LAN channel when the machine answers there. */
  recoverLocalChannel(): Promise<void>;
  onLocalRecovered(): void;
  onLocalMissed?: () => void;
}

/** Looks again and again whether a machine is back on the LAN. */
export class LocalRecoveryWatch {
  /** Stays set while its probe runs, so that a second watch can't start beside it. */
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly connection: RecoveringConnection) {}

  ensure(): void {
    const { connection } = this;
    if (this.timer || !connection.shouldProbeLocalRecovery()) return;
    const { ip } = connection.config.deviceItem;
    connection.logger.log('[局域网恢复守望] 启动（当前会话仅云通道在线）', ip);
    this.arm();
  }

  stop(reason: string): void {
    if (!this.timer) return;
    clearTimeout(this.timer);
    this.timer = undefined;
    this.connection.logger.log('[局域网恢复守望] 停止', reason);
  }

  private arm(): void {
    this.timer = setTimeout(() => void this.probe(), PROBE_INTERVAL);
  }

  private async probe(): Promise<void> {
    const { connection, timer } = this;
    if (!connection.shouldProbeLocalRecovery()) return this.stop('降级态已解除');
    try {
      await connection.recoverLocalChannel();
      if (!connection.isLocalConnected) connection.onLocalMissed?.();
    } catch (error) {
      connection.logger.error('[局域网恢复守望] 探测异常', error);
    }
    const { isLocalConnected } = connection;
    // Also when another watch has taken over, which would find nothing to do.
    if (isLocalConnected) connection.onLocalRecovered();
    if (timer !== this.timer) return;
    if (isLocalConnected) this.stop('本地通道已补建');
    else this.arm();
  }
}
