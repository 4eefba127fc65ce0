import { hasPassed } from '@/common/timing';
import { LONGEST_REST_MS, measuringStages } from '../../contract/job-stages';
import type { Work } from './job-requests';

/** A machine that is idle as it is found may only rest between two steps of a job of which this app knows nothing. */
export class FoundRest {
  private foundAt?: number;
  /** The user has cancelled, and has ordered nothing since. */
  private isMeant = false;
  /** What he has ordered behind his cancel, until the machine has answered that. */
  private ordered?: Work;
  /** The machine has been given a job since, or takes up an old one. */
  private hasWaited = false;

  /** The next step of a cancelled job may follow. */
  get isCancelled(): boolean {
    return this.isOpen && this.isMeant;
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
  cancel(): boolean {
    this.isMeant ||= this.isOpen;
    return this.isCancelled;
  }

  noteOrder(order: Work): void {
    if (this.isMeant || this.ordered) this.ordered = order;
    this.isMeant = false;
  }

  settleOrder(order: Work, isRefused: boolean): void {
    if (this.ordered !== order) return;
    this.ordered = undefined;
    this.isMeant ||= isRefused;
  }

  /**
   * Answers whether the machine goes on with what was cancelled: with a new job it waits before it begins, and only an old one
   * is paused ahead of that.
   */
  follow(state: string): boolean {
    // It may warm up first, for longer than it rests.
    if (state === 'HEAT_STARTED' && this.isCancelled) this.foundAt = Date.now();
    if (['', 'IDLE', 'DISCONNECT', 'HEAT_STARTED', 'HEAT_STOPED', ...measuringStages].includes(state))
      return false;
    if (state === 'BEFORE_START' && this.isCancelled) {
      this.hasWaited = true;
      return false;
    }
    const isOld = state === 'PAUSE_PROCESS' || (state === 'START_PROCESS' && !this.hasWaited);
    // That may be what was ordered since.
    if (isOld && this.isOpen && this.ordered) return false;
    const goesOn = isOld && this.isCancelled;
    this.end();
    return goesOn;
  }

  end(): void {
    this.foundAt = undefined;
    this.isMeant = false;
    this.ordered = undefined;
    this.hasWaited = false;
  }
}
