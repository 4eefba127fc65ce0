import { startLimit } from '@/common/timing';
import { UvDeviceState } from '../model/device-states';

/** The printer passes through some modes on its way to others. Such a mode counts only after it has lasted this long. */
const CONFIRM_MS = 1500;

type Confirmation = 'pause' | 'idle' | 'look';

/** Changes of the printer's mode that still have to be confirmed. */
export class ModeWatch {
  /** How often the printer has reported its mode. */
  reports = 0;
  /** When the mode was last seen to change. */
  changedAt = 0;
  /**
   * When the last order of this app should be over. What the printer does in its mode after that may be for another phone.
   */
  ownUntil = Number.POSITIVE_INFINITY;
  /** How often the head has begun to move since the last order of this app was over. */
  strayMoves = 0;
  /** A height is being measured. The head stands still in between, which doesn't count as idle. */
  isRanging = false;
  /** Idle reports were ignored during a measurement, so the printer has to report its mode once more. */
  hasRanged = false;
  /** Takes in the last idle report that was ignored, unless something else has been reported since. */
  takeRest?: () => void;
  /** The stage that is shown until it is certain that the printer rests. */
  stageBeforeRest = '';
  /** For each kind of wait, the function that ends it. */
  private readonly stops = new Map<Confirmation, () => void>();

  isPending(name: Confirmation): boolean {
    return this.stops.has(name);
  }

  confirm(name: Confirmation, onConfirmed: () => void, ms = CONFIRM_MS): void {
    this.cancel(name);
    const stop = startLimit(ms, () => {
      this.stops.delete(name);
      onConfirmed();
    });
    this.stops.set(name, stop);
  }

  cancel(name: Confirmation): void {
    this.stops.get(name)?.();
    this.stops.delete(name);
  }

  take(mode: string, isNews: boolean): void {
    this.reports++;
    if (isNews) this.changedAt = Date.now();
    if (isNews && (mode === UvDeviceState.MOTION || mode === UvDeviceState.SCAN)) this.strayMoves++;
    this.takeRest = undefined;
    if (mode !== UvDeviceState.WORK_PAUSE) this.cancel('pause');
    if (mode !== UvDeviceState.IDLE) this.cancel('idle');
  }

  /** This app has ordered something that takes at most this long. */
  beginOwn(ms: number): void {
    this.ownUntil = Date.now() + ms;
  }

  forgetStrayMoves(): void {
    this.strayMoves = 0;
  }

  /** Changes from before no longer have to be confirmed. */
  reset(): void {
    this.isRanging = false;
    this.takeRest = undefined;
    this.cancel('pause');
    this.cancel('idle');
    this.cancel('look');
  }
}
