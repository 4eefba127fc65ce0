import { succeeds } from '@/common/timing';
import { waitMeasureFinishSettled } from '../checks/settle';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { isCancellation, unlessAborted } from '../motion/cancellation';
import type { DeviceControl } from '../motion/device-control';
import { haltHead } from '../motion/halt-head';
import { isHeadAtWork } from '../motion/stop-by-mode';
import type { UvPrinter } from '../uv-printer';
import { CancelledByPrinter, sayNotStopped } from './calibration-mode';
import { DEVICE_BUSY, isPrinting } from './checks';
import { CalibrationFailure, LID_KEY } from './failures';
import { type RunEnd, runToEnd } from './run-alone';
import { wakeForRun } from './run-steps';

const FAST = 12_000;
const LOWERED = { z: 0, f: 1200 };
const ASIDE = { x: 200, f: FAST };

/** The axes one by one, the height first. */
const home = [LOWERED, { y: 0, f: 6000 }, { x: 0, f: FAST }] as const;

/** The user may have opened the lid, or another phone may print by now: then the head stays where it is. */
export async function parkHead(ext: UvPrinter, signal: AbortSignal): Promise<void> {
  for (const way of home) {
    if (ext.deviceInfo.lid !== false) throw new CalibrationFailure(LID_KEY, 'the lid is open');
    if (isPrinting(ext)) throw new CalibrationFailure(DEVICE_BUSY, 'the printer prints');
    await absoluteMoveAndWait(ext, way, signal);
  }
}

/** Ending a calibration mode also stops the head. Without that mode, the printer needs an order to stop. */
async function stopOnAbort(ext: UvPrinter, signal: AbortSignal, move: Promise<void>): Promise<void> {
  try {
    await move;
  } catch (error) {
    if (signal.aborted && !ext.isDeviceDisconnected()) {
      await haltHead(ext, 'stopMotion').catch(() => {
        if (isHeadAtWork(ext)) sayNotStopped(ext, 'device.pv220.motion_not_stopped');
      });
    }
    throw error;
  }
}

/**
 * Moves the head aside, so that the user can reach into the printer. The plate is lowered first: the last chart has left it
 * up at the heads, and the user may have put something taller on it.
 */
export const moveHeadAside = (ext: UvPrinter, runKind: string, failureKey: string): Promise<RunEnd> =>
  runToEnd(
    ext,
    runKind,
    async (signal) => {
      await wakeForRun(ext, signal);
      for (const way of [LOWERED, ASIDE])
        await stopOnAbort(ext, signal, absoluteMoveAndWait(ext, way, signal));
      // Another phone's print may have waited for these moves, and begins right after them.
      if (ext.isHeadAtJob || isPrinting(ext)) throw new CalibrationFailure(DEVICE_BUSY, 'a print begins');
    },
    { codeOf: () => failureKey, hasNoScans: true },
  );

/**
 * After its calibration mode the printer moves its heads home and caps them. This waits for that, as a user who hears that
 * the print is done opens the lid, which would stop it. Only a cancel by the user still counts, as the print is there.
 */
export async function untilHome(ext: UvPrinter, signal: AbortSignal): Promise<void> {
  await succeeds(unlessAborted(waitMeasureFinishSettled(ext), signal));
  const { reason } = signal;
  if (isCancellation(reason) && !(reason instanceof CancelledByPrinter)) throw reason;
}

/** A failure is only logged, as the next step doesn't rely on where the head stands. */
export async function parkHeadIfPossible(ext: UvPrinter, signal: AbortSignal, tag: string): Promise<void> {
  try {
    await stopOnAbort(ext, signal, parkHead(ext, signal));
  } catch (error) {
    signal.throwIfAborted();
    ext.logError(tag, error);
  }
}

export type HomingPrinter = UvPrinter & {
  readonly deviceControl: Pick<DeviceControl, 'homeAllAxes'>;
};

/** The failure says why the axes are not home. */
export async function homeAllAxes(
  ext: HomingPrinter,
  signal: AbortSignal,
  failureOf: (reason: string) => Error,
): Promise<void> {
  signal.throwIfAborted();
  // An abort ends the printer's calibration mode, which also stops the head.
  const homing = ext.deviceControl.homeAllAxes(signal, { isStopped: false });
  const { success, reason, errCode } = await unlessAborted(homing, signal);
  if (!success) throw failureOf(String(reason || errCode || ''));
}
