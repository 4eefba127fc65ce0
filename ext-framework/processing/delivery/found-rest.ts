import { hasPassed } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';
import { StepRest } from '../../core/runs/step-rest';

/** A machine that is idle as it is found may only rest between two steps of a job of which this app knows nothing. */
export class FoundRest {
  private readonly rest = new StepRest();
  private since = 0;
  /** The user has cancelled, and has ordered nothing since. */
  private isMeant?: () => boolean;
  /** The machine has been given a job since, or takes up an old one. */
  private hasWaited = false;

  /** The next step of a cancelled job may follow. */
  get isCancelled(): boolean {
    // Behind a sleep of the phone the machine may be at somebody else's by now.
    return this.rest.isOpen && !hasPassed(LONGEST_REST_MS, this.since) && this.isMeant?.() === true;
  }

  /** The machine is connected. */
  begin(): void {
    // A short loss of the link takes no cancel back.
    if (this.isCancelled) return;
    this.end();
    this.since = Date.now();
    this.rest.begin(() => {});
  }

  /** Answers whether the cancel may have met a rest. */
  cancel(isMeant: () => boolean): boolean {
    if (this.rest.isOpen) this.isMeant = isMeant;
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
    this.rest.end();
    this.isMeant = undefined;
    this.hasWaited = false;
  }
}
