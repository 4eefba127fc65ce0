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
import {
  haltOf,
  isMeant,
  noteAnswer,
  type UnwantedState,
  type UnwantedWork,
  UnwantedWorks,
  wasAtWork,
} from './unwanted-work';

/** The pause between two attempts to end unwanted work. */
const RETRY_MS = 3000;
/** The task of a new job may be reported this long after its state. */
const NAME_MS = 1000;

/**
 * Compares what the machine reports with what this app has sent and withdrawn. Withdrawn work is ended if the machine begins
 * it all the same.
 */
export class TaskWatch {
  /** Tells whether a cancelled job may go on. */
  readonly unwanted = new UnwantedWorks();
  /** While withdrawn work is being ended: the task that the machine named when that began. */
  private endingTask?: string;
  /** The last state that the machine has reported, which outlasts a lost link. */
  lastState = '';
  /** The machine has reported work since it was sent the last order. */
  hasWorked = false;
  /** Counts how often the machine has begun to work, or gone on. */
  begins = 0;
  /** The jobs of this app. */
  readonly jobs: JobWatch;
  /** The frames of this app. */
  readonly frames: FrameWatch;
  /** The user has signed out. */
  private isForgotten = false;
  private readonly rest: JobRest;
  /** For a machine that begins its work between two attempts to end that: the next one must not wait. */
  private endPause = () => {};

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

  /** After a sign-out no withdrawn work is ended any more: the next user may not even own the machine. */
  forget(): void {
    this.isForgotten = true;
    this.unwanted.forget();
    this.jobs.forget();
    this.frames.forget();
  }

  private remember(): void {
    this.isForgotten = false;
    this.unwanted.noteFound();
    // The frame may have ended while nobody was connected.
    this.frames.hold(false);
  }

  get isEnding(): boolean {
    return this.endingTask !== undefined;
  }

  /**
   * A slow machine may take up the next withdrawn job before the end of this one is certain. Without a task, that may also be
   * a job which is wanted.
   */
  private get hasNextTask(): boolean {
    return !['', this.endingTask].includes(this.requests.taskAtWork());
  }

  /** False when the machine was at rest at its last report: what begins after that is somebody else's. */
  get mayBeAtWork(): boolean {
    return this.requests.taskAtWork() !== '' || this.jobs.mayBeThere || !endStages.includes(this.lastState);
  }

  /** Whether the task is neither this app's last job nor one that it has withdrawn. */
  isOthers(taskId: string): boolean {
    return taskId !== '' && taskId !== this.jobs.taskId && !this.unwanted.hasJob(taskId);
  }

  /** The machine works on a frame or a named job of this app. */
  get isOwn(): boolean {
    const taskId = this.requests.taskAtWork();
    return this.frames.isAtWork || (taskId !== '' && !this.isOthers(taskId));
  }

  /** A job is on its way. Call the result with the machine's answer. */
  noteUpload(taskId: string): (isTaken?: boolean) => void {
    const noteSeen = this.jobs.note(taskId, this.unwanted.all);
    const noteReplaced = this.unwanted.noteJob(taskId);
    return (isTaken = true) => {
      noteSeen(isTaken);
      noteReplaced(isTaken);
    };
  }

  /**
   * A frame is on its way. Where frames are reported like jobs without a task, it would pass for a withdrawn job. Call the
   * result if the machine refuses the frame.
   */
  noteFrame(): () => void {
    const takeBack = this.frames.note();
    const noteRefusal = this.requests.isFraming ? this.unwanted.noteNamelessFrame() : undefined;
    return () => {
      takeBack();
      noteRefusal?.();
    };
  }

  /** The machine still has a job that this app sent before its last start. */
  takeUp(taskId: string): void {
    this.jobs.takeUp(taskId, this.unwanted.all);
  }

  /**
   * From now on the work is ended as soon as the machine reports it. Answers whether that happens at once. With `isStale`
   * the last report is too old for that.
   */
  haltWhenSeen(work: Work, state: UnwantedState = 'late', { isStale = false } = {}): boolean {
    if (this.isForgotten) return false;
    this.unwanted.add(work, state);
    if (!isStale) this.follow();
    return this.isEnding;
  }

  /** The same for work that may only rest between two steps. What begins after the longest rest is somebody else's. */
  haltNextStep(work: Work): void {
    this.haltWhenSeen(work, 'atWork');
    const added = this.unwanted.get(work);
    const since = Date.now();
    startLimit(LONGEST_REST_MS, () => {
      // Another rest has a limit of its own.
      if (added && this.ext.connected && this.lastState === 'IDLE' && !this.rest.isBehindWork)
        void this.noteLongRest([added], since);
    });
  }

