import { ref } from 'vue';
import type { LaserCamera } from '../camera/laser-camera';
import type { LaserDeviceControl } from '../control/laser-device-control';
import { LaserSettings } from './laser-settings';

/** What the native screens and other pages do with a laser beside its jobs. */
export abstract class LaserTools extends LaserSettings {
  abstract readonly control: LaserDeviceControl;
  abstract readonly camera: LaserCamera;

  /** Says "timeOut" when a move of the head takes too long. */
  readonly handFocusLoadingRef = ref<'true' | 'false' | 'timeOut'>('false');

  get handFocusLoading(): boolean {
    return this.handFocusLoadingRef.value !== 'false';
  }
  set handFocusLoading(isLoading: boolean) {
    this.handFocusLoadingRef.value = isLoading ? 'true' : 'false';
    if (!isLoading) clearTimeout(this.control.handFocusTimeOutId);
  }

  /** The cheaper camera. */
  get isCostReduction(): boolean {
    return this.deviceInfo.cameraType === 1;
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
}
