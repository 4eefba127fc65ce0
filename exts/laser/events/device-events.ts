import { formatTime } from '@/common/local-time';
import { withTimeout } from '@/common/timing';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { WalkBorderParams } from '@/ext-framework/contract/ext-events';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import { hostPage } from '@/ext-framework/contract/host-page';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import { ExtEvents, type ModeChangeOptions } from '@/ext-framework/core/state/ext-events';
import { showRedBlueModal } from '../calibration/wizard/show-red-blue-modal';
import { BackdropRenewal } from '../camera/backdrop-renewal';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { checkFlameAlarm } from '../flames/flame-alarm';

/** How long a connection waits for the light. */
const LIGHT_MS = 5000;

/** What a laser does when it connects, disconnects, changes its mode or raises an alarm. */
export class SabloMaxDeviceEvents<E extends SabloMaxDevice = SabloMaxDevice> extends ExtEvents<E> {
  private readonly backdrop = new BackdropRenewal(this.ext);

  /**
   * Runs at every connection. No question fails it: an answer may get lost, or a sensor be broken, and somebody may want to
   * stop the machine.
   */
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    ext.calibrationFiles.renew();
    void ext.getError();
    void ext.reader.renewHeight();
    if (!ext.useNewProtocol) this.syncTime();

    this.trackStatistics().catch((error) => this.logger.error('workingInfo', error));
    const [isInterrupted] = await Promise.all([
      ext.powerFailure.read().catch(() => undefined),
      // Until the lid is known to be closed, it counts as open.
      askTogether(ext, () => ext.getAddonStatus()).catch((error) =>
        this.logger.error('getAddonStatus', error),
      ),
    ]);
    ext.updateDeviceInfo({
      autoFocusLoading: false,
      isMesureCalibrate: false,
      autoFocusSuccess: false,
      zResetLoading: false,
      zResetFail: false,
    });
    if (!ext.walkBorderParams.mode) this.takeDefaultFraming(ext.processingMode);
    // Restores what an interrupted run has left changed: it would pass for the machine's own state.
    await ext.runs.settle();
    await this.checkCalibration(isInterrupted === true);
    if (isInterrupted === undefined) void ext.powerFailure.askAnew();
    await this.lightBed();
    void checkFlameAlarm(ext);
    this.backdrop.begin();
  }

  private async trackStatistics(): Promise<void> {
    const statistics = await this.ext.apis!.workingInfo!<LaserInfo>();
    const screen = JSON.stringify({ ...statistics, goProcessing: statistics.workTimes });
    trackEvent('getFUscreen', { screen });
  }

  /** Lights the bed again after a phone was cut off during a photo or measurement. Another phone may still be measuring. */
  private async lightBed(): Promise<void> {
    const { ext } = this;
    const { currentStatus } = ext.deviceInfo;
    if (currentStatus === 'AUTOFOCUS') return;
    const mayBurn = ext.isInProcessing || currentStatus === 'DISCONNECT';
    const light = () => (mayBurn ? ext.camera.controlExposure() : ext.camera.showBed('user'));
    // A camera may take a minute to answer, and somebody may want to stop the machine.
    await withTimeout(light, LIGHT_MS).catch((error) => this.logger.error('the bed is not lit', error));
  }

  /** A running frame follows the selection on the canvas. */
  override async onActive(): Promise<void> {
    const { ext } = this;
    ext.appContext.canvasSelectedChanged = () => {
      ext.canvasSelectedChangedFunc().catch((error) => this.logger.error('walkBorderInRealTime', error));
    };
    if (ext.connected) this.backdrop.begin(ext.appContext.isBackgroundDisplay);
    await super.onActive();
  }

  private syncTime(): void {
    const date = formatTime(new Date(), 'YYYY-MM-DD HH:mm:ss');
    this.ext.apis!.syncTime?.({ data: { date } }).catch((error) => this.logger.error('syncTime', error));
  }

  /** A machine whose lasers were never aligned has to do that first. No interrupted job goes on before. */
  private async checkCalibration(isInterrupted: boolean): Promise<void> {
    const { ext } = this;
    const isAligned = (await ext.reader.ensureSecondOffsetFlag()) !== false;
    if (!isAligned && !ext.runs.owes('secondOffsetFlag')) this.askToAlign();
    else if (isInterrupted && !ext.deviceInfo.mdMode) {
      ext.control.powerResume();
      return;
    }
    ext.powerFailure.withdraw();
  }

  /**
   * For the alignment the user clears the bed, so it waits while another phone's marks may be burning there. This phone's
   * own marks can be stopped on its page.
   */
  private askToAlign(): void {
    const { ext } = this;
    const { engraving } = ext.redBlueCalibration;
    if (!hostPage.KWS) engraving.takeUp();
    const canStop = !hostPage.KWS && engraving.isUnderWay;
    if (ext.isInProcessing && !canStop) {
      afterWork(ext, async () => {
        const isAligned = await ext.reader.ensureSecondOffsetFlag();
        if (isAligned === false) this.askToAlign();
      });
    } else if (hostPage.KWS) {
      ext.emitExtMsg('ext:need:calibration', { type: 'redBlue', firstCalibration: true });
    } else showRedBlueModal(ext);
  }

  override onDeviceModeChange(next?: ProcessMode, previous?: ProcessMode, options?: ModeChangeOptions): void {
    const { ext } = this;
    super.onDeviceModeChange(next, previous, options);
    // Before a machine was connected, these are not set: the light would creep along the frame, and burn it.
    const areSet = ext.walkBorderParams.mode !== undefined;
    if (areSet) ext.walkBorderParams = ext.gcodeBuilder.getWalkBorderSettings() as WalkBorderParams;
    if (!next) return;
    const allowed: readonly unknown[] =
      ext.config.process.walkBorder.default.mode[next as 'LASER_PLANE'] ?? [];
    if (next !== previous || !allowed.includes(ext.walkBorderParams.mode)) this.takeDefaultFraming(next);
  }

  private takeDefaultFraming(mode: ProcessMode = 'LASER_PLANE'): void {
    const defaults = this.ext.config.process.walkBorder.defaultWalkBorderParams[mode as 'LASER_PLANE'];
    if (defaults) this.ext.walkBorderParams = defaults;
  }

  override onDisconnect(reason?: unknown): void {
    const { ext } = this;
    super.onDisconnect(reason);
    this.backdrop.end();
    ext.powerFailure.withdraw();
    // While the machine is disconnected, lid and key may be moved, and not every machine reports both afterwards.
    const unheard = { gapClose: undefined, UsbKeyLockStatus: undefined };
    ext.updateDeviceInfo({ focusShow: false, consistencyShow: false, ...unheard });
    if (!ext.deviceInfo.autoFocusLoading) return;
    ext.emit('FOCUS_STOPED');
    ext.updateDeviceInfo({ autoFocusLoading: false });
  }

  protected override nativeAlarmOf(error: DeviceException): DeviceAlarm {
    this.logger.info('====errorInfo', error);
    return { ...super.nativeAlarmOf(error), level: error.fireLevel === 1 ? 'warning' : 'error' };
  }
}
