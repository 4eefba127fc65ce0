import type { PlainRecord } from '@/common/records';
import { plainConfig, type SettingsForm, writeSettings } from '@/ext-framework/core/base/write-settings';
import { isAtWork } from '@/ext-framework/core/job/processing-state';
import type { IdleOptions } from '../../cloud-reports/cloud-frames';
import { CloudReportExt } from '../../cloud-reports/cloud-report-ext';
import type { InkjetHead } from '../inkjet/inkjet-head';
import type { PrinterInfo } from '../inkjet/printer-info';
import type { MachineSettings } from '../settings/machine-settings';
import { idleStates } from '../states';
import type { Cm420Info } from './cm420-info';
import { assertInReach, type HomingAxis, type Motion, type Position, type VibrationType } from './motion';
import type { MountedHead } from './mounted-head';
import type { Readings } from './readings';
import type { UserOperation } from './user-operation';

/** What others call on a Gavro itself. Each call leads to the part that does the work. */
export abstract class Cm420Calls extends CloudReportExt<Cm420Info> {
  abstract readonly settings: MachineSettings;
  abstract readonly readings: Readings;
  abstract readonly head: MountedHead;
  abstract readonly motion: Motion;
  abstract readonly inkjet: InkjetHead;
  abstract readonly operation: UserOperation;
  abstract readonly checkIdle: (options?: IdleOptions) => Promise<void>;

  // Settings.

  setDeviceInfo = (info: PlainRecord) => this.settings.setDeviceInfo(info);
  setLanguage = (language: string) => this.settings.setLanguage(language);
  setTemperatureUnit = (unit: string) => this.settings.setTemperatureUnit(unit);
  getConfigs = () => this.settings.getConfigs();
  override async renewSettings(): Promise<void> {
    await this.settings.getConfigs().catch((error) => this.logError('renewSettings', error));
  }
  /** Takes the values themselves, unlike the request of most machines. */
  override setConfigs(kv: PlainRecord): Promise<void> {
    return writeSettings(this, kv);
  }
  override get settingsForm(): SettingsForm {
    // Built from the settings known at that moment, as others may have changed meanwhile.
    return { ...plainConfig, shown: (kv) => ({ config: { ...this.deviceInfo.config, ...kv } }) as Cm420Info };
  }
  setFillLight = (name: string, brightness: number) => this.settings.setFillLight(name, brightness);
  setLaserHeadFan = (isOn: boolean) => this.settings.setLaserHeadFan(isOn);
  weakLaser = (isOn: boolean) => this.settings.weakLaser(isOn);
  clearCleanTime = (setZero?: boolean) => this.settings.clearCleanTime(setZero);
  clearTouchCleanTime = (setZero?: boolean) => this.settings.clearTouchCleanTime(setZero);
  openCalibrationMode = () => this.settings.openCalibrationMode();
  closeCalibrationMode = () => this.settings.closeCalibrationMode();

  // Readings.

  getLidState = () => this.readings.getLidState();
  getPalletState = () => this.readings.getPalletState();
  getWorkingInfo = () => this.readings.getWorkingInfo();
  correctionProcessingTime = () => this.readings.correctionProcessingTime();
  getCameraCalibrationParams = (name: string) => this.readings.getCameraCalibrationParams(name);
  getLaserHeadInfo = () => this.head.getLaserHeadInfo();
  recallHead = () => this.head.recall();

  // Moves.

  async gotoPosition(place: Position, speed?: number): Promise<unknown> {
    assertInReach(this, place);
    return this.moveHead(({ signal }) => this.motion.gotoPosition(place, { speed, signal }));
  }
  homeLaserHead = (axis?: HomingAxis) =>
    this.moveHead(({ signal }) => this.motion.homeLaserHead(axis, signal));
  /**
   * Asks the machine first if it may be busy. The job may be another phone's, which this app doesn't see, and the end of a
   * job or an update may have gone unnoticed.
   */
  private async moveHead(move: Parameters<typeof this.runs.move>[0]): Promise<unknown> {
    const assertWanted = this.operation.watchTap();
    const isUnknown = !this.deviceInfo.status?.workStatus;
    const isBusy = isUnknown || isAtWork(this) || this.firmware?.run.isToldToInstall;
    if (isBusy) await this.runs.aheadOfMove(() => this.checkIdle({ allowUpgrading: true }));
    return this.runs.move((run) => {
      assertWanted();
      return move(run);
    });
  }
  /** After the end of a job its stage stays for a moment, though the machine already rests. */
  override get isHeadAtJob(): boolean {
    const isIdle = idleStates.includes(this.deviceInfo.status?.workStatus ?? '');
    return super.isHeadAtJob && (!isIdle || this.isJobAtRest);
  }
  getLaserPosition = () => this.motion.getLaserPosition();
  startMeasureDistance = () => this.motion.startMeasureDistance();
  stopMeasureDistance = () => this.motion.stopMeasureDistance();
  doMeasureDistance = (signal?: AbortSignal) => this.motion.doMeasureDistance(signal);
  startCalibrationVibration = (type: VibrationType) => this.motion.startCalibrationVibration(type);
  stopCalibrationVibration = (type: VibrationType) => this.motion.stopCalibrationVibration(type);
  startGyroCalibration = () => this.motion.startGyroCalibration();

  // The inkjet head.

  get printerInfo(): PrinterInfo {
    return this.inkjet.info;
  }
  setAutoCoverSwitch = (autoCoverSwitch: boolean) => this.inkjet.update({ autoCoverSwitch });
  refreshPrinterInfo = () => this.inkjet.refresh();
  getInkjetHandshake = () => this.inkjet.handshake();
}
