import { hasPassed } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';

/** A machine that is idle as it is found may only rest between two steps of a job of which this app knows nothing. */
export class FoundRest {
  private foundAt?: number;
  /** The user has cancelled, and has ordered nothing since. */
  private isMeant?: () => boolean;
  /** The machine has been given a job since, or takes up an old one. */
  private hasWaited = false;

  /** The next step of a cancelled job may follow. */
  get isCancelled(): boolean {
    return this.isOpen && this.isMeant?.() === true;
  }

  /** By the clock: behind a sleep of the phone the machine may be at somebody else's by now. */
  private get isOpen(): boolean {
    return this.foundAt !== undefined && !hasPassed(LONGEST_REST_MS, this.foundAt);
  }

  /** The machine is connected. */
  begin(): void {
    // A short loss of the link takes no cancel back.
    if (this.isCancelled) return;
    this.end();
    this.foundAt = Date.now();
  }

  /** Answers whether the cancel may have met a rest. */
  cancel(isMeant: () => boolean): boolean {
    if (this.isOpen) this.isMeant = isMeant;
    return this.isCancelled;
  }

  /**
   * Answers whether the machine goes on with what was cancelled: with a new job it waits before it begins, and only an old one
   * is paused ahead of that.
   */
  follow(state: string): boolean {
    if (['', 'IDLE', 'DISCONNECT'].includes(state)) return false;
    if (state === 'BEFORE_START' && this.isCancelled) {
      this.hasWaited = true;
      return false;
    }
    const isOld = state === 'PAUSE_PROCESS' || (state === 'START_PROCESS' && !this.hasWaited);
    const goesOn = isOld && this.isCancelled;
    this.end();
    return goesOn;
  }

  end(): void {
    this.foundAt = undefined;
    this.isMeant = undefined;
    this.hasWaited = false;
  }
}
