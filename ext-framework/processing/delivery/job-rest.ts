import { jobStages } from '../../contract/job-stages';
import { StepRest } from '../../core/runs/step-rest';
import type { JobRequests } from './job-requests';

/** Whether a machine that tells to be idle may only rest between two steps of a job or frame. */
export class JobRest {
  private wasAtWork = false;
  /** The machine has told to be idle right behind its work, and not how that has ended. */
  isBehindWork = false;
  private readonly rest = new StepRest();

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
    if (isIdle)
      this.rest.begin(() => {
        this.isBehindWork = false;
        onEnd();
      });
    else this.rest.end();
  }
}
