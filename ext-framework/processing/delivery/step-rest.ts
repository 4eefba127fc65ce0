import { startLimit } from '@/common/timing';
import { jobStages, LONGEST_REST_MS } from '../../contract/job-stages';
import type { JobRequests } from './job-requests';

/**
 * A machine may tell to be idle between two steps of its work as it does at its end: for a while nobody knows whether the
 * next one follows.
 */
export class StepRest {
  private wasAtWork = false;
  /** The machine has told to be idle right behind its work, and not how that has ended. */
  isBehindWork = false;
  private stopLimit?: () => void;

  constructor(private readonly requests: Pick<JobRequests, 'isResting'>) {}

  /** The next step may follow. Some models know it for longer. */
  get isBetweenSteps(): boolean {
    return this.isBehindWork || this.requests.isResting?.() === true;
  }

  /** The machine has told its state. Of one rest the first `onEnd` counts: it has lasted too long for a next step. */
  follow(state: string, isFraming: boolean, onEnd: () => void): void {
    const isIdle = state === 'IDLE';
    const wasAtWork = this.isBehindWork || this.wasAtWork;
    this.isBehindWork = isIdle && wasAtWork;
    // A lost machine may rest as it is found again.
    this.wasAtWork = state === 'DISCONNECT' ? wasAtWork : isFraming || jobStages.includes(state);
    if (!isIdle) {
      this.stopLimit?.();
      this.stopLimit = undefined;
      return;
    }
    this.stopLimit ??= startLimit(LONGEST_REST_MS, () => {
      this.stopLimit = undefined;
      this.isBehindWork = false;
      onEnd();
    });
  }
}