  /** The machine is told to begin something. */
  noteOrder(order: Work): void {
    const { unwanted } = this;
    unwanted.noteOrder(order);
    // An idle machine may be told to go on, as after a power loss. Only then it shows with which job.
    if (order.undo && this.lastState === 'IDLE') unwanted.noteFound();
  }

  /** The machine has refused or accepted the order. */
  settleOrder(order: Work, isRefused: boolean): void {
    this.unwanted.settleOrder(order, isRefused);
    // The machine may have gone on with the old job meanwhile.
    if (isRefused) this.follow();
  }

  /** For a job that was never seen at work. Answers whether there may be one. */
  haltFoundJob(): boolean {
    return ['', 'IDLE', ...measuringStages].includes(this.lastState) && this.unwanted.cancelFound();
  }

  /** The last work that was sent was stopped before the machine reported it, and may still begin. */
  haltUnseen(...kinds: OrderKind[]): void {
    const { taskId, isUnseen } = this.jobs;
    if (kinds.includes('job')) this.haltReplaced();
    if (kinds.includes('job') && isUnseen) this.haltWhenSeen({ kind: 'job', taskId });
    if (kinds.includes('frame') && this.frames.isDue) this.haltWhenSeen({ kind: 'frame' });
  }

  /** The same for the jobs that were replaced by it. */
  haltReplaced(): void {
    for (const taskId of this.jobs.replaced) this.unwanted.addNamed(taskId);
  }

  /**
   * For a job that was cancelled while a slow phone may still send it. If the machine has already named the task, it may mean
   * the next job by it.
   */
  haltLate(taskId: string): void {
    if (this.jobs.named.has(taskId)) return;
    this.unwanted.addNamed(taskId);
    this.follow();
  }

  /** What the machine does from now on was not meant by the stops before. */
  noteStop(works?: readonly UnwantedWork[]): void {
    this.frames.noteRest();
    this.unwanted.noteStop(works);
  }

  private follow(_info?: object, news?: { currentStatus?: string; taskId?: string }): void {
    const taskId = this.requests.taskAtWork();
    const state = currentProcessingState(this.ext) ?? '';
    const hasBegun = state !== this.lastState && workingStages.includes(state);
    if (state !== 'DISCONNECT') this.lastState = state;
    this.hasWorked ||= workingStages.includes(state);
    if (news?.currentStatus) this.followRest(state);
    // The task may be reported after the state.
    const isNews = news?.currentStatus !== undefined || news?.taskId !== undefined;
    if (isNews && taskId !== '' && begunStages.includes(state)) this.rest.noteJob();
    this.jobs.follow(state, taskId);
    this.unwanted.follow(state, taskId);
    const isTakenBack = taskId !== '' && this.unwanted.hasJob(taskId);
    this.frames.follow(state, isTakenBack && dueStages.includes(state));
    // Not for a job that only waits, as that may be reported late, in the middle of a frame.
    if (taskId !== '' && begunStages.includes(state)) this.frames.noteJob();
    if (hasBegun) {
      this.begins++;
      this.endPause();
    }
    const work = this.findUnwanted(state, taskId);
    if (!work) return;
    const undo = haltOf(work, state, this.isFraming)!;
    if (!this.isEnding) void this.endWork(work, undo);
    else if (isNews && this.hasNextTask) void succeeds(this.end({ ...work, undo }));
  }

  /** When the machine has reported the end of its work, a lost stop has nothing left to end. */
  private followRest(state: string): void {
    // Read now: what is withdrawn during the rest may still begin unnoticed.
    const { all } = this.unwanted;
    const since = Date.now();
    this.rest.follow(state, this.isFraming, () => void this.noteLongRest(all, since));
    if (state !== 'IDLE' && endStages.includes(state)) this.noteStop();
    if (state === 'PAUSE_PROCESS') this.unwanted.notePause();
  }

  /**
   * After a long rest, cancelled work has usually ended without a report. But if the phone has slept meanwhile, it may only
   * have missed the next step.
   */
  private async noteLongRest(works: readonly UnwantedWork[], since: number): Promise<void> {
    this.jobs.noteLongRest();
    const hasSlept = hasPassed(LONGEST_REST_MS + HEARD_MS, since);
    const open = hasSlept ? works.filter(wasAtWork) : [];
    this.noteStop(open.length > 0 ? [] : works);
    // Work without a task may be somebody else's by now.
    for (const work of open) work.isReplaced = true;
    if (open.length > 0 && (await this.hearState()) && this.lastState === 'IDLE') this.noteStop(open);
  }

