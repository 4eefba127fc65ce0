import { sleep } from '@/common/timing';
import type {
  VacuumCalibrationMode,
  VacuumCalibrationRequest,
  VacuumCalibrationStep,
} from '@/exts/EW550/calibration';
import { MachineRefusal } from '../request';

const STEP_MS = 400;
const FOUND_MM = 4.2;

interface CalibrationOptions {
  switches: { distanceNotFound: boolean };
  isFree(): boolean;
  tell(step: VacuumCalibrationStep): void;
  setTesting(isTesting: boolean): void;
}

/** How a simulated press finds the distance of its vacuum former. */
export function createCalibration({ switches, isFree, tell, setTesting }: CalibrationOptions) {
  let run = 0;
  let mode: VacuumCalibrationMode = 'auto';
  let distance = 0;

  /** Another order has taken its place. */
  async function step(own: number, state: VacuumCalibrationStep['state'], error = false): Promise<boolean> {
    await sleep(STEP_MS);
    if (own !== run) return false;
    tell({ state, distance, error, mode });
    return true;
  }

  async function find(own: number): Promise<void> {
    if (!(await step(own, 'SETTING'))) return;
    distance = FOUND_MM;
    const isDone = await step(own, 'SETTING_DONE', switches.distanceNotFound);
    if (isDone && switches.distanceNotFound) setTesting(false);
    else if (isDone && mode === 'auto') await confirm(own);
  }

  async function start(own: number): Promise<void> {
    distance = 0;
    if ((await step(own, 'HOMING')) && mode !== 'manual') await find(own);
  }

  async function confirm(own: number): Promise<void> {
    if (await step(own, 'CONFIRMED')) setTesting(false);
  }

  return {
    /** The plug was pulled. */
    abort(): void {
      run++;
    },
    take(order: VacuumCalibrationRequest): object {
      if (order.action === 'start') {
        if (!isFree()) throw new MachineRefusal(503, 'device is busy');
        ({ mode } = order);
      }
      const own = ++run;
      // Each order has it move, whatever came before.
      setTesting(order.action !== 'cancel');
      if (order.action === 'start') void start(own);
      if (order.action === 'auto_set') void find(own);
      if (order.action === 'confirm') void confirm(own);
      if (order.action === 'manual_set') {
        ({ distance } = order);
        void step(own, 'SETTING_DONE');
      }
      return {};
    },
  };
}
