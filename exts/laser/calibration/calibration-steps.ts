import { CommonError } from '@/ext-framework/core/checks/common-error';
import { isAtWork } from '@/ext-framework/core/job/processing-state';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** The longest time that a move of the head takes, in ms. */
const MOVE_MS = 40_000;
/** The thickness of the paper on which the lights mark, in mm. */
export const PAPER = 0.3;
/** The kind of run of a single step, which an opened lid ends, too. */
export const STEP = 'calibrationStep';

type StepsExt = Pick<SabloMaxDevice, 'config' | 'connected' | 'control' | 'deviceInfo' | 'logError' | 'runs'>;

/**
 * The steps of a calibration that need the machine, for its pages and for the native screens. A cancel, an opened lid or a
 * lost link ends a step at once: the head stops, and both pointers go off.
 */
export class CalibrationSteps {
  constructor(private readonly ext: StepsExt) {}

  async run<T>(work: (step: MachineRun) => Promise<T>): Promise<T> {
    const step = this.ext.runs.begin(STEP, { second: 'beside' });
    const { signal } = step;
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    });
    aborted.catch(() => undefined);
    const working = work(step);
    try {
      return await Promise.race([working, aborted]);
    } catch (error) {
      if (signal.aborted) await this.clearUp(working);
      throw error;
    } finally {
      await step.end().catch((error) => this.ext.logError('calibration: the end of a step', error));
    }
  }

  /** Ends the running steps. */
  cancel(): void {
    const { code, msg } = CommonError.OPERATION_FAIL;
    this.ext.runs.cancel({ code, message: `${msg}: cancelled` }, STEP);
  }

  /** To be called after a cancel, whose stop may have got lost. Fails while the head moves. */
  async halt(): Promise<void> {
    if (this.ext.control.isMoving) await this.darken();
  }

  private async clearUp(working: Promise<unknown>): Promise<void> {
    const { ext } = this;
    const switchOff = () => this.tryTo(async () => ext.connected && ext.control.switchLaser(false));
    // A request on its way may still switch a pointer on. Only the light goes off then, as the head may already make the
    // user's next move.
    working.then(switchOff, switchOff);
    await this.tryTo(() => this.darken());
  }

  /** Fails while the head moves or a pointer may still be on. Does nothing during a job, which would lose its light. */
  async darken(): Promise<void> {
    const { connected, control } = this.ext;
    if (!connected || isAtWork(this.ext)) return;
    const halt = () => control.stopZ().catch((error) => control.isMoving && Promise.reject(error));
    await Promise.all([halt(), control.switchLaser(false)]);
  }

  private async tryTo(act: () => Promise<unknown>): Promise<void> {
    try {
      await act();
    } catch (error) {
      this.ext.logError('calibration: the end of a step', error);
    }
  }

  /** Makes a change, and then shows where the blue light hits. */
  changeAndPark(change: (signal: AbortSignal) => Promise<unknown>, height: number): Promise<void> {
    const { control } = this.ext;
    return this.run(async ({ signal }) => {
      await change(signal);
      signal.throwIfAborted();
      await control.resetZ(height, MOVE_MS);
      signal.throwIfAborted();
      await this.showBlueLight(signal);
    });
  }

  moveZ(height: number): Promise<unknown> {
    return this.run(() => this.ext.control.resetZ(height, MOVE_MS));
  }

  /** Answers whether the head has found its zero. If not, the user was told. */
  async home(): Promise<boolean> {
    const { ext } = this;
    await this.run(() => ext.control.startReset(true));
    return !ext.deviceInfo.zResetFail;
  }

  private showBlueLight(signal: AbortSignal): Promise<unknown> {
    const { width, height } = this.ext.config.processingArea.base;
    return this.ext.control.setBlueLightPosition({ x: width / 2, y: height / 2 }, signal);
  }
}
