import { sleep } from '@/common/timing';
import type {
  VacuumCalibrationMode,
  VacuumCalibrationRequest,
  VacuumCalibrationStep,
} from '@/exts/EW550/calibration';
import type { Ew550Status } from '@/exts/EW550/work-status';
import { MachineRefusal } from '../request';

const STEP_MS = 400;
const FOUND_MM = 4.2;

interface CalibrationOptions {
  switches: { distanceNotFound: boolean };
  state(): Ew550Status['workStatus'];
  /** Ends what the press is doing, possibly later than it confirms that. */
  leaveOff(end: () => void): void;
  tell(step: VacuumCalibrationStep): void;
  setTesting(isTesting: boolean): void;
}

/** How a simulated press finds the distance of its vacuum former. */
export function createCalibration({ switches, state, leaveOff, tell, setTesting }: CalibrationOptions) {
  let run = 0;
  let mode: VacuumCalibrationMode = 'auto';
  let distance = 0;
  let last: VacuumCalibrationStep['state'] | undefined;

  /** Reports the next step after a while. Answers false if another order has replaced this one meanwhile. */
  async function step(own: number, next: VacuumCalibrationStep['state'], error = false): Promise<boolean> {
    await sleep(STEP_MS);
    if (own !== run) return false;
    last = next;
    tell({ state: next, distance, error, mode });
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
      const isTesting = state() === 'P_TESTING';
      if (order.action === 'start') {
        if (state() !== 'P_IDLE' && !(isTesting && last === 'SETTING_DONE'))
          throw new MachineRefusal(503, 'device is busy');
        ({ mode } = order);
      }
      const own = ++run;
      last = undefined;
      // Each order makes the press move, whatever came before.
      if (order.action !== 'cancel') setTesting(true);
      else if (isTesting) leaveOff(() => own === run && setTesting(false));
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
