import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { FilmPrinter } from '../film-printer';

type CalibratedPrinter = Pick<
  FilmPrinter,
  'connected' | 'isCloudOnly' | 'isDeviceStartup' | 'reactiveData' | 'assertNotBusy' | 'calibration' | 'runs'
>;

/** The calibration for native screens: a refused start fails, and the progress is sent as messages. */
export class NativeCalibration {
  /** The answer to `checkFirst`, asked for in advance. It is kept, as only the first question gets a yes. */
  private isFirstDue?: Promise<boolean>;

  constructor(private readonly ext: CalibratedPrinter) {}

  async start(): Promise<void> {
    const { ext } = this;
    if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    if (ext.isCloudOnly) raiseCommonError(CommonError.CLOUD_ONLY);
    ext.assertNotBusy('calibration');
    // The user is still being led through the printer's set-up, and may have his hands in it.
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
    // The native screens also cancel when a start was refused, or when the user only leaves the page. The calibration of
    // another phone must go on then.
    const isOwn = isKnown || !(await calibration.stopped);
    if (isOwn) calibration.completePrintCalib('failed');
    const isStopped = await calibration.stopped;
    // The run may have been started on the settings page, whose dialog would stay open for ever.
    calibration.toggleCalibrationModal(false);
    if (!isStopped) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  async checkFirst(): Promise<boolean> {
    if (!this.ext.connected) return false;
    const { isFirstDue } = this;
    this.isFirstDue = undefined;
    return (await isFirstDue) || this.ext.calibration.checkFirstCalibration();
  }

  /** Asks the printer now, so that the answer is there when the native screens ask for it. */
  lookAhead(): void {
    if (this.ext.connected) this.isFirstDue = this.checkFirst();
  }
}
