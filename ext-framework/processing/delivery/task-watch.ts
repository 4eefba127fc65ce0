import { HEARD_MS, hasPassed, pause, startLimit, succeeds } from '@/common/timing';
import { begunStages, dueStages, endStages, LONGEST_REST_MS, workingStages } from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { isStateTold } from './ask-state';
import { FoundRest } from './found-rest';
import { FrameWatch } from './frame-watch';
import type { Halt, JobRequests, Work } from './job-requests';
import { JobRest } from './job-rest';
import { JobWatch } from './job-watch';
import { type UnwantedWork, UnwantedWorks } from './unwanted-work';

/** Between two attempts to end unwanted work. */
const RETRY_MS = 3000;
/** So long after its state the task of a new job may be told. */
const NAME_MS = 1000;

/**
 * Compares what the machine reports to be at work with what this app has sent and taken back, and ends the latter when it
 * begins all the same.
 */
export class TaskWatch {
  private readonly unwanted = new UnwantedWorks();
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
  private readonly found = new FoundRest();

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
    for (const work of this.unwanted.all) this.allow(work);
    this.jobs.forget();
    this.frames.forget();
    this.found.end();
  }

  private remember(): void {
    this.isForgotten = false;
    this.found.begin();
    // It may have ended while nobody was connected.
    this.frames.hold(false);
  }

  /** False when the machine was at rest as it was heard of last: what begins since is another's. */
  get mayBeAtWork(): boolean {
    return this.requests.taskAtWork() !== '' || this.jobs.mayBeThere || !endStages.includes(this.lastState);
  }

  /** Neither this app's last job nor one that it has taken back. */
  isOthers(taskId: string): boolean {
    return taskId !== '' && taskId !== this.jobs.taskId && !this.isUnwanted(taskId);
  }

  /** The machine is at a frame or a named job of this app. */
  get isOwn(): boolean {
    const taskId = this.requests.taskAtWork();
    return this.frames.isAtWork || (taskId !== '' && !this.isOthers(taskId));
  }

  private isUnwanted(taskId: string): boolean {
    return this.unwanted.get({ kind: 'job', taskId }) !== undefined;
  }

  /** A job is on its way. The result is for its answer. */
  noteUpload(taskId: string): (isTaken?: boolean) => void {
    const { all } = this.unwanted;
    const noteAnswer = this.jobs.note(taskId, all);
    // What goes on without a name behind a rest is the new job from now on.
    const stopped = all.filter((work) => work.kind === 'job' && work.isAtWork && !work.isReplaced);
    for (const work of stopped) work.isReplaced = true;
    return (isTaken = true) => {
      noteAnswer(isTaken);
      if (!isTaken) for (const work of stopped) work.isReplaced = false;
      // The machine may have kept the name of the refused one for what it goes on with.
      if (!isTaken && stopped.some(({ undo }) => undo === 'stop')) this.addNamed(taskId);
      // It was refused for what the machine has told of meanwhile.
      if (!isTaken) this.follow();
      else this.allowFrameBefore();
    };
  }

  /** It has made room for the job, which a late report of it must not end. */
  private allowFrameBefore(): void {
    const frame = { kind: 'frame' } as const;
    if (!this.unwanted.get(frame)?.isAwaited) this.allow(frame);
  }

  /** A frame is on its way. Where it is told as a job without a task, it would pass for one that was taken back. */
  noteFrame(): () => void {
    const takeBack = this.frames.note();
    const jobs = this.unwanted.all.filter(({ kind, isAwaited }) => kind === 'job' && !isAwaited);
    if (this.requests.isFraming) for (const job of jobs) job.isReplaced = true;
    return takeBack;
  }

  /** The machine still has a job that this app has sent before its new start. */
  takeUp(taskId: string): void {
    this.jobs.takeUp(taskId, this.unwanted.all);
  }

  /** The machine may still begin what it was ordered to. */
  get isAwaiting(): boolean {
    return this.unwanted.isAwaiting;
  }

  /** A job was cancelled before the machine had named it: only without a name it is found again. */
  get hasNamelessCancel(): boolean {
    const cancelled = this.unwanted.get({ kind: 'job', taskId: '' });
    return cancelled !== undefined && this.unwanted.isMeant(cancelled, '');
  }

  /** None of its orders is still on its way. */
  endWaiting(): void {
    for (const work of this.unwanted.all) work.isAwaited = false;
  }

  /**
   * From now on the machine is halted as soon as it reports the work. Answers whether it is halted at once: its last report
   * may be too old for that.
   */
  haltWhenSeen(work: Work, { isAwaited = false, isAtWork = false, isStale = false } = {}): boolean {
    if (this.isForgotten) return false;
    this.unwanted.add(work, { isAwaited, isAtWork });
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

  /** An idle machine is told to go on, as behind a loss of power: which job that is shows only then. */
  noteStartAtRest(): void {
    if (this.lastState === 'IDLE') this.found.begin();
  }

  /** The same for a job that was never seen at work. Answers whether there may be one. */
  haltFoundJob(isMeant: () => boolean): boolean {
    return ['', 'IDLE'].includes(this.lastState) && this.found.cancel(isMeant);
  }

  /** The user has cancelled, or the machine has stopped: no job that was only to be paused goes on later. */
  stopInsteadOfPause(): void {
    for (const work of this.unwanted.all) work.undo = 'stop';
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
    this.addNamed(this.jobs.replaced);
  }

  /** What the machine has no name for is left alone. */
  haltNamed(taskId?: string): void {
    this.addNamed(taskId);
    this.follow();
  }

  private addNamed(taskId?: string): void {
    // One without an answer is taken back already, and counts as awaited.
    if (!taskId || this.isUnwanted(taskId)) return;
    this.unwanted.add({ kind: 'job', taskId }, { isAwaited: false, isAtWork: false, isReplaced: true });
  }

  /** What is at work from now on was not meant by the stops before. */
  noteStop(works = this.unwanted.all): void {
    this.frames.noteRest();
    for (const work of works) if (work.isAtWork && this.unwanted.get(work) === work) this.allow(work);
  }

  /** It has come and gone, or the user wants it again. */
  allow(work: Work): void {
    this.unwanted.remove(work);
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
    if (this.found.follow(state))
      this.unwanted.add({ kind: 'job', taskId }, { isAwaited: false, isAtWork: true });
    const isTakenBack = taskId !== '' && this.isUnwanted(taskId);
    this.frames.follow(state, isTakenBack && dueStages.includes(state));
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
    // A pause has held it: what begins behind that is wanted.
    if (state === 'PAUSE_PROCESS') this.allowNextStep();
  }

  /** What was cancelled has mostly ended untold. A phone that has slept meanwhile may only have missed the next step. */
  private async noteLongRest(works: readonly UnwantedWork[], since: number): Promise<void> {
    const hasSlept = hasPassed(LONGEST_REST_MS + HEARD_MS, since);
    const open = hasSlept ? works.filter(({ isAtWork }) => isAtWork) : [];
    this.noteStop(open.length > 0 ? [] : works);
    // What the machine has no name for may be somebody else's by now.
    for (const work of open) work.isReplaced = true;
    if (open.length > 0 && (await isStateTold(this.ext, this.requests.askState)) && this.lastState === 'IDLE')
      this.noteStop(open);
  }

  /** It was to be held as soon as it began, and is wanted by now. */
  allowNextStep(): void {
    for (const work of this.unwanted.all) if (work.isAtWork && work.undo === 'pause') this.allow(work);
  }

  get isBetweenSteps(): boolean {
    return this.rest.isBetweenSteps;
  }

  /** The next step of a named job may follow, and nobody has cancelled that. */
  get isJobAtRest(): boolean {
    const { jobs, rest, unwanted } = this;
    // What was cancelled before may still be known, and has nothing to do with the job at rest.
    const isCancelled = (work: UnwantedWork) =>
      work.kind === 'job' && work.isAtWork && work.undo === 'stop' && unwanted.isMeant(work, jobs.lastTask);
    return rest.isBehindJob && !unwanted.all.some(isCancelled);
  }

  /** He has, and may have the machine do something else at once. */
  leaveJob(): void {
    this.rest.leaveJob();
  }

  /** What was cancelled may follow as the next step, or is being ended. */
  get mayGoOn(): boolean {
    const mayFollow = this.isBetweenSteps && this.unwanted.all.some(({ isAtWork }) => isAtWork);
    return this.isEnding || mayFollow || this.found.isCancelled;
  }

  get isFraming(): boolean {
    return this.requests.isFraming?.() ?? isFramingState(this.ext);
  }

  /** What it tells may be the new job, which is wanted. */
  private get unwantedBefore(): ReadonlySet<UnwantedWork> | undefined {
    const { taskId = '', unwantedBefore } = this.jobs;
    return this.isUnwanted(taskId) ? undefined : unwantedBefore;
  }

  private haltOf(work: UnwantedWork, state: string): Halt | undefined {
    return this.unwanted.haltOf(work, state, this.isFraming);
  }

  private findUnwanted(state: string, taskId: string): UnwantedWork | undefined {
    const { unwanted, unwantedBefore } = this;
    return unwanted.all.find((work) => {
      if (work.kind === 'job' && unwantedBefore?.has(work)) return false;
      return this.haltOf(work, state) && unwanted.isMeant(work, taskId);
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
    work.isAwaited = false;
    const hasEnded = await succeeds(this.end({ ...work, undo }));
    // Behind a sleep the machine first tells what it is at by now.
    if (!hasEnded) await pause(RETRY_MS);
    this.isEnding = false;
    const latest = this.unwanted.get(work);
    const isCancelled = latest?.undo === 'stop';
    // Whoever has a paused job go on later wants that.
    const isPaused = !isCancelled && (hasEnded || this.lastState === 'PAUSE_PROCESS');
    const isForNextStep = this.isBetweenSteps && latest?.isAtWork;
    if (!(undo === 'stop' ? hasEnded : isPaused)) this.follow();
    else if (!isForNextStep) this.allow(work);
  }
}
