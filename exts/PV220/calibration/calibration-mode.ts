import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import { DeviceOperationCancelledError } from '../motion/cancellation';
import type { UvPrinter } from '../uv-printer';
import { cancelModeLater, cancelOpenMode, forgetOpenMode, noteOpenMode } from './open-mode';

const TAG = '[pv220][calibration-mode]';
const CANCEL_ATTEMPTS = 3;
const CANCEL_PAUSE_MS = 1000;

/** The printer has stopped by itself and need not be told at once. */
export class CancelledByPrinter extends DeviceOperationCancelledError {
  constructor() {
    super('calibration', 'the printer has cancelled its calibration');
  }
}

/** A printer that is still in the mode from an earlier calibration refuses once. */
export async function enterCalibrationMode(ext: UvPrinter): Promise<void> {
  const { startCalibration, cancelCalibration } = ext.apis!;
  noteOpenMode(ext, 'Calibration');
  try {
    await startCalibration();
  } catch (error) {
    ext.logWarn('[pv220][nozzle] startCalibration failed, recycling (cancel + retry once)', error);
    await cancelCalibration().catch((failure) =>
      ext.logError('[pv220][nozzle] recycle cancel failed', failure),
    );
    await startCalibration();
  }
  ext.inCalibrationSession = true;
}

export async function cancelCalibrationMode(ext: UvPrinter): Promise<void> {
  ext.inCalibrationSession = false;
  await cancelOpenMode(ext, 'Calibration');
}

/** The printer goes on until it has heard of the end. Who hears that it is cancelled also has to hear that it isn't. */
async function leaveCalibrationMode(ext: UvPrinter): Promise<void> {
  for (let attempt = 1; attempt <= CANCEL_ATTEMPTS; attempt++) {
    try {
      return await cancelCalibrationMode(ext);
    } catch (error) {
      ext.logError(TAG, 'cancelCalibration failed', error);
      // The next connection ends it.
      if (ext.isDeviceDisconnected()) return;
      if (error instanceof UnansweredError) break;
    }
    await sleep(CANCEL_PAUSE_MS);
  }
  ext.message.error('device.pv220.calibration_not_stopped');
  cancelModeLater(ext);
}

export async function finishCalibrationMode(ext: UvPrinter): Promise<void> {
  try {
    await ext.apis!.finishCalibration();
  } catch (error) {
    ext.logError(TAG, 'finishCalibration failed, falling back to cancel', failureText(error));
    return leaveCalibrationMode(ext);
  }
  ext.inCalibrationSession = false;
  forgetOpenMode(ext);
}

/**
 * Runs what only a printer in calibration mode does, and leaves the mode however that ends. An abort reaches the printer
 * at once, and once more when the run has come to its end: an order on its way may have overtaken the first.
 */
export async function withCalibrationMode<T>(
  ext: UvPrinter,
  signal: AbortSignal,
  run: () => Promise<T>,
): Promise<T> {
  signal.throwIfAborted();
  const onAbort = () => {
    if (signal.reason instanceof CancelledByPrinter) return;
    cancelCalibrationMode(ext).catch((error) => ext.logError(TAG, 'cancelCalibration failed', error));
  };
  signal.addEventListener('abort', onAbort);
  let result: T;
  try {
    await enterCalibrationMode(ext);
    signal.throwIfAborted();
    result = await run();
    signal.throwIfAborted();
  } catch (error) {
    await leaveCalibrationMode(ext);
    throw error;
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
  await finishCalibrationMode(ext);
  return result;
}
