/*
 * Offers screens and pages one thin surface over a laser: resets, hand focus and the flame alarm
 * go to `control`, while photos, autofocus and light go to `camera`. A concrete class supplies
 * both parts. The progress of a hand focus is shared through `handFocusLoadingRef`, while its
 * timer id lives on `control`. Before an upload, the check keys are collected, the ignored ones
 * dropped, and the rest tested against the machine.
 */
import { ref } from 'vue';
import type { WalkBorderParams } from '@/ext-framework/contract/ext-events';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { WalkBorderMode } from '@/ext-framework/contract/planning';
import {
  type Availability,
  checkDeviceAvailability,
  getCheckKeysByMethod,
} from '@/ext-framework/core/checks/guard';
import type { LaserCamera } from '../camera/laser-camera';
import type { DeviceCheckKey } from '../checks/check-keys';
import type { LaserDeviceControl } from '../control/laser-device-control';
import { LaserSettings } from './laser-settings';

/** What the native screens and other pages do with a laser beside its jobs. */
export abstract class LaserTools extends LaserSettings {
  abstract readonly control: LaserDeviceControl;
  abstract readonly camera: LaserCamera;

  /** Says "timeOut" when a move of the head takes too long. */
  readonly handFocusLoadingRef = ref<'true' | 'false' | 'timeOut'>('false');

  /**
   * 'timeOut' still counts as loading, so a slow move keeps this true until false is assigned.
   */
  get handFocusLoading(): boolean {
    return this.handFocusLoadingRef.value !== 'false';
  }
  set handFocusLoading(isLoading: boolean) {
    this.handFocusLoadingRef.value = isLoading ? 'true' : 'false';
    // Ending the loading also drops the pending timer, which would otherwise still fire after the
    // move is over.
    if (!isLoading) clearTimeout(this.control.handFocusTimeOutId);
  }

  /** The cheaper camera. */
  get isCostReduction(): boolean {
    return this.deviceInfo.cameraType === 1;
  }
  /** Photos of the bed are taken at half their size. */
  get needHalfResolution(): boolean {
    // With `cameraType` 1 this is false even if the model's record sets `halvesPhotos`.
    return !this.isCostReduction && Boolean(this.config.halvesPhotos);
  }

  reset(): Promise<void> {
    return this.control.startReset();
  }
  handFocus(thickness: number, showsMessage?: boolean): Promise<true> {
    return this.control.handFocus(thickness, showsMessage);
  }
  autoFocus(showsMessage = false): Promise<number | null> {
    return this.camera.autoFocus(showsMessage);
  }
  zCalibration(): Promise<number> {
    return this.camera.zCalibrationForBridge();
  }
  override openFlameAlarm(): Promise<void> {
    return this.control.openFlameAlarm();
  }

  cancelTakePhoto(): void {
    this.camera.cancelTakePhoto();
  }
  setBackGroundImg(waitTime?: number, showProgress?: boolean): Promise<string | undefined> {
    return this.camera.setBackGroundImg(waitTime, showProgress);
  }
  takePhotoForSmartPaper(options?: { fillLight?: number; thickness?: number }): Promise<string> {
    return this.camera.takePhotoForSmartPaper(options);
  }
  setFillLight(...light: Parameters<LaserCamera['setFillLight']>): Promise<void> {
    return this.camera.setFillLight(...light);
  }

  updateWorkFileStatus(status: LaserInfo['workFileStatus']): void {
    // Merged key by key, so files that `status` doesn't mention keep their last known state.
    this.updateDeviceInfo({ workFileStatus: { ...this.deviceInfo.workFileStatus, ...status } });
  }

  // The frame that is drawn next.

  setWalkBorderMode(mode: WalkBorderMode): void {
    // The speed is looked up anew for each mode and replaces one set earlier; other parameters,
    // such as the power, stay.
    this.updateWalkBorderParams({ mode, speed: this.config.process.walkBorder.defaultSpeedByMode[mode] });
  }
  updateWalkBorderParams(params: Partial<WalkBorderParams>): void {
    this.walkBorderParams = { ...this.walkBorderParams, ...params };
  }

  // Whether a job may be sent now. What is in the way is told to the user.

  async checkUploadGCodeResult(
    ignored: readonly DeviceCheckKey[] = [],
  ): Promise<{ canUpload: boolean } & Pick<Availability, 'failedKey'>> {
    // Only the ignored keys leave the list: with ['flammability'], every other check for
    // 'uploadGCode' still runs.
    const keys = getCheckKeysByMethod(this, 'uploadGCode').filter((key) => !ignored.includes(key as never));
    const { available: canUpload, failedKey } = await checkDeviceAvailability(this, keys);
    return { canUpload, failedKey };
  }
  async checkUploadGCode(ignored?: readonly DeviceCheckKey[]): Promise<boolean> {
    return (await this.checkUploadGCodeResult(ignored)).canUpload;
  }
  async uploadGCodeWithoutFlameCheck(run: () => unknown): Promise<void> {
    // When a check fails, `run` is not called and the promise still resolves; an error from `run`
    // reaches the caller.
    if (await this.checkUploadGCode(['flammability'])) await run();
  }
}
