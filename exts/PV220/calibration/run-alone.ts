import { ref, watch } from 'vue';
import { failureText } from '@/common/failure-text';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { updateLid } from '../checks/peripherals';
import { DeviceOperationCancelledError, isCancellation } from '../motion/cancellation';
import { inScanFolder } from '../scan/scan-folder';
import type { UvPrinter } from '../uv-printer';
import { BUSY_KEY, CANCELLED, CalibrationFailure, LID_KEY, LINK_LOST_KEY } from './failures';

/** How a run has ended. */
export type RunEnd = { success: true } | { success: false; code: string };
type Work<T> = (signal: AbortSignal) => Promise<T>;

export interface RunOptions {
  /** Nothing moves that a hand could reach. */
  mayOpenLid?: boolean;
  /** Nothing of it lies in the folder for scans, so it waits for no other printer, nor does another one for it. */
  hasNoScans?: boolean;
}

/** The cloud alone is too slow for a run, and doesn't notice a short power loss. */
export const isLanLost = ({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): boolean =>
  deviceInfo.connected === false || deviceInfo.localConnected === false;

/** What ends a run whatever it is at. */
function findDanger(ext: UvPrinter, { mayOpenLid }: RunOptions): CalibrationFailure | undefined {
  if (isLanLost(ext)) return new CalibrationFailure(LINK_LOST_KEY, 'the link to the printer is lost');
  // While nobody can tell, it may be.
  const isOpen = ext.deviceInfo.lid !== false && !mayOpenLid;
  return isOpen ? new CalibrationFailure(LID_KEY, 'the lid is open') : undefined;
}

/** Whatever else ends a run is a cancel for who hears of it, such as an extension that is given up. */
const endReason = ({ reason }: AbortSignal): unknown =>
  isCancellation(reason) || reason instanceof CalibrationFailure
    ? reason
    : new DeviceOperationCancelledError('calibration', failureText(reason));

function takePrinter({ runs }: UvPrinter, kind: string): MachineRun {
  // A part of another run has it already.
  if (runs.isUnderWay()) return runs.begin(kind);
  try {
    return runs.begin(kind, { does: ['make', 'move', 'care'] });
  } catch {
    throw new CalibrationFailure(BUSY_KEY, 'the printer is at something else');
  }
}

/**
 * A long task of the app, one of each kind at a time; the log names it by its kind. It ends at once when it is cancelled,
 * the link is lost or the lid opened, and fails with that reason. It counts as running until its last order has come to
 * its end, so that no second one moves the head.
 */
export async function runAlone<T>(
  ext: UvPrinter,
  kind: string,
  work: Work<T>,
  { mayOpenLid = false, hasNoScans = false }: RunOptions = {},
): Promise<T> {
  if (ext.runs.isUnderWay(kind)) throw new CalibrationFailure('ALREADY_RUNNING', 'another run is under way');
  const run = takePrinter(ext, kind);
  const { signal } = run;
  ext.modeWatch.forgetStrayMoves();
  const isLidKnown = ref(false);
  const stopWatching = watch(
    () => findDanger(ext, { mayOpenLid: mayOpenLid || !isLidKnown.value }),
    (danger) => danger && run.cancel(danger),
    { immediate: true, flush: 'sync' },
  );
  try {
    await updateLid(ext);
    isLidKnown.value = true;
    signal.throwIfAborted();
    return await (hasNoScans ? work(signal) : inScanFolder(ext, () => work(signal), signal));
  } catch (error) {
    throw signal.aborted ? endReason(signal) : error;
  } finally {
    stopWatching();
    await run.end();
  }
}

/** Who hears of the end reaches in for a chart or to clean, and another phone's print, which has waited for it, begins. */
export async function warnOfNextPrint(ext: UvPrinter): Promise<void> {
  if (isLanLost(ext)) return;
  // Its state tells of that ahead of its queue.
  await ext.taskQueue.updateTaskData();
  // The printer may still tell of the own chart as of a print, but that is no task.
  const hasTask = ext.taskQueue.deviceProTasks.length > 0;
  if (hasTask && ext.isHeadAtJob && !ext.runs.isUnderWay()) warnOnAllScreens(ext, BUSY_KEY);
}

/** The same for who doesn't wait for it. `codeOf` is asked about failures that bear no code of their own. */
export async function runToEnd(
  ext: UvPrinter,
  kind: string,
  work: Work<void>,
  { codeOf, ...options }: RunOptions & { codeOf(error: unknown): string },
): Promise<RunEnd> {
  try {
    await runAlone(ext, kind, work, options);
    return { success: true };
  } catch (error) {
    const code = isCancellation(error)
      ? CANCELLED
      : error instanceof CalibrationFailure
        ? error.code
        : codeOf(error);
    ext.logError(kind, 'ended', { code, reason: failureText(error) });
    return { success: false, code };
  } finally {
    if (!options.mayOpenLid) void warnOfNextPrint(ext);
  }
}

/** Without a kind it ends whatever the app has the printer do. Answers whether there was anything to cancel. */
export const cancelRun = (
  ext: UvPrinter,
  kind?: string,
  reason: Error = new DeviceOperationCancelledError('calibration'),
): boolean => ext.runs.cancel(reason, kind);
