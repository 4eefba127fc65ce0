import { CommonError } from '@/ext-framework/core/checks/common-error';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { LaserOffsets } from './calibration-record';
import { whenOpenedOrLost } from './lid-and-link';

/** A move of the head takes no longer, in ms. */
const MOVE_MS = 40_000;
/** Above the bed, in mm: the sheet of paper on which the lights mark. */
export const PAPER = 0.3;

/**
 * What a calibration has the machine do, step by step, for its pages and for the native screens. A cancel, an opened
 * lid or a lost link ends the step at once and leaves the head standing and both pointers off.
 */
export class CalibrationSteps {
  private readonly running = new Set<AbortController>();

  constructor(private readonly ext: SabloMaxDevice) {}

  /** `undo` takes back what an interrupted step has left in the machine. */
  async run<T>(work: (signal: AbortSignal) => Promise<T>, undo?: () => Promise<unknown>): Promise<T> {
    const step = new AbortController();
    const { signal } = step;
    const stopWatching = whenOpenedOrLost(this.ext, ({ code, msg }) => step.abort({ code, message: msg }));
    this.running.add(step);
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    });
    const working = work(signal);
    try {
      return await Promise.race([working, aborted]);
    } catch (error) {
      if (signal.aborted) await this.clearUp(working, undo);
      throw error;
    } finally {
      stopWatching();
      this.running.delete(step);
    }
  }

  /** Ends the steps that run. */
  cancel(): void {
    const { code, msg } = CommonError.OPERATION_FAIL;
    for (const step of this.running) step.abort({ code, message: `${msg}: cancelled` });
  }

  private async clearUp(working: Promise<unknown>, undo?: () => Promise<unknown>): Promise<void> {
    // A request on its way may still switch a pointer on.
    working.then(
      () => this.darken(),
      () => this.darken(),
    );
    await this.darken();
    if (undo && this.ext.connected) await this.tryTo(undo);
  }

  async darken(): Promise<void> {
    const { connected, control } = this.ext;
    if (!connected) return;
    await Promise.all([this.tryTo(() => control.stopZ()), this.tryTo(() => control.switchLaser(false))]);
  }

  private async tryTo(act: () => Promise<unknown>): Promise<void> {
    try {
      await act();
    } catch (error) {
      this.ext.logError('calibration: the end of a step', error);
    }
  }

  /**
   * The machine gets both offsets at once, or forgets them, and then shows where its blue light is. When it is
   * interrupted, none of them stays.
   */
  storeOffsetsAndPark(offsets: LaserOffsets | undefined, height: number): Promise<void> {
    const { control } = this.ext;
    let storing: Promise<unknown> | undefined;
    const work = async (signal: AbortSignal) => {
      storing = control.setLaserOffset(offsets && rounded(offsets));
      await storing;
      signal.throwIfAborted();
      await control.resetZ(height, MOVE_MS);
      signal.throwIfAborted();
      await this.showBlueLight();
    };
    const forget = async () => {
      await storing?.catch(() => undefined);
      await control.setLaserOffset();
    };
    return this.run(work, offsets && forget);
  }

  moveZ(height: number): Promise<unknown> {
    return this.run(() => this.ext.control.resetZ(height, MOVE_MS));
  }

  /** Answers whether the head has found its zero; the user has been told. */
  async home(): Promise<boolean> {
    const { ext } = this;
    await this.run(() => ext.control.startReset(true));
    return !ext.deviceInfo.zResetFail;
  }

  showBlueLight(): Promise<unknown> {
    const { width, height } = this.ext.config.processingArea.base;
    return this.ext.control.setBlueLightPosition({ x: width / 2, y: height / 2 });
  }
}

/** To hundredths of a millimetre, and never "-0". */
const toHundredths = (value: number) => Number(value.toFixed(2)) + 0;

const rounded = ({ redX, redY, blueX, blueY }: LaserOffsets): LaserOffsets => ({
  redX: toHundredths(redX),
  redY: toHundredths(redY),
  blueX: toHundredths(blueX),
  blueY: toHundredths(blueY),
});
