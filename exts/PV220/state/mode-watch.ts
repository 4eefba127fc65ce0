import { startLimit } from '@/common/timing';
import { UvDeviceState } from '../model/device-states';

/** The printer passes through some states on its way to others: these count only when they last. */
const CONFIRM_MS = 1500;

type Confirmation = 'pause' | 'idle' | 'look';

/** What is not settled yet about a printer's state. */
export class ModeWatch {
  /** How often the printer has told what it is at. */
  reports = 0;
  /** When it was last found at something else than before. */
  changedAt = 0;
  /** When the last order of this app should be over: what the printer does in its mode behind that may be another phone's. */
  ownUntil = Number.POSITIVE_INFINITY;
  /** How often the head has begun to move since the last order of this app was over. */
  strayMoves = 0;
  /** While a height is measured, the head also stands still. */
  isRanging = false;
  /** Its rests didn't count meanwhile, so that it has to tell once more what it is at. */
  hasRanged = false;
  /** Takes in the last of those rests, unless something else has been reported since. */
  takeRest?: () => void;
  /** What is shown until it is sure that the printer rests. */
  stageBeforeRest = '';
  /** By what they wait for: each ends its wait. */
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

  /** This app has ordered something that takes so long at most. */
  beginOwn(ms: number): void {
    this.ownUntil = Date.now() + ms;
  }

  forgetStrayMoves(): void {
    this.strayMoves = 0;
  }

  /** Nothing that was underway is settled any more. */
  reset(): void {
    this.isRanging = false;
    this.takeRest = undefined;
    this.cancel('pause');
    this.cancel('idle');
    this.cancel('look');
  }
}
