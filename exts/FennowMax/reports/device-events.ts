import { failureText } from '@/common/failure-text';
import { singleFlight, sleep } from '@/common/timing';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import { isOtherCurrent } from '@/ext-framework/core/state/current-machine';
import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import { RED_CROSS } from '../canvas/plugin-map';
import type { FennowMaxExt } from '../device/fennow-max-ext';

const ASK_AGAIN_MS = 3000;

/** What a Fennow Max does when it connects, leaves, becomes the current one or raises an alarm. */
export class FennowMaxEvents extends ExtEvents<FennowMaxExt> {
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    void this.tellHeadPosition();
    void ext.accessories?.purifier.lookForAccessories();
    await ext.fitted.updateConnectInfo();
    ext.deviceCmdHandler.withdrawUnheard();
    ext.deviceCmdHandler.tellUnheardRiser();
    await ext.processing.onActive();
    void this.askUntilStateIsKnown().then(() => {
      // The sheet was closed when the link was lost, and with it the button that ends the frame.
      if (ext.delivery.frames.isAtWork) ext.work.takeUpFrame();
    });
    await ext.head.getHeadType({ checkHeadError: false });
    // After a lost answer, nobody would be warned of a head that doesn't fit the waiting job.
    void ext.head.recall();
    ext.fitted.updateBoardInfo();
  }

  /**
   * Asks until the machine tells its state. After a lost answer, a machine that may be at work would count as not connected.
   */
  private readonly askUntilStateIsKnown = singleFlight(async () => {
    const { ext } = this;
    const isUnknown = () => ext.connected && ['DISCONNECT', undefined].includes(ext.deviceInfo.currentStatus);
    while (isUnknown()) {
      await sleep(ASK_AGAIN_MS);
      if (!isUnknown()) return;
      // In some modes, such as sleep, the machine answers without a state.
      const hasTold = await ext.processing.readState().then(
        () => true,
        () => false,
      );
      if (hasTold) return;
      // Without a state it would be shown as idle.
      if (isUnknown()) ext.updateDeviceInfo({ currentStatus: 'DISCONNECT' });
    }
  });

  override onDisconnect(reason: unknown = ''): void {
    const { ext } = this;
    super.onDisconnect(reason);
    ext.fitted.forget();
    // The end of the homing can't be reported any more.
    if (ext.deviceInfo.loadingResetHomeButton) ext.updateDeviceInfo({ loadingResetHomeButton: false });
    // The next end that is reported may belong to another phone's job.
    ext.work.leaveFrame();
    if (ext.processingMode === 'LASER_PLANE') ext.setKeepAliveMsg('');
    this.showRedCross(false);
  }

  override async onActive(): Promise<void> {
    const { head, fitted } = this.ext;
    Promise.all([head.followProgram(), fitted.followSupport()]).catch((error) =>
      this.logger.error('followProgram', failureText(error)),
    );
    await super.onActive().catch((error) => this.logger.error('base onActive', failureText(error)));
    try {
      await this.takeOver();
    } catch (error) {
      this.logger.error('onActive', failureText(error));
    }
  }

  /** For when the project begins to work with this machine's laser. */
  private async takeOver(): Promise<void> {
    const { ext } = this;
    await ext.calibration
      .getRedCrossCalibData()
      .catch((error) => this.logger.error('getRedCrossCalibData', failureText(error)));
    await ext.moves.checkResetInterrupt();
    const { customData = {} } = ext as { customData?: Record<string, unknown> };
    this.showRedCross(Boolean(customData[`${ext.canvasId}.showCoord`]));
    void this.tellHeadPosition();
    // A slow machine may answer when the project already belongs to another one.
    if (!isOtherCurrent(ext)) {
      ext.dataSource?.batchUpdateLaser(ext.power.parameterSet, { keepCustomizeParameter: true });
    }
    if (!ext.connected) return;
    const head = await ext.head.getCurrentHeadCache();
    if (head) {
      await ext.head.followProgram(head);
      await ext.power.checkLaserTip(head);
    }
    await ext.serial.checkHeadSnCode();
    ext.flames.setFireRange();
  }

  /** To be called after a lost link, too: by an old place of the red cross, the user would lay his design beside the piece. */
  async tellHeadPosition(): Promise<void> {
    const rounded = (value: unknown) => Number(Number(value ?? 0).toFixed(1));
    try {
      const { X, Y } = await this.ext.apis!.getHeadPosition!<{ X?: number; Y?: number }>();
      this.ext.emit('autoReportPoint', { x: rounded(X), y: rounded(Y) });
    } catch {
      // The machine reports its position with its next move.
    }
  }

  private showRedCross(isOpen: boolean): void {
    const { ext } = this;
    // All machines draw on the same canvas, so only the current one may.
    if (!ext.canvas || isOtherCurrent(ext)) return;
    ext.canvasPlugin[RED_CROSS]?.update({ ext: ext as never, platform: 'Mobile', isOpen });
  }

  protected override nativeAlarmOf(error: DeviceException): DeviceAlarm {
    const { deviceCode } = this.ext.config;
    return { ...super.nativeAlarmOf(error), deviceCode, type: error.type };
  }
}
