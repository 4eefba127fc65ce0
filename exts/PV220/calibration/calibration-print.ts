/*
 * Uploads one calibration chart and has the printer print it, then waits for the printer to report
 * the outcome. The pushed report, not the answer to the order, decides whether the print counts as
 * done. Failures before that point become a result whose code tells a failed upload from a failed
 * print, and the plate is lowered only after a success.
 */
import { motionSpeedLimits, Z_ZERO } from '../model/limits';
import { CALIBRATION_PRINT_FILE, CALIBRATION_PRINT_MS } from '../model/open-constants';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { isCancellation, throwIfAborted } from '../motion/cancellation';
import { formatErrorDetail } from '../motion/motion-error';
import { reportedFault, untilReported } from '../motion/reported';
import type { PushData, UvPrinter } from '../uv-printer';

export interface CalibrationPrintOptions {
  printNum?: number;
  signal?: AbortSignal;
  /** Whether the plate goes back after a successful print. */
  isZAxisZero?: boolean;
}

export type CalibrationPrintResult =
  { success: true } | { success: false; code: 'UPLOAD_FAILED' | 'PRINT_FAILED'; detail: string };

const TAG = '[pv220][nozzle]';

/** Prints a single file that is no job. Only a cancellation is thrown; every other outcome is answered. */
export async function uploadPrxFileAndStartPrint(
  ext: UvPrinter,
  blob: Blob,
  { printNum, signal, isZAxisZero }: CalibrationPrintOptions = {},
): Promise<CalibrationPrintResult> {
  throwIfAborted(signal, 'calibration');
  const params = { filetype: 1, filename: CALIBRATION_PRINT_FILE };
  const upload = () => ext.apis!.processingUpload({ data: blob, params, signal });
  try {
    // Tried twice, as otherwise the charts before this one would have to be printed again.
    await upload().catch((error) => {
      // A cancelled upload isn't repeated. The next line covers an abort that surfaced as some
      // other error, such as a broken connection.
      if (isCancellation(error)) throw error;
      throwIfAborted(signal, 'calibration');
      return upload();
    });
  } catch (error) {
    ext.logError(`${TAG} processingUpload failed`, error);
    if (isCancellation(error)) throw error;
    return { success: false, code: 'UPLOAD_FAILED', detail: formatErrorDetail(error) };
  }
  // An abort may arrive just as the upload completes; without this check the print would still be
  // ordered.
  throwIfAborted(signal, 'calibration');
  let push: PushData;
  try {
    const wait = { topic: 'CALIBRATION_RESULT', ms: CALIBRATION_PRINT_MS, signal } as const;
    // Only an undefined `printNum` is left out of the order, so 0 is still sent.
    push = await untilReported(ext, wait, () =>
      ext.apis!.startPrintCalibration({ data: printNum === undefined ? {} : { printNum } }),
    );
  } catch (error) {
    ext.logError(`${TAG} startPrintCalibration failed / timeout`, error);
    if (isCancellation(error)) throw error;
    return { success: false, code: 'PRINT_FAILED', detail: formatErrorDetail(error) };
  }
  // A report that arrives in time may still carry a fault, so its arrival alone is no success.
  const fault = reportedFault(push);
  if (fault) {
    ext.logError(`${TAG} CALIBRATION_RESULT not success`, push);
    return { success: false, code: 'PRINT_FAILED', detail: `CALIBRATION_RESULT: ${fault}` };
  }
  if (isZAxisZero) await lowerPlate(ext, signal);
  return { success: true };
}

/**
 * A failed move is only logged, as the chart is already printed. A cancellation still gets
 * through, so the caller can see a throw even after a finished print.
 */
async function lowerPlate(ext: UvPrinter, signal?: AbortSignal): Promise<void> {
  try {
    await absoluteMoveAndWait(ext, { z: Z_ZERO, f: motionSpeedLimits.LIMIT_SPEED_1200 }, signal);
  } catch (error) {
    if (isCancellation(error)) throw error;
    ext.logError(`${TAG} Z 归零失败（打印已成功，底板可能未复位）`, error);
  }
}
