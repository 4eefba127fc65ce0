/*
 * Finds the height of what lies in the printer before a print starts, for flat plates and for
 * things that turn or are rolled. A height that is already known is used again without any
 * movement. Both ways run the measurement as one cancellable run tied to the print order, and log
 * its failures and answer false instead of throwing them.
 */
import { failureRecord } from '@/common/failure-text';
import { cancelMeasureMode, finishMeasureMode, noteOpenMode } from '../calibration/open-mode';
import { SoleRun } from '../calibration/sole-run';
import type { UvPrinter, UvRequest } from '../uv-printer';
import { type CheckedPrinter, PRECHECK_TAG } from './checked-printer';
import { waitMeasureFinishSettled } from './settle';

const isMeasured = ({ deviceControl }: CheckedPrinter) =>
  deviceControl.getLiftHeightData()?.is_detect === true;

/** Older firmware measures without being told. */
export async function tell(ext: UvPrinter, request: UvRequest): Promise<void> {
  try {
    await ext.apis![request]();
  } catch (error) {
    ext.logWarn('[pv220][check]', request, failureRecord(error));
  }
}

/** Ends at once when the user cancels the print, opens the lid or pulls the cable. */
async function runMeasurement<T>(
  ext: CheckedPrinter,
  ordered: AbortSignal,
  measure: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  // A signal that has already been aborted sends no further event, so the listener below would
  // never hear of it.
  ordered.throwIfAborted();
  const run = new SoleRun(ext, PRECHECK_TAG);
  const cancel = () => run.cancel();
  ordered.addEventListener('abort', cancel);
  try {
    return await run.run(measure);
  } finally {
    // The signal belongs to the whole job and can outlive this measurement. A listener left on it
    // would cancel a run that is long over.
    ordered.removeEventListener('abort', cancel);
  }
}

/** A flat plate: the head goes home first, and then over all of it. Answers whether the height is known. */
export async function measureBoard(ext: CheckedPrinter): Promise<boolean> {
  if (isMeasured(ext)) return true;
  const ordered = ext.orders.begin('job');
  // Kept to be put back if the measurement fails, because the next line replaces it with
  // 'MEASURE'.
  const { currentStatus } = ext.deviceInfo;
  ext.updateDeviceInfo({ currentStatus: 'MEASURE' });
  noteOpenMode(ext, 'Measure');
  await tell(ext, 'startMeasure');
  try {
    if (await runMeasurement(ext, ordered, (signal) => findBoardHeight(ext, signal))) {
      await finishMeasureMode(ext);
      await waitMeasureFinishSettled(ext);
      // The lid may have been opened since.
      if (isMeasured(ext)) return true;
    }
  } catch (error) {
    ext.logError(PRECHECK_TAG, 'detectBigBoardHeight failed', failureRecord(error));
  }
  // Reached after a refusal, an error or a cancel, and also when the height was lost after a good
  // measurement. The mode that was opened above is thus closed on each of these ways.
  await cancelMeasureMode(ext);
  // A printer that is lost meanwhile is not idle.
  if (ext.deviceInfo.currentStatus === 'MEASURE') ext.updateDeviceInfo({ currentStatus });
  return false;
}

async function findBoardHeight(ext: CheckedPrinter, signal: AbortSignal): Promise<boolean> {
  const { cisCancelSeq } = ext;
  const home = await ext.deviceControl.homeAllAxes(signal);
  signal.throwIfAborted();
  if (cisCancelSeq !== ext.cisCancelSeq) return false;
  if (!home.success) {
    ext.logError(PRECHECK_TAG, 'detectBigBoardHeight homeAllAxes failed', home);
    return false;
  }
  const { mode, meshSize } = ext.currentModeData as { mode?: string; meshSize?: number };
  const found = await ext.cisScanManager.performBoardHeightMeasurementOnly({
    processingMode: mode,
    meshSize,
    signal,
  });
  const { detect_code = 0 } = ext.deviceControl.getLiftHeightData() ?? {};
  // All three have to agree: with `is_detect` true but a `detect_code` of 3, the height doesn't
  // count as known. A missing code is taken as 0.
  const isKnown = Boolean(found) && isMeasured(ext) && detect_code === 0;
  if (!isKnown) ext.logError(PRECHECK_TAG, 'detectBigBoardHeight', { found, detect_code });
  return isKnown;
}

/** What turns or is rolled. */
export async function measureHeight(ext: CheckedPrinter): Promise<boolean> {
  if (isMeasured(ext)) return true;
  try {
    const measure = (signal: AbortSignal) => ext.cisScanManager.performHeightMeasurement({ signal });
    return Boolean(await runMeasurement(ext, ext.orders.begin('job'), measure)) && isMeasured(ext);
  } catch (error) {
    ext.logError('[pv220][check] detectHeight failed', failureRecord(error));
    return false;
  }
}
