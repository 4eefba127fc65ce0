import { wakeForMove } from '../checks/sleeping';
import { clearLiftHeightData } from '../motion/lift-height';
import { isAxisAlarm } from '../state/alarm-catalogue';
import type { UvPrinter } from '../uv-printer';
import { withCalibrationMode } from './calibration-mode';
import { AXIS_MOVED_KEY, CalibrationFailure } from './failures';

export interface CalibrationStep<Name extends string = string> {
  /** Nobody hears of a step without one. */
  name?: Name;
  /** Puts an end to what the printer tells of its axes. */
  isHoming?: true;
  run(signal: AbortSignal): Promise<unknown>;
}

/** An axis has lost its place: the printer says so until they are home again. */
export const areAxesMoved = ({ shownAlarms }: Pick<UvPrinter, 'shownAlarms'>): boolean =>
  [...shownAlarms].some((identity) => isAxisAlarm(identity.split(':')[0]!));

export async function wakeForRun(ext: UvPrinter, signal: AbortSignal): Promise<void> {
  const sleeping = await wakeForMove(ext, { shouldAbort: () => signal.aborted });
  signal.throwIfAborted();
  if (sleeping) throw new CalibrationFailure(sleeping, 'the printer stays asleep');
}

/** One after another, with the printer in its calibration mode. `onStep` hears of each as it begins. */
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
        // It may tell of that once more behind their way home.
        const wereMoved = isHoming || areAxesMoved(ext);
        await run(signal);
        // Somebody may have pushed the plate through a door: what was found since would spoil all prints.
        if (!wereMoved && areAxesMoved(ext))
          throw new CalibrationFailure(AXIS_MOVED_KEY, 'an axis has lost its place');
      }
    } finally {
      ext.inMeasureSession = false;
      // The next print may find something else on the plate.
      clearLiftHeightData(ext);
    }
  });
}
