import { failureRecord } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import { isPrinting } from '../calibration/checks';
import { CalibrationFailure, OTHER_SCANNED_KEY } from '../calibration/failures';
import { withMeasureMode } from '../calibration/measure-mode';
import { cancelRun, runAlone } from '../calibration/run-alone';
import { DeviceOperationCancelledError, isCancellation } from '../motion/cancellation';
import { INTERRUPTED } from '../queue/start-obstacles';
import type { UvPrinter } from '../uv-printer';
import { type CheckedPrinter, PRECHECK_TAG } from './checked-printer';
import { readDoors, readPeripherals } from './peripherals';
import { currentPrintMode } from './plates';
import { waitMeasureFinishSettled } from './settle';

type Measured = UvPrinter & {
  readonly deviceControl: Pick<CheckedPrinter['deviceControl'], 'getLiftHeightData' | 'clearLiftHeightData'>;
};

export const isMeasured = ({ deviceControl }: Pick<Measured, 'deviceControl'>): boolean =>
  deviceControl.getLiftHeightData()?.is_detect === true;

async function isDoorOpen(ext: Measured): Promise<boolean> {
  const { front, rear } = readDoors((await readPeripherals(ext)) ?? {});
  return front === true || rear === true;
}

/**
 * Whether the height still counts for a print that is about to begin. Through an open door somebody may have put something
 * taller on the plate, without opening a lid. A roll stays in place.
 */
export async function isStillMeasured(ext: Measured): Promise<boolean> {
  const { deviceControl } = ext;
  const known = deviceControl.getLiftHeightData();
  if (!isMeasured(ext) || currentPrintMode(ext) === 'ROLL_MATERIAL') return isMeasured(ext);
  // If the height was measured again meanwhile, it is newer than the answer.
  if ((await isDoorOpen(ext)) && deviceControl.getLiftHeightData() === known)
    deviceControl.clearLiftHeightData();
  return isMeasured(ext);
}

const DOORS_MS = 3000;

/**
 * To be called when a capture begins to measure. The result tells whether a door was open since. The capture itself still
 * needs the height.
 */
export function watchDoorsOfCapture(ext: Measured): () => boolean {
  let wasOpen = false;
  const look = async () => {
    while (ext.inMeasureSession && !wasOpen) {
      wasOpen = await isDoorOpen(ext);
      await sleep(DOORS_MS);
    }
  };
  void look();
  return () => wasOpen;
}

/** To be called after a capture. No printer reports its doors, and an opened one may be closed again before the print. */
export async function watchDoors(ext: Measured): Promise<void> {
  const { known } = ext.height;
  while (known && ext.height.known === known && (await isStillMeasured(ext))) await sleep(DOORS_MS);
}

/** The plate of a print must not be moved, also while the print is paused. */
export const hasPrint = (ext: CheckedPrinter): boolean =>
  ext.taskQueue.deviceProTasks.length > 0 || isPrinting(ext);

/** Ends at once when the user cancels the print, the lid is opened or the link is lost. */
async function runMeasurement<T>(
  ext: CheckedPrinter,
  ordered: AbortSignal,
  measure: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  ordered.throwIfAborted();
  const cancel = () => cancelRun(ext, PRECHECK_TAG);
  ordered.addEventListener('abort', cancel);
  try {
    return await runAlone(ext, PRECHECK_TAG, measure);
  } finally {
    ordered.removeEventListener('abort', cancel);
  }
}

/**
 * Answers a key only for what the user can't see otherwise: the printer itself shows an open lid, but not what other phones
 * were doing.
 */
function reasonOf(error: unknown, ordered: AbortSignal): string | false {
  // A user who has cancelled the print knows the reason.
  if (isCancellation(error)) return !ordered.aborted && INTERRUPTED;
  return error instanceof CalibrationFailure && error.code === OTHER_SCANNED_KEY && error.code;
}

/**
 * Measures a flat plate: the head goes home first, and then over the whole plate. Answers true when the height is known,
 * else the key of the reason, or false.
 */
export async function measureBoard(ext: CheckedPrinter): Promise<boolean | string> {
  if (isMeasured(ext)) return true;
  const ordered = ext.orders.begin('job');
  const showBefore = ext.shownPrint.measuringBegun();
  let reason: string | false = false;
  try {
    await runMeasurement(ext, ordered, (signal) =>
      withMeasureMode(ext, signal, () => findBoardHeight(ext, signal)),
    );
    await waitMeasureFinishSettled(ext);
    // The lid may have been opened since, so that the height no longer counts.
    if (isMeasured(ext)) return true;
  } catch (error) {
    ext.logError(PRECHECK_TAG, 'detectBigBoardHeight failed', failureRecord(error));
    reason = reasonOf(error, ordered);
  }
  showBefore();
  return reason;
}

async function findBoardHeight(ext: CheckedPrinter, signal: AbortSignal): Promise<void> {
  const { cisCancelSeq } = ext;
  const { success, reason } = await ext.deviceControl.homeAllAxes(signal);
  signal.throwIfAborted();
  if (cisCancelSeq !== ext.cisCancelSeq) throw new DeviceOperationCancelledError('scan');
  if (!success) throw new Error(`homeAllAxes: ${reason}`);
  const { mode, meshSize } = ext.currentModeData as { mode?: string; meshSize?: number };
  const found = await ext.cisScanManager.performBoardHeightMeasurementOnly({
    processingMode: mode,
    meshSize,
    signal,
  });
  const { detect_code = 0 } = ext.deviceControl.getLiftHeightData() ?? {};
  if (found && isMeasured(ext) && detect_code === 0) return;
  throw new Error(`no height was found, detect_code=${detect_code}`);
}

/** The same for objects in the rotary attachment, and for rolls. */
export async function measureHeight(ext: CheckedPrinter): Promise<boolean | string> {
  if (isMeasured(ext)) return true;
  if (hasPrint(ext)) return false;
  const ordered = ext.orders.begin('job');
  try {
    const measure = (signal: AbortSignal) => ext.cisScanManager.performHeightMeasurement({ signal });
    return Boolean(await runMeasurement(ext, ordered, measure)) && isMeasured(ext);
  } catch (error) {
    ext.logError('[pv220][check] detectHeight failed', failureRecord(error));
    return reasonOf(error, ordered);
  }
}
