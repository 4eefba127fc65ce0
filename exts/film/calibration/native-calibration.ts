import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { FilmPrinter } from '../film-printer';

type CalibratedPrinter = Pick<
  FilmPrinter,
  'connected' | 'isCloudOnly' | 'isDeviceStartup' | 'reactiveData' | 'assertNotBusy' | 'calibration' | 'runs'
>;

/** The calibration as native screens ask for it. They get a refusal as a failure, and its course as messages. */
export class NativeCalibration {
  /** Found out ahead of the native screens, which are told once. */
  private isFirstDue?: Promise<boolean>;

  constructor(private readonly ext: CalibratedPrinter) {}

  async start(): Promise<void> {
    const { ext } = this;
    if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    if (ext.isCloudOnly) raiseCommonError(CommonError.CLOUD_ONLY);
    ext.assertNotBusy('calibration');
    // Its user is still led through its set-up, with a hand in it.
    if (ext.isDeviceStartup) raiseCommonError(CommonError.BUSY);
    const { calibration } = ext;
    await calibration.startAutoCalibrationForNative();
    await calibration.answered;
    const isRefused = calibration.calibrationAbort && ext.reactiveData.calibErrorCode;
    if (isRefused) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  async cancel(): Promise<void> {
    const { calibration, runs } = this.ext;
    const isKnown = runs.isUnderWay('calibration') || runs.owes('calibration');
    // Who was refused one, or only leaves its page, cancels it, too: that of another phone goes on.
    const isOwn = isKnown || !(await calibration.stopped);
    if (isOwn) calibration.completePrintCalib('failed');
    const isStopped = await calibration.stopped;
    // It may have been begun on the settings page, whose dialog would show it for ever.
    calibration.toggleCalibrationModal(false);
    if (!isStopped) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  async checkFirst(): Promise<boolean> {
    if (!this.ext.connected) return false;
    const { isFirstDue } = this;
    this.isFirstDue = undefined;
    return (await isFirstDue) || this.ext.calibration.checkFirstCalibration();
  }

  /** Asks the printer now. */
  lookAhead(): void {
    if (this.ext.connected) this.isFirstDue = this.checkFirst();
  }
}