  /** Asks for the machine's state. Answers whether the machine has told it. */
  hearState(): Promise<boolean> {
    return isStateTold(this.ext, this.requests.askState);
  }

  get isBetweenSteps(): boolean {
    return this.rest.isBetweenSteps;
  }

  /** The next step of a named job may still follow, and the user has not cancelled that job. */
  get isJobAtRest(): boolean {
    return this.rest.isBehindJob && !this.unwanted.isCancelled(this.jobs.lastTask);
  }

  /** The user has cancelled the job, and may have the machine do something else at once. */
  leaveJob(): void {
    this.rest.leaveJob();
  }

  /** Cancelled work may go on with its next step, or is being ended. */
  get mayGoOn(): boolean {
    return this.isEnding || this.unwanted.mayFollow(this.isBetweenSteps);
  }

  get isFraming(): boolean {
    return this.requests.isFraming?.() ?? isFramingState(this.ext);
  }

  /** What the machine reports may be the new job, which is wanted. */
  private get unwantedBefore(): ReadonlySet<UnwantedWork> | undefined {
    const { taskId = '', unwantedBefore } = this.jobs;
    return this.unwanted.hasJob(taskId) ? undefined : unwantedBefore;
  }

  private findUnwanted(state: string, taskId: string): UnwantedWork | undefined {
    const { ext, unwanted, unwantedBefore } = this;
    // The machine heats up for the next job, which is still on its way.
    if (ext.orders.isOpen && warmsWithoutJob(ext)) return undefined;
    return unwanted.all.find((work) => {
      if (work.kind === 'job' && unwantedBefore?.has(work)) return false;
      return haltOf(work, state, this.isFraming) && isMeant(work, taskId);
    });
  }

  /**
   * Whether the machine may still have to name its job, which may be another one that is wanted. Some machines report first
   * that a job waits, and then its task: until then it has none, or that of a job which has begun before. On other machines
   * a job without a task passes for a frame.
   */
  private isUnnamed({ kind }: UnwantedWork): boolean {
    if (kind === 'frame') return this.requests.isFraming?.() === true;
    const taskId = this.requests.taskAtWork();
    const isWaiting = this.lastState === 'BEFORE_START' && !this.isFraming;
    return isWaiting && (taskId === '' || this.jobs.begun.has(taskId));
  }

  /** Settles as soon as the machine reports that it has begun something. */
  private nextBegin(): Promise<void> {
    return new Promise((resolve) => {
      this.endPause = resolve;
    });
  }

  private async endWork(work: UnwantedWork, undo: Halt): Promise<void> {
    this.endingTask = this.requests.taskAtWork();
    // Some machines report frames like jobs without a task. So this may only be the frame before the cancelled job, which may
    // still follow.
    const ended = this.frames.isAtWork ? ({ kind: 'frame' } as const) : work;
    if (this.isUnnamed(work)) {
      // Another phone's job may pass for a frame, but only for a moment, as its task follows at once.
      if (work.kind === 'frame') await pause(this.unwantedBefore ? NAME_MS : 0);
      else await Promise.race([pause(NAME_MS), this.nextBegin()]);
      if (!this.isUnnamed(work) || !this.unwanted.get(work)) {
        this.endingTask = undefined;
        return this.follow();
      }
    }
    noteAnswer(work);
    // The machine may begin the work before its refusal of this stop arrives.
    const begun = this.nextBegin();
    const hasEnded = await succeeds(this.end({ ...work, undo }));
    if (!hasEnded) await Promise.race([pause(RETRY_MS), begun]);
    const { hasNextTask } = this;
    this.endingTask = undefined;
    const latest = this.unwanted.get(work);
    const isCancelled = latest?.undo === 'stop';
    // If somebody continues a paused job later, he wants it.
    const isPaused = !isCancelled && (hasEnded || this.lastState === 'PAUSE_PROCESS');
    const isForNextStep = this.isBetweenSteps && latest?.state === 'atWork';
    // A slow machine that was told to frame twice may begin the second frame behind the first.
    const isForNextFrame = ended.kind === 'frame' && this.frames.isDue;
    const isOver = undo === 'stop' ? hasEnded : isPaused;
    if (isOver && !isForNextStep && !isForNextFrame) this.unwanted.remove(ended);
    if (!isOver || hasNextTask) this.follow();
  }
}
