import { workingStages } from '../../contract/job-stages';
import { mayBeRefusal } from '../../core/errors/order-failures';
import { currentProcessingState } from '../../core/job/processing-state';
import { tellUntilAnswered } from '../../core/runs/tell-until-answered';
import { HaltRequests } from './halt-requests';

/** Holds the job that the machine is at. */
export abstract class MachinePauses extends HaltRequests {
  /** So often whatever the machine was at has ended by one. */
  protected stops = 0;

  /** Belongs ahead of a pause that may be sent later: he may have gone on since, cancelled, or sent the next job. */
  protected watchPause(): () => boolean {
    const { newest, stops } = this;
    return () => newest === this.newest && (this.isJobWanted || stops === this.stops);
  }

  protected async pauseRunning(isRepeated = false): Promise<void> {
    const { tasks } = this;
    const isAtWork = () => workingStages.includes(tasks.lastState) && !tasks.isBetweenSteps;
    const isMeant = this.watchPause();
    const isWanted = () => this.halting.has('pause') && isMeant() && !this.isStopping;
    const pause = () => tellUntilAnswered(() => this.ask('pause', 'job'), isWanted);
    try {
      const hasReported = await this.untilAnswered('pause', pause);
      const isPaused = await this.requests.isPaused?.(hasReported);
      if (isPaused === false) throw new Error('the machine works on');
      const mayGoOn = tasks.isBetweenSteps && isWanted();
      if (mayGoOn && (await this.goesOn()) && isWanted()) return this.pauseRunning();
    } catch (error) {
      if (!mayBeRefusal(error)) this.failHalt(error);
      // It may only rest, and have nothing to hold yet. Not every machine tells that by itself.
      if (isAtWork() && isWanted()) await this.look();
      if (tasks.isBetweenSteps && isWanted()) await this.goesOn();
      // By now its next step is held, or its lid or button had held the job already.
      if (await this.isSeenIn('PAUSE_PROCESS')) return;
      // Or that has begun only behind the pause that it has refused.
      if (!isRepeated && isAtWork() && isWanted()) return this.pauseRunning(true);
      this.failHalt(error);
    }
  }

  /** Between two steps the machine may answer a pause and have nothing to hold. A later step is held once it is heard of. */
  private async goesOn(): Promise<boolean> {
    const taskId = this.requests.taskAtWork() || this.tasks.jobs.lastTask;
    await this.haltNextStep({ kind: 'job', taskId, undo: 'pause' });
    return workingStages.includes(this.tasks.lastState);
  }

  /** Whether the machine has refused a pause because it doesn't work, also by what it tells now. */
  async isSeenIn(stage: 'BEFORE_START' | 'PAUSE_PROCESS'): Promise<boolean> {
    const isHeld = () => currentProcessingState(this.ext) === stage;
    const isTold = isHeld() && (await this.requests.isPaused?.(false).catch(() => false));
    return isTold === true && isHeld();
  }

  /** A slow machine answers the tap to start or to go on at once, and may do so only behind the pause that follows. */
  protected holdLateStart(): void {
    const { newest, tasks } = this;
    // Without an answer it is taken back already.
    if (!newest?.undo || tasks.hasWorked || tasks.unwanted.isAwaiting) return;
    // It may have named the job only since.
    const taskId = newest.taskId || this.requests.taskAtWork();
    tasks.haltWhenSeen({ ...newest, taskId, undo: 'pause' });
  }
}
