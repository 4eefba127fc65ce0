import { startLimit } from '@/common/timing';
import { workingStages } from '../../contract/job-stages';
import { mayBeRefusal } from '../../core/errors/order-failures';
import { currentProcessingState } from '../../core/job/processing-state';
import { tellThroughChange, tellUntilAnswered } from '../../core/runs/tell-until-answered';
import { HaltRequests } from './halt-requests';

/** How long a machine that has confirmed a pause may work on until it gets another one. */
const AGAIN_MS = 3000;

/** Pauses the job that the machine works on. */
export abstract class MachinePauses extends HaltRequests {
  /** Counts the stops that have ended the machine's work. */
  protected stops = 0;

  /**
   * To be called before a pause that may be sent later. The result tells whether it is still wanted: the user may have
   * continued or cancelled the job since, or sent the next one.
   */
  protected watchPause(): () => boolean {
    const { newest, stops } = this;
    return () => newest === this.newest && (this.isJobWanted || stops === this.stops);
  }

  protected async pauseRunning(isRepeated = false): Promise<void> {
    const { tasks } = this;
    const isMeant = this.watchPause();
    const isWanted = () => this.halting.has('pause') && isMeant() && !this.isStopping;
    const mayGoOn = () => tasks.isBetweenSteps && isWanted();
    const worksOn = () => workingStages.includes(tasks.lastState) && !tasks.isBetweenSteps && isWanted();
    const ask = () => tellUntilAnswered(() => this.ask('pause', 'job'), isWanted);
    const pause = () => tellThroughChange(ask, isWanted);
    try {
      const hasReported = await this.untilAnswered('pause', pause);
      await this.makeSureOfPause(hasReported, worksOn);
      if (mayGoOn() && (await this.goesOn()) && isWanted()) return this.pauseRunning();
    } catch (error) {
      if (!mayBeRefusal(error)) this.failHalt(error);
      // The machine may only rest, and have nothing to pause yet. Not every machine reports that by itself.
      if (worksOn()) await tasks.hearState();
      if (mayGoOn()) await this.goesOn();
      // By now the next step is paused, or an open lid or the machine's button had paused the job already.
      if (await this.isSeenIn('PAUSE_PROCESS')) return;
      // Or the machine has begun only after it had refused the pause.
      if (!isRepeated && worksOn()) return this.pauseRunning(true);
      this.failHalt(error);
    }
  }

  /** A busy machine may confirm a pause and forget it, so it is told once more. */
  private async makeSureOfPause(hasReported: boolean, worksOn: () => boolean): Promise<void> {
    const endLimit = startLimit(AGAIN_MS, () => {
      if (worksOn()) this.ask('pause', 'job').catch(() => undefined);
    });
    try {
      if (!(await this.requests.isPaused(hasReported))) throw new Error('the machine works on');
    } finally {
      endLimit();
    }
  }

  /**
   * Between two steps the machine may confirm a pause without having anything to pause. A later step is paused when it is
   * noticed.
   */
  private async goesOn(): Promise<boolean> {
    const taskId = this.requests.taskAtWork() || this.tasks.jobs.lastTask;
    await this.haltNextStep({ kind: 'job', taskId, undo: 'pause' });
    return workingStages.includes(this.tasks.lastState);
  }

  /**
   * Whether the machine is in this stage, also by its own answer now. Then it has refused a pause because it doesn't work.
   */
  async isSeenIn(stage: 'BEFORE_START' | 'PAUSE_PROCESS'): Promise<boolean> {
    const isHeld = () => currentProcessingState(this.ext) === stage;
    return isHeld() && (await this.requests.isPaused(false).catch(() => false)) && isHeld();
  }

  /** A slow machine confirms the tap to start or continue at once, but may begin only after the pause that follows. */
  protected holdLateStart(): void {
    const { newest, tasks } = this;
    // An order without an answer has already been taken back.
    if (!newest?.undo || tasks.hasWorked || tasks.unwanted.isAwaiting) return;
    // The machine may have named the job only since the order.
    const taskId = newest.taskId || this.requests.taskAtWork();
    tasks.haltWhenSeen({ ...newest, taskId, undo: 'pause' });
  }
}
