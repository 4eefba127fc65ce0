import { shallowRef } from 'vue';
import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { jobStages } from '../../contract/job-stages';
import { StepRest } from '../../core/runs/step-rest';
import type { JobRequests } from './job-requests';

/** Whether the machine may go on with something. It rests while it is idle, and has not reported how its work has ended. */
type Stage = 'none' | 'atWork' | 'resting';

/** For an idle or disconnected machine. A disconnected one may still work, and be found at rest later. */
function behind(stage: Stage, state: string): Stage {
  if (stage === 'none') return stage;
  return state === 'IDLE' ? 'resting' : 'atWork';
}

/** Tells whether a machine that is idle may only rest between two steps of a job or frame. */
export class JobRest {
  private work: Stage = 'none';
  /** The same for a job that has begun: another order during its rest may spoil the next step. */
  private readonly job = shallowRef<Stage>('none');
  private readonly rest = new StepRest();
  /** Counts from the last report of work on the job, so that a lost link is a part of the rest. */
  private readonly jobRest = new StepRest();
  private watch?: SleepWatch;

  constructor(private readonly requests: Pick<JobRequests, 'isResting'>) {}

  get isBehindWork(): boolean {
    return this.work === 'resting';
  }

  /** Observable. */
  get isBehindJob(): boolean {
    return this.job.value === 'resting';
  }

  /** The next step may still follow. Some models know that for longer. */
  get isBetweenSteps(): boolean {
    return this.isBehindWork || this.requests.isResting?.() === true;
  }

  /**
   * Follows the state that the machine reports. `onEnd` is called when a rest has lasted too long for another step; in each
   * rest the first one counts.
   */
  follow(state: string, isFraming: boolean, onEnd: () => void): void {
    const isStill = state === 'IDLE' || state === 'DISCONNECT';
    const isAtWork = isFraming || jobStages.includes(state);
    this.work = isStill ? behind(this.work, state) : isAtWork ? 'atWork' : 'none';
    this.watch?.check();
    if (isStill) {
      this.job.value = behind(this.job.value, state);
      this.jobRest.begin(() => this.leaveJob());
    } else this.leaveJob();
    if (state === 'IDLE')
      this.rest.begin(() => {
        this.work = 'none';
        onEnd();
      });
    else this.rest.end();
  }

  /** The machine has reported that it works on a job. */
  noteJob(): void {
    this.job.value = 'atWork';
    // If the machine is idle after a sleep of the phone, or a longer gap, it has usually ended its job.
    this.watch ??= watchForSleep(() => this.leaveJob());
  }

  leaveJob(): void {
    this.job.value = 'none';
    this.jobRest.end();
    this.watch?.end();
    this.watch = undefined;
  }
}
