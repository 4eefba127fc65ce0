import { endStages, unpausedStages, workingStages } from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import { isRefusal, mayBeRefusal, UnansweredError } from '../../core/errors/order-failures';
import {
  currentProcessingState,
  isFramingState,
  isProcessingState,
  warmsWithoutJob,
} from '../../core/job/processing-state';
import { tellUntilAnswered } from '../../core/runs/tell-until-answered';
import { isToldAtRest } from './ask-state';
import type { Order, Work } from './job-requests';
import { MachinePauses } from './machine-pauses';
import type { OpenOrder } from './open-order';

/** The stop of one tap, and what the machine did when it was sent. */
interface RunningStop {
  readonly kind: OrderKind;
  readonly taskId: string;
  readonly newest?: Order;
  /** The stop is for work that was withdrawn before: the user may have ordered something else since. */
  readonly isForFormer: boolean;
  /** Set if the machine rested between two steps: the step that would follow. */
  readonly nextStep?: Work;
  /** The machine has refused the stop while it rested, and may go on with this. */
  missed?: Work;
}

/** Stops the machine, again and again where one stop is not enough. */
export abstract class MachineStops extends MachinePauses {
  /** What the present stop is to end: a cancel may have joined the stop of a frame. */
  protected readonly stopping = new Set<OrderKind>();

  protected async stopRunning(kind: OrderKind, withdrawn: readonly OpenOrder[]): Promise<void> {
    const { newest, tasks } = this;
    const taskId = this.requests.taskAtWork();
    // Also true for another phone's frame: a job that follows it is not the same work under a new task.
    const isKnown = taskId !== '' || tasks.frames.isAtWork || isFramingState(this.ext);
    const nextStep = tasks.isBetweenSteps ? this.nextStepOf(kind, taskId) : undefined;
    const hasBegun = unpausedStages.includes(tasks.lastState) && !warmsWithoutJob(this.ext);
    const isForJob = kind === 'job' && !tasks.frames.isAtWork;
    const { begins } = tasks;
    const stop: RunningStop = { kind, taskId, newest, isForFormer: tasks.isEnding, nextStep };
    const isWanted = () => this.isStopping && !this.isStopConfirmed;
    try {
      await this.untilAnswered('stop', () => tellUntilAnswered(() => this.tellToStop(stop), isWanted));
      await this.makeSureOfStop(kind, isKnown ? taskId : undefined);
      // A frame has ended if the machine is idle after the stop. For a job the machine reports how it has ended: if it is
      // only idle, it may have rested all the time. Somebody may have pressed its button just before the stop.
      const wasAtJob = isForJob && (hasBegun || tasks.begins !== begins);
      const untold = nextStep ?? (wasAtJob ? this.nextStepOf(kind, taskId) : undefined);
      const missed = stop.missed ?? (tasks.isBetweenSteps ? untold : undefined);
      if (missed && (await this.worksAgain(missed)))
        await this.makeSureOfStop(this.stopping.has('job') ? 'job' : kind, missed.taskId);
      this.stops++;
      if (newest?.kind === 'frame') tasks.frames.noteStop();
    } catch (error) {
      // Another stop may have been confirmed since, and what the machine does now is wanted.
      if (!isRefusal(error) && !this.isStopConfirmed) {
        this.keepStop(taskId, withdrawn);
        if (nextStep) tasks.haltWhenSeen(nextStep, 'atWork');
      }
      this.failHalt(error);
    }
    if (tasks.unwanted.isAwaiting) throw new UnansweredError('an order before it');
  }

  private tellToStop(stop: RunningStop): Promise<void> {
    const { lastState } = this.tasks;
    return this.ask('stop', stop.kind).catch((error) => this.settleFailedStop(stop, error, lastState));
  }

  /** A machine that has nothing to stop refuses a stop. It may have begun since, or only rest. */
  private async settleFailedStop(stop: RunningStop, error: unknown, stateBefore: string): Promise<void> {
    const { ext, tasks } = this;
    const { kind, taskId } = stop;
    if (!mayBeRefusal(error)) throw error;
    // There may be nothing to stop yet. A late refusal says nothing about orders that were sent since.
    if (stop.newest === this.newest) this.haltUnseen(kind, stop.isForFormer);
    if ((await isToldAtRest(ext, this.requests.askState)) || tasks.isBetweenSteps) {
      this.isStopConfirmed = true;
      const isNamed = kind === 'job' && taskId !== '';
      const mayGoOn = tasks.isBetweenSteps || (isNamed && currentProcessingState(ext) === 'IDLE');
      if (mayGoOn) stop.missed = this.nextStepOf(kind, taskId);
      return;
    }
    // The machine may have begun, or gone on, only after it had refused the stop.
    const wasAtRest = endStages.includes(stateBefore);
    const isMeant = wasAtRest ? this.isMeantByNow(stop) : await this.isStillAtIt(stop, stateBefore);
    if (isMeant) return this.ask('stop', kind);
    // A machine that homes for its job may refuse every stop, and would begin all the same.
    if (this.isStillWaiting(stop)) tasks.haltWhenSeen({ kind, taskId }, 'atWork');
    throw error;
  }

  private isStillWaiting({ kind, newest, taskId, isForFormer }: RunningStop): boolean {
    const isSame = taskId !== '' && this.requests.taskAtWork() === taskId && newest === this.newest;
    return kind === 'job' && isSame && !isForFormer && this.tasks.lastState === 'BEFORE_START';
  }

