import { HEARD_MS, hasPassed, pause, startLimit, succeeds } from '@/common/timing';
import {
  begunStages,
  dueStages,
  endStages,
  LONGEST_REST_MS,
  measuringStages,
  workingStages,
} from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState, isFramingState, warmsWithoutJob } from '../../core/job/processing-state';
import { isStateTold } from './ask-state';
import { FrameWatch } from './frame-watch';
import type { Halt, JobRequests, Work } from './job-requests';
import { JobRest } from './job-rest';
import { JobWatch } from './job-watch';
import { haltOf, isAtWork, isMeant, noteAnswer, type UnwantedWork, UnwantedWorks } from './unwanted-work';

/** Between two attempts to end unwanted work. */
const RETRY_MS = 3000;
/** So long after its state the task of a new job may be told. */
const NAME_MS = 1000;

/**
 * Compares what the machine reports to be at work with what this app has sent and taken back, and ends the latter when it
 * begins all the same.
 */
export class TaskWatch {
  /** Whether a cancelled job may go on is asked here. */
  readonly unwanted = new UnwantedWorks();
  /** The machine is being halted at what was taken back. */
  isEnding = false;
  /** What the machine has told last, also behind the loss of its link. */
  lastState = '';
  /** It has told to be at work since it was sent the last order. */
  hasWorked = false;
  /** The jobs of this app. */
  readonly jobs: JobWatch;
  /** The frames of this app. */
  readonly frames: FrameWatch;
  /** The user has gone. */
  private isForgotten = false;
  private readonly rest: JobRest;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly requests: Pick<JobRequests, 'askState' | 'taskAtWork' | 'isFraming' | 'isResting'>,
    private readonly end: (work: Work & { undo: Halt }) => Promise<unknown>,
  ) {
    this.jobs = new JobWatch(() => requests.taskAtWork());
    this.frames = new FrameWatch(() => this.isFraming);
    this.rest = new JobRest(requests);
    ext.on('UPDATE_DEVICE_INFO', this.follow, this);
    ext.on('connected', this.remember, this);
  }

  /** Nothing that was taken back is ended for the next user, whose machine it may not even be. */
  forget(): void {
    this.isForgotten = true;
    this.unwanted.forget();
    this.jobs.forget();
    this.frames.forget();
  }

  private remember(): void {
    this.isForgotten = false;
    this.unwanted.noteFound();
    // It may have ended while nobody was connected.
    this.frames.hold(false);
  }

  /** False when the machine was at rest as it was heard of last: what begins since is another's. */
  get mayBeAtWork(): boolean {
    return this.requests.taskAtWork() !== '' || this.jobs.mayBeThere || !endStages.includes(this.lastState);
  }

  /** Neither this app's last job nor one that it has taken back. */
  isOthers(taskId: string): boolean {
    return taskId !== '' && taskId !== this.jobs.taskId && !this.unwanted.hasJob(taskId);
  }

  /** The machine is at a frame or a named job of this app. */
  get isOwn(): boolean {
    const taskId = this.requests.taskAtWork();
    return this.frames.isAtWork || (taskId !== '' && !this.isOthers(taskId));
  }

  /** A job is on its way. The result is for its answer. */
  noteUpload(taskId: string): (isTaken?: boolean) => void {
    const noteSeen = this.jobs.note(taskId, this.unwanted.all);
    const noteReplaced = this.unwanted.noteJob(taskId);
    return (isTaken = true) => {
      noteSeen(isTaken);
      noteReplaced(isTaken);
      // It was refused for what the machine has told of meanwhile.
      if (!isTaken) this.follow();
    };
  }

  /** A frame is on its way. Where it is told as a job without a task, it would pass for one that was taken back. */
  noteFrame(): () => void {
    const takeBack = this.frames.note();
    const noteRefusal = this.requests.isFraming ? this.unwanted.noteNamelessFrame() : undefined;
    return () => {
      takeBack();
      noteRefusal?.();
    };
  }

  /** The machine still has a job that this app has sent before its new start. */
  takeUp(taskId: string): void {
    this.jobs.takeUp(taskId, this.unwanted.all);
  }

  /**
   * From now on the machine is halted as soon as it reports the work. Answers whether it is halted at once: its last report
   * may be too old for that.
   */
  haltWhenSeen(work: Work, { isAwaited = false, isAtWork = false, isStale = false } = {}): boolean {
    if (this.isForgotten) return false;
    this.unwanted.add(work, isAwaited ? 'unanswered' : isAtWork ? 'atWork' : 'late');
    if (!isStale) this.follow();
    return this.isEnding;
  }

  /** The same for work that may only rest between two steps. What begins later is another's. */
  haltNextStep(work: Work): void {
    this.haltWhenSeen(work, { isAtWork: true });
    const added = this.unwanted.get(work);
    const since = Date.now();
    startLimit(LONGEST_REST_MS, () => {
      // Another rest has a limit of its own.
      if (added && this.ext.connected && this.lastState === 'IDLE' && !this.rest.isBehindWork)
        void this.noteLongRest([added], since);
    });
  }

  /** The machine is told to begin. */
  noteOrder(order: Work): void {
    const { unwanted } = this;
    unwanted.noteOrder(order);
    // Idle it may be told to go on, as behind a loss of power: with which job shows only then.
    if (order.undo && this.lastState === 'IDLE') unwanted.noteFound();
  }

  /** The machine has refused that, or not. */
  settleOrder(order: Work, isRefused: boolean): void {
    this.unwanted.settleOrder(order, isRefused);
    // It may have gone on with the old one meanwhile.
    if (isRefused) this.follow();
  }

  /** The same for a job that was never seen at work. Answers whether there may be one. */
  haltFoundJob(): boolean {
    return ['', 'IDLE', ...measuringStages].includes(this.lastState) && this.unwanted.cancelFound();
  }

  /** What was sent last was stopped before the machine has told of it. */
  haltUnseen(...kinds: OrderKind[]): void {
    const { taskId, isUnseen } = this.jobs;
    if (kinds.includes('job')) this.haltReplaced();
    if (kinds.includes('job') && isUnseen) this.haltWhenSeen({ kind: 'job', taskId });
    if (kinds.includes('frame') && this.frames.isDue) this.haltWhenSeen({ kind: 'frame' });
  }

  /** The same for the job before it. */
  haltReplaced(): void {
    this.unwanted.addNamed(this.jobs.replaced);
  }

  /** What the machine has no name for is left alone. */
  haltNamed(taskId?: string): void {
    this.unwanted.addNamed(taskId);
    this.follow();
  }

  /** What is at work from now on was not meant by the stops before. */
  noteStop(works?: readonly UnwantedWork[]): void {
    this.frames.noteRest();
    this.unwanted.noteStop(works);
  }

  private follow(_info?: object, news?: { currentStatus?: string; taskId?: string }): void {
    const taskId = this.requests.taskAtWork();
    const state = currentProcessingState(this.ext) ?? '';
    if (state !== 'DISCONNECT') this.lastState = state;
    this.hasWorked ||= workingStages.includes(state);
    if (news?.currentStatus) this.followRest(state);
    // Its task may be told behind its state.
    const isNews = news?.currentStatus !== undefined || news?.taskId !== undefined;
    if (isNews && taskId !== '' && begunStages.includes(state)) this.rest.noteJob();
    this.jobs.follow(state, taskId);
    this.unwanted.follow(state, taskId);
    const isTakenBack = taskId !== '' && this.unwanted.hasJob(taskId);
    this.frames.follow(state, isTakenBack && dueStages.includes(state));
    // That one only waits may be told late, in the middle of a frame.
    if (taskId !== '' && begunStages.includes(state)) this.frames.noteJob();
    const work = this.isEnding ? undefined : this.findUnwanted(state, taskId);
    if (work) void this.endWork(work, this.haltOf(work, state)!);
  }

  /** A machine that has ended its work has nothing left of what a lost stop was for. */
  private followRest(state: string): void {
    // What a stop has missed since may have begun unheard.
    const { all } = this.unwanted;
    const since = Date.now();
    this.rest.follow(state, this.isFraming, () => void this.noteLongRest(all, since));
    if (state !== 'IDLE' && endStages.includes(state)) this.noteStop();
    if (state === 'PAUSE_PROCESS') this.unwanted.notePause();
  }

  /** What was cancelled has mostly ended untold. A phone that has slept meanwhile may only have missed the next step. */
  private async noteLongRest(works: readonly UnwantedWork[], since: number): Promise<void> {
    const hasSlept = hasPassed(LONGEST_REST_MS + HEARD_MS, since);
    const open = hasSlept ? works.filter(isAtWork) : [];
    this.noteStop(open.length > 0 ? [] : works);
    // What the machine has no name for may be somebody else's by now.
    for (const work of open) work.isReplaced = true;
    if (open.length > 0 && (await isStateTold(this.ext, this.requests.askState)) && this.lastState === 'IDLE')
      this.noteStop(open);
  }

  get isBetweenSteps(): boolean {
    return this.rest.isBetweenSteps;
  }

  /** The next step of a named job may follow, and nobody has cancelled that. */
  get isJobAtRest(): boolean {
    return this.rest.isBehindJob && !this.unwanted.isCancelled(this.jobs.lastTask);
  }

  /** He has, and may have the machine do something else at once. */
  leaveJob(): void {
    this.rest.leaveJob();
  }

  /** What was cancelled may follow as the next step, or is being ended. */
  get mayGoOn(): boolean {
    return this.isEnding || this.unwanted.mayFollow(this.isBetweenSteps);
  }

  get isFraming(): boolean {
    return this.requests.isFraming?.() ?? isFramingState(this.ext);
  }

  /** What it tells may be the new job, which is wanted. */
  private get unwantedBefore(): ReadonlySet<UnwantedWork> | undefined {
    const { taskId = '', unwantedBefore } = this.jobs;
    return this.unwanted.hasJob(taskId) ? undefined : unwantedBefore;
  }

  private haltOf(work: UnwantedWork, state: string): Halt | undefined {
    return haltOf(work, state, this.isFraming);
  }

  private findUnwanted(state: string, taskId: string): UnwantedWork | undefined {
    const { ext, unwanted, unwantedBefore } = this;
    // That is for the next job, which is still on its way.
    if (ext.orders.isOpen && warmsWithoutJob(ext)) return undefined;
    return unwanted.all.find((work) => {
      if (work.kind === 'job' && unwantedBefore?.has(work)) return false;
      return this.haltOf(work, state) && isMeant(work, taskId);
    });
  }

  private async endWork(work: UnwantedWork, undo: Halt): Promise<void> {
    this.isEnding = true;
    // Where a frame is told as a job without a task, the new job would pass for it.
    if (work.kind === 'frame' && this.requests.isFraming && this.unwantedBefore) {
      await pause(NAME_MS);
      // The machine may have taken the job meanwhile, which made room for it.
      if (!this.isFraming || !this.unwanted.get(work)) {
        this.isEnding = false;
        return this.follow();
      }
    }
    noteAnswer(work);
    const hasEnded = await succeeds(this.end({ ...work, undo }));
    // Behind a sleep the machine first tells what it is at by now.
    if (!hasEnded) await pause(RETRY_MS);
    this.isEnding = false;
    const latest = this.unwanted.get(work);
    const isCancelled = latest?.undo === 'stop';
    // Whoever has a paused job go on later wants that.
    const isPaused = !isCancelled && (hasEnded || this.lastState === 'PAUSE_PROCESS');
    const isForNextStep = this.isBetweenSteps && latest?.state === 'atWork';
    if (!(undo === 'stop' ? hasEnded : isPaused)) this.follow();
    else if (!isForNextStep) this.unwanted.remove(work);
  }
}
