import { failureText } from '@/common/failure-text';
import { sleep, succeeds } from '@/common/timing';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { isAtPrint } from '../checks/busy';
import { requireParts } from '../device/readings';
import { UvDeviceState } from '../model/device-states';
import { DeviceOperationCancelledError, TakenOverError, unlessAborted } from '../motion/cancellation';
import { RestUnseenError } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';
import { finishMode, leaveMode, openMode } from './borrowed-states';
import { runInMode } from './run-in-mode';

const TAG = '[pv220][calibration-mode]';
const CANCEL_ATTEMPTS = 3;
const CANCEL_PAUSE_MS = 1000;

/** The printer has stopped by itself, so it needn't be told at once. */
export class CancelledByPrinter extends DeviceOperationCancelledError {
  constructor() {
    super('calibration', 'the printer has cancelled its calibration');
  }
}

const works = new WeakMap<UvPrinter, LateWork>();

/**
 * Between two steps of a calibration the printer may be idle. A cancel has nothing to end then, so it is repeated when the
 * next step begins.
 */
function workOf(ext: UvPrinter): LateWork {
  const isUnderWay = () => ext.deviceInfo.currentDeviceMode === UvDeviceState.CALIBRATION;
  const options = { countOrders: () => ext.turns.count, beginsEach: false, hasSteps: true };
  const work = works.get(ext) ?? new LateWork(isUnderWay, options);
  works.set(ext, work);
  return work;
}

/** If the printer is still in the mode from an earlier calibration, it refuses once. */
export async function enterCalibrationMode(ext: UvPrinter, signal?: AbortSignal): Promise<void> {
  const { cancelCalibration } = ext.apis!;
  const startCalibration = () => {
    const answer = ext.apis!.startCalibration();
    workOf(ext).noteOrder(answer);
    return answer;
  };
  try {
    await startCalibration();
  } catch (error) {
    if (isAtPrint(ext)) throw error;
    ext.logWarn('[pv220][nozzle] startCalibration failed, recycling (cancel + retry once)', error);
    await cancelCalibration().catch((failure) =>
      ext.logError('[pv220][nozzle] recycle cancel failed', failure),
    );
    signal?.throwIfAborted();
    await startCalibration();
  }
  ext.inCalibrationSession = true;
}

export async function cancelCalibrationMode(ext: UvPrinter): Promise<void> {
  ext.inCalibrationSession = false;
  const work = workOf(ext);
  // A printer that moves or scans obeys this cancel. Only an idle one may still go on with the next step.
  if (ext.deviceInfo.currentDeviceMode !== UvDeviceState.IDLE) work.noteEnd();
  work.noteStop(() => ext.apis!.cancelCalibration());
  await leaveMode(ext, 'Calibration');
}

/** Warns on all screens, as calibrations run on the native screens, which cover the page. */
export function sayNotStopped(ext: UvPrinter, key = 'device.pv220.calibration_not_stopped'): void {
  warnOnAllScreens(ext, key);
}

/**
 * The printer goes on until it has received the end. A user who was told that the run is cancelled must also hear when it
 * isn't.
 */
export async function endForUser(
  ext: UvPrinter,
  end: () => Promise<unknown>,
  onFailure = () => sayNotStopped(ext),
): Promise<boolean> {
  // If the link was lost before, the user already knows.
  const wasLost = ext.isDeviceDisconnected();
  for (let attempt = 1; attempt <= CANCEL_ATTEMPTS; attempt++) {
    try {
      await end();
      return true;
    } catch (error) {
      ext.logError(TAG, 'not ended', error);
      if (wasLost || error instanceof RestUnseenError) return false;
      if (error instanceof UnansweredError || ext.isDeviceDisconnected()) break;
    }
    await sleep(CANCEL_PAUSE_MS);
  }
  onFailure();
  return false;
}

export const leaveCalibrationMode = (ext: UvPrinter, onFailure?: () => void): Promise<boolean> =>
  endForUser(ext, () => cancelCalibrationMode(ext), onFailure);

export async function finishCalibrationMode(ext: UvPrinter): Promise<boolean> {
  try {
    await finishMode(ext, 'Calibration');
  } catch (error) {
    ext.logError(TAG, 'finishCalibration failed, falling back to cancel', failureText(error));
    return leaveCalibrationMode(ext);
  }
  workOf(ext).noteEnd();
  ext.inCalibrationSession = false;
  return true;
}

/**
 * Runs what needs the printer's calibration mode, and leaves the mode however the run ends. An abort reaches the printer at
 * once, and again when the run has ended, as an order on its way may have overtaken the first one.
 */
export async function withCalibrationMode<T>(
  ext: UvPrinter,
  signal: AbortSignal,
  run: () => Promise<T>,
): Promise<T> {
  await succeeds(unlessAborted(requireParts(ext), signal));
  signal.throwIfAborted();
  let isSaid = false;
  const leave = () =>
    leaveCalibrationMode(ext, () => {
      if (!isSaid) sayNotStopped(ext);
      isSaid = true;
    });
  // The mode is left as soon as the run is aborted: the run itself may still wait minutes for a cleaning.
  let leaving: Promise<boolean> | undefined;
  const onAbort = () => {
    const { reason } = signal;
    // What the printer does from now on is another phone's work.
    if (reason instanceof CancelledByPrinter || reason instanceof TakenOverError) workOf(ext).noteEnd();
    else leaving = leave();
  };
  signal.addEventListener('abort', onAbort);
  const stopListening = () => signal.removeEventListener('abort', onAbort);
  let hasEntered = false;
  const mode = openMode(ext, 'Calibration', async () => {
    await enterCalibrationMode(ext, signal);
    hasEntered = true;
  });
  return runInMode(ext, mode, {
    async work() {
      signal.throwIfAborted();
      const result = await run();
      signal.throwIfAborted();
      return result;
    },
    finish() {
      stopListening();
      return finishCalibrationMode(ext);
    },
    async cancel() {
      if (signal.reason instanceof TakenOverError) return true;
      // The printer has refused the mode because it prints for another phone. A cancel would break off its care for the
      // heads.
      const isRefused = !hasEntered && isAtPrint(ext);
      const [hasLeft] = await Promise.all([isRefused ? (leaving ?? true) : leave(), leaving]);
      stopListening();
      return hasLeft;
    },
  });
}
