import { hasPassed } from '@/common/timing';
import { LONGEST_REST_MS, measuringStages } from '../../contract/job-stages';
import type { Work } from './job-requests';

/**
 * For a machine that is idle when it is connected: it may only rest between two steps of a job of which this app knows
 * nothing.
 */
export class FoundRest {
  private foundAt?: number;
  /** The user has cancelled, and has ordered nothing since. */
  private isMeant = false;
  /** What the user has ordered after his cancel, until the machine has answered that. */
  private ordered?: Work;
  /** A job has waited for its button since the cancel: it may be a new one, so its start says nothing about the old job. */
  private hasWaited = false;

  /** The next step of the cancelled job may still follow. */
  get isCancelled(): boolean {
    return this.isOpen && this.isMeant;
  }

  /** By the clock, as after a sleep of the phone the machine may already work for somebody else. */
  private get isOpen(): boolean {
    return this.foundAt !== undefined && !hasPassed(LONGEST_REST_MS, this.foundAt);
  }

  /** The machine is connected. */
  begin(): void {
    // A short loss of the link doesn't revoke a cancel.
    if (this.isCancelled) return;
    this.end();
    this.foundAt = Date.now();
  }

  /** Answers whether the cancel may have come during a rest. */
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
   * Answers whether the machine goes on with the cancelled job. A new job waits before it begins, and only an old one is
   * paused before that.
   */
  follow(state: string): boolean {
    // The machine may heat up first, for longer than it rests.
    if (state === 'HEAT_STARTED' && this.isCancelled) this.foundAt = Date.now();
    if (['', 'IDLE', 'DISCONNECT', 'HEAT_STARTED', 'HEAT_STOPED', ...measuringStages].includes(state))
      return false;
    if (state === 'BEFORE_START' && this.isCancelled) {
      this.hasWaited = true;
      return false;
    }
    const isOld = state === 'PAUSE_PROCESS' || (state === 'START_PROCESS' && !this.hasWaited);
    // This may be the job that the user has ordered since.
    if (isOld && this.ordered) return false;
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
