import type { RunTraits } from '@/ext-framework/core/runs/machine-runs';
import { whenOpenedOrLost } from '../checks/lid-and-link';
import { laserStates } from '../control/borrowed-states';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { STEP } from './calibration-steps';

/** An opened lid only ends steps that move or photograph: between them the user opens it to put the material in. */
export const laserRuns = (ext: SabloMaxDevice): RunTraits => ({
  states: Object.values(laserStates(ext)),
  watchDanger: (kind, onDanger) =>
    kind === STEP
      ? whenOpenedOrLost(ext, ({ code, msg }) => onDanger({ code, message: msg }))
      : () => undefined,
});
