import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { jobStages } from '../../contract/job-stages';
import { StepRest } from '../../core/runs/step-rest';
import type { JobRequests } from './job-requests';

/** Whether a machine that tells to be idle may only rest between two steps of a job or frame. */
export class JobRest {
  private wasAtWork = false;
  /** The machine has told to be idle right behind its work, and not how that has ended. */
  isBehindWork = false;
  /** The same of a job that had begun: whatever the machine is told to do now may spoil the next step. */
  isBehindJob = false;
  private wasAtJob = false;
  private readonly rest = new StepRest();
  /** Since the machine was last heard at its job: a lost link counts as a part of the rest. */
  private readonly jobRest = new StepRest();
  private watch?: SleepWatch;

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
    this.followJob(state);
    if (isIdle)
      this.rest.begin(() => {
        this.isBehindWork = false;
        onEnd();
      });
    else this.rest.end();
  }

  private followJob(state: string): void {
    this.watch?.check();
    const mayGoOn = this.isBehindJob || this.wasAtJob;
    this.isBehindJob = state === 'IDLE' && mayGoOn;
    this.wasAtJob = state === 'DISCONNECT' && mayGoOn;
    if (this.isBehindJob || this.wasAtJob) this.jobRest.begin(() => this.leaveJob());
    else this.leaveJob();
  }

  /** The machine has told to be at a job. */
  noteJob(): void {
    this.wasAtJob = true;
    // One that is found idle behind a sleep of the phone, or a longer gap, has mostly ended its job.
    this.watch ??= watchForSleep(() => this.leaveJob());
  }

  leaveJob(): void {
    this.isBehindJob = false;
    this.wasAtJob = false;
    this.jobRest.end();
    this.watch?.end();
    this.watch = undefined;
  }
}
