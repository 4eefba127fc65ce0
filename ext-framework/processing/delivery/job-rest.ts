import { shallowRef } from 'vue';
import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import { jobStages } from '../../contract/job-stages';
import { StepRest } from '../../core/runs/step-rest';
import type { JobRequests } from './job-requests';

/** With what a machine may go on. It rests while it tells to be idle, and has not told how its work has ended. */
type Stage = 'none' | 'atWork' | 'resting';

/** A lost machine may rest as it is found again. */
function behind(stage: Stage, state: string): Stage {
  if (stage === 'none') return stage;
  return state === 'IDLE' ? 'resting' : 'atWork';
}

/** Whether a machine that tells to be idle may only rest between two steps of a job or frame. */
export class JobRest {
  private work: Stage = 'none';
  /** The same for a job that has begun: whatever the machine is told to do as that rests may spoil the next step. */
  private readonly jobStage = shallowRef<Stage>('none');
  private readonly rest = new StepRest();
  /** Since the machine was last heard at its job: a lost link counts as a part of the rest. */
  private readonly jobRest = new StepRest();
  private watch?: SleepWatch;

  constructor(private readonly requests: Pick<JobRequests, 'isResting'>) {}

  get isBehindWork(): boolean {
    return this.work === 'resting';
  }

  private get job(): Stage {
    return this.jobStage.value;
  }
  private set job(stage: Stage) {
    this.jobStage.value = stage;
  }

  /** Observable. */
  get isBehindJob(): boolean {
    return this.job === 'resting';
  }

  /** The next step may follow. Some models know it for longer. */
  get isBetweenSteps(): boolean {
    return this.isBehindWork || this.requests.isResting?.() === true;
  }

  /** The machine has told its state. Of one rest the first `onEnd` counts: it has lasted too long for a next step. */
  follow(state: string, isFraming: boolean, onEnd: () => void): void {
    const isStill = state === 'IDLE' || state === 'DISCONNECT';
    const isAtWork = isFraming || jobStages.includes(state);
    this.work = isStill ? behind(this.work, state) : isAtWork ? 'atWork' : 'none';
    this.watch?.check();
    if (isStill && this.job !== 'none') {
      this.job = behind(this.job, state);
      this.jobRest.begin(() => this.leaveJob());
    } else this.leaveJob();
    if (state === 'IDLE')
      this.rest.begin(() => {
        this.work = 'none';
        onEnd();
      });
    else this.rest.end();
  }

  /** The machine has told to be at a job. */
  noteJob(): void {
    this.job = 'atWork';
    // One that is found idle behind a sleep of the phone, or a longer gap, has mostly ended its job.
    this.watch ??= watchForSleep(() => this.leaveJob());
  }

  leaveJob(): void {
    this.job = 'none';
    this.jobRest.end();
    this.watch?.end();
    this.watch = undefined;
  }
}
