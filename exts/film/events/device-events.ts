import { AccessoryType } from '@/ext-framework/accessories/purifier/parsers';
import { mergePurifierInfo } from '@/ext-framework/accessories/purifier/purifier-record';
import {
  type DeviceValueChange,
  ExtEvents,
  type ModeChangeOptions,
} from '@/ext-framework/core/state/ext-events';
import { showPageMargins } from '../canvas/page-margins';
import { DRIVE } from '../device/drive';
import { updateWorkingInfo } from '../device/readings';
import type { FilmPrinter } from '../film-printer';
import { hideKnifeReset } from '../knife/knife-reset';

/** What a film printer does when it connects, leaves, changes its design's settings or raises an alarm. */
export class FilmPrinterEvents extends ExtEvents<FilmPrinter> {
  /** Called for every connection. */
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    ext.socketHandler.tellUnheard();
    ext.taskController.initTaskLoop();
    void ext.calibration.updateCalibFile();
    void ext.toggoleSleepOrWake('P_IDLE');
    ext.processor.clearUploadPDTimer();
    ext.isCuttingFlag = false;
    ext.isMovePapelFlag = false;
    ext.calibration.isInCalibFlag = false;
    await updateWorkingInfo(ext);
    void ext.accessories!.purifier.autoGear.refreshAccessoriesOnConnected();
  }

  /** Leaves a calibration running, as two printers may be calibrated at the same time. */
  protected override endWhenInactive(): void {
    this.ext.runs.cancel(this.createLeaveReason(), DRIVE);
  }

  override onDisconnect(reason?: unknown): void {
    const { ext } = this;
    super.onDisconnect(reason);
    ext.socketHandler.noteLoss();
    const { calibration, deviceInfo } = ext;
    if (!calibration.calibrationAbort) calibration.completePrintCalib('failed');
    calibration.toggleCalibrationModal(false);
    hideKnifeReset(ext);
    const { extPluginData = [] } = deviceInfo;
    ext.updateDeviceInfo({
      inkStatus: 'idle',
      cleaningState: { status: 'idle', totalSeconds: 0 },
      extPluginData,
      // A lid may be opened or closed while there is no connection.
      gapState: undefined,
    });
    ext.taskController.stopTaskLoop();
    ext.hasUploadGcode = false;
  }

  override async onActive(): Promise<void> {
    await super.onActive();
    this.ext.taskController.initTaskLoop();
    void updateWorkingInfo(this.ext);
  }

  override onDeviceValueChange(change: DeviceValueChange, options?: ModeChangeOptions): void {
    super.onDeviceValueChange(change, options);
    showPageMargins(this.ext);
  }

  /** The purifier chooses its gear by itself. */
  onAccessoriesConnectSuccess(type: string): void {
    if (type !== AccessoryType.PURIFIER) return;
    this.ext.accessories!.purifier.autoGear.setPurifierGearDebounced('C-1');
    mergePurifierInfo(this.ext, { purifierGear: 'C0', defaultPurifierGear: 2 });
  }
}
