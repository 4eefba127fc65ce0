import { wakeForMove } from '../checks/sleeping';
import { clearLiftHeightData } from '../motion/lift-height';
import { isAxisAlarm } from '../state/alarm-catalogue';
import type { UvPrinter } from '../uv-printer';
import { withCalibrationMode } from './calibration-mode';
import { AXIS_MOVED_KEY, CalibrationFailure } from './failures';

export interface CalibrationStep<Name extends string = string> {
  /** A step without a name isn't reported. */
  name?: Name;
  /** After this step the printer no longer reports that its axes have moved. */
  isHoming?: true;
  run(signal: AbortSignal): Promise<unknown>;
}

/** An axis has lost its place. The printer reports that until the axes are home again. */
export const areAxesMoved = ({ shownAlarms }: Pick<UvPrinter, 'shownAlarms'>): boolean =>
  [...shownAlarms].some((identity) => isAxisAlarm(identity.split(':')[0]!));

export async function wakeForRun(ext: UvPrinter, signal: AbortSignal): Promise<void> {
  const sleeping = await wakeForMove(ext, { shouldAbort: () => signal.aborted });
  signal.throwIfAborted();
  if (sleeping) throw new CalibrationFailure(sleeping, 'the printer stays asleep');
}

/** Runs the steps one after another, with the printer in its calibration mode. `onStep` is called when a step begins. */
export async function runSteps<Name extends string>(
  ext: UvPrinter,
  signal: AbortSignal,
  steps: readonly CalibrationStep<Name>[],
  onStep: (name: Name) => void,
): Promise<void> {
  await wakeForRun(ext, signal);
  await withCalibrationMode(ext, signal, async () => {
    ext.inMeasureSession = true;
    try {
      for (const { name, isHoming, run } of steps) {
        signal.throwIfAborted();
        if (name) onStep(name);
        // After the axes have gone home, the printer may report their old fault once more.
        const wereMoved = isHoming || areAxesMoved(ext);
        await run(signal);
        // Somebody may have pushed the plate through a door. What was measured since would spoil all prints.
        if (!wereMoved && areAxesMoved(ext))
          throw new CalibrationFailure(AXIS_MOVED_KEY, 'an axis has lost its place');
      }
    } finally {
      ext.inMeasureSession = false;
      // At the next print, something else may lie on the plate.
      clearLiftHeightData(ext);
    }
  });
}