  /** Whether the stop is also meant for what the machine does now. */
  private isMeantByNow({ kind, newest, nextStep }: RunningStop): boolean {
    const { tasks } = this;
    const isNextStep = nextStep !== undefined && (kind === 'job' || tasks.isFraming);
    return newest === this.newest && (isNextStep || (!this.isJobWanted && tasks.isOwn));
  }

  /** Whether the machine still works on the same job. It may have gone on after a rest that was too short to be noticed. */
  private async isStillAtIt({ kind, newest, taskId }: RunningStop, stateBefore: string): Promise<boolean> {
    const { requests, tasks } = this;
    if (kind !== 'job' || !taskId) return false;
    const isAtIt = () => workingStages.includes(tasks.lastState) && requests.taskAtWork() === taskId;
    // What was reported before the stop may be over by now.
    const hasBegun = !workingStages.includes(stateBefore) && isAtIt();
    if (!hasBegun && !(await tasks.hearState())) return false;
    return isAtIt() && newest === this.newest;
  }

  /** What would follow if the machine rests. A cancel also ends frames. At rest the machine may name no task. */
  protected nextStepOf(kind: OrderKind, taskId = this.requests.taskAtWork()): Work {
    const { frames, jobs } = this.tasks;
    return { kind: frames.isBetweenRounds ? 'frame' : kind, taskId: taskId || jobs.lastTask };
  }

  /**
   * Whether the machine was only between two steps. If it doesn't go on now, it is stopped as soon as its next step is
   * noticed.
   */
  private async worksAgain(work: Work): Promise<boolean> {
    const { ext, requests, tasks } = this;
    // A cancel may have joined the stop of a frame.
    if (work.kind === 'frame' && this.stopping.has('job')) tasks.haltNextStep({ ...work, kind: 'job' });
    await this.haltNextStep(work);
    // If the next step has begun meanwhile, its stop may be lost with the link.
    if (!ext.connected) throw new Error('the link is lost');
    if (work.kind === 'frame' && tasks.isFraming) return true;
    const isForJob = work.kind === 'job' || this.stopping.has('job');
    return isForJob && isProcessingState(ext) && ['', work.taskId].includes(requests.taskAtWork());
  }

  private async makeSureOfStop(kind: OrderKind, taskBefore?: string): Promise<void> {
    const { requests, tasks } = this;
    if (!requests.isStopped) return this.noteStop();
    const hasStopped = async () => {
      if (await requests.isStopped!()) return true;
      // Another phone may already have begun the next job, unless this is only a new name of the same one.
      const taskId = requests.taskAtWork();
      return taskBefore !== undefined && taskId !== taskBefore && tasks.isOthers(taskId);
    };
    this.isStopConfirmed = false;
    // What the machine has not begun yet may begin before the stop is confirmed.
    this.haltUnseen(kind);
    try {
      if (!(await hasStopped())) {
        // A machine that is about to end may refuse the stop.
        await this.ask('stop', kind).catch((error) => {
          if (!isRefusal(error)) throw error;
        });
        if (!(await hasStopped())) throw new Error('the machine keeps its job');
      }
    } catch (error) {
      // The stop of another tap may have been confirmed meanwhile, but that is no more certain.
      this.isStopConfirmed = false;
      throw error;
    }
    this.isStopConfirmed = true;
    // The answer to the stop was not enough: the machine may still go on, or the cloud has answered in its place.
    this.noteStop();
  }

  /** A machine that only rests may still go on with what was cancelled before. */
  private noteStop(): void {
    const { tasks } = this;
    tasks.noteStop(tasks.isBetweenSteps ? [] : undefined);
    if (this.stopping.has('job')) tasks.leaveJob();
  }

  /**
   * Ends work that was sent but not reported yet, as the machine may still take it up. A job on its way stays when the user
   * only ends his frame. And his next frame or job stays when the stop is for an old job that the machine has begun late.
   */
  private haltUnseen(kind: OrderKind, isForFormer = false): void {
    const { tasks, newest } = this;
    const isForOld = isForFormer || tasks.isEnding;
    const isForJob = kind === 'job' && !isForOld;
    if (isForJob || !this.isJobWanted) tasks.haltUnseen('job');
    const isFrameWanted = newest?.kind === 'frame' && !newest.signal.aborted;
    if (!isForOld || !isFrameWanted) tasks.haltUnseen('frame');
  }

  /** The stop got no answer. It is repeated as soon as the machine reports any of the work that it was for. */
  protected keepStop(taskId: string, withdrawn: readonly OpenOrder[] = []): void {
    const { stopping, tasks } = this;
    if (stopping.size === 0) return;
    const work: Work[] = tasks.mayBeAtWork ? [...stopping].map((kind) => ({ kind, taskId })) : [];
    if (tasks.frames.mayRun) work.push({ kind: 'frame' });
    // The machine may not have named the job yet.
    if (stopping.has('job') && tasks.jobs.mayBeThere) work.push({ kind: 'job', taskId: tasks.jobs.taskId });
    // The machine may have got more of these orders than the phone knows.
    work.push(...withdrawn.map(({ work }) => work));
    if (stopping.has('job')) tasks.haltReplaced();
    for (const each of work) tasks.haltWhenSeen(each, 'atWork');
  }
}
