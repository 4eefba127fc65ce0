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
  /** The lid may be open, as nothing moves within reach of a hand. */
  mayOpenLid?: boolean;
  /** The run stores nothing in the folder for scans, so it needn't wait for other printers, nor they for it. */
  hasNoScans?: boolean;
}

/** A run needs the LAN: the cloud alone is too slow, and doesn't notice a short power loss. */
export const isLanLost = ({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): boolean =>
  deviceInfo.connected === false || deviceInfo.localConnected === false;

/** Reasons to end a run at once, whatever it is doing. */
function findDanger(ext: UvPrinter, { mayOpenLid }: RunOptions): CalibrationFailure | undefined {
  if (isLanLost(ext)) return new CalibrationFailure(LINK_LOST_KEY, 'the link to the printer is lost');
  // While the lid's state isn't known, it may be open.
  const isOpen = ext.deviceInfo.lid !== false && !mayOpenLid;
  return isOpen ? new CalibrationFailure(LID_KEY, 'the lid is open') : undefined;
}

/** Any other end of a run is reported as a cancel, for example when the extension is disposed. */
const endReason = ({ reason }: AbortSignal): unknown =>
  isCancellation(reason) || reason instanceof CalibrationFailure
    ? reason
    : new DeviceOperationCancelledError('calibration', failureText(reason));

function takePrinter({ runs }: UvPrinter, kind: string): MachineRun {
  // This is part of another run, which already has the printer.
  if (runs.isUnderWay()) return runs.begin(kind);
  try {
    return runs.begin(kind, { does: ['make', 'move', 'care'] });
  } catch {
    throw new CalibrationFailure(BUSY_KEY, 'the printer is at something else');
  }
}

/**
 * A long task of the app. Of each kind, only one runs at a time; the log names it by its kind. It ends at once when it is
 * cancelled, the link is lost or the lid is opened, and fails with that reason. It counts as running until its last order
 * has ended, so that no second run moves the head meanwhile.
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

/**
 * After a run the user reaches in for a chart or to clean. Warns him if another phone's print has waited for the run, and
 * begins now.
 */
export async function warnOfNextPrint(ext: UvPrinter): Promise<void> {
  if (isLanLost(ext)) return;
  // The printer reports a print in its state earlier than in its queue.
  await ext.taskQueue.updateTaskData();
  // The printer may still report this app's chart as a print, but a chart is no task.
  const hasTask = ext.taskQueue.deviceProTasks.length > 0;
  if (hasTask && ext.isHeadAtJob && !ext.runs.isUnderWay()) warnOnAllScreens(ext, BUSY_KEY);
}

/** As `runAlone`, but answers a failure instead of throwing it. `codeOf` is called for failures that have no code. */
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

/** Without a kind, this ends whatever the app has the printer do. Answers whether there was anything to cancel. */
export const cancelRun = (
  ext: UvPrinter,
  kind?: string,
  reason: Error = new DeviceOperationCancelledError('calibration'),
): boolean => ext.runs.cancel(reason, kind);
