import { wakeForMove } from '../checks/sleeping';
import { clearLiftHeightData } from '../motion/lift-height';
import type { UvPrinter } from '../uv-printer';
import { withCalibrationMode } from './calibration-mode';
import { CalibrationFailure } from './failures';

export interface CalibrationStep<Name extends string = string> {
  /** Nobody hears of a step without one. */
  name?: Name;
  run(signal: AbortSignal): Promise<unknown>;
}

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
      for (const { name, run } of steps) {
        signal.throwIfAborted();
        if (name) onStep(name);
        await run(signal);
      }
    } finally {
      ext.inMeasureSession = false;
      // The next print may find something else on the plate.
      clearLiftHeightData(ext);
    }
  });
}
