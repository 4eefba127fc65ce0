import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { startLimit } from '@/common/timing';
import { dueStages, endStages, jobStages } from '../../contract/job-stages';
import type { OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { FrameWatch, LATE_MS } from './frame-watch';
import type { JobRequests, Work } from './job-requests';

// Of all these limits a sleep of the phone takes nothing away.

/** For so long the machine's work may be what was taken back: when it names no task, and when it names the same. */
const NAMELESS_MS = 60_000;
const NAMED_MS = 600_000;
/** Until then a tap may still mean the job that was ended elsewhere. */
const SEEN_MS = 3000;
/** Between two attempts to end unwanted work. */
const RETRY_MS = 3000;
/** For less a machine may report itself idle between the steps of a job. */
const REST_MS = 3000;
/** So long after its state the task of a new job may be told. */
const NAME_MS = 1000;

interface UnwantedWork extends Work {
  age: AwakeTime;
  /** Ordered without an answer, so the machine may still begin it. */
  isAwaited: boolean;
  /** The machine was at it when a stop got no answer: the next confirmed one has ended it. */
  isAtWork: boolean;
}

interface Uploaded {
  taskId: string;
  isAnswered: boolean;
  isSeen: boolean;
  /**
   * It has ended or given way to another, until the machine tells of it again: some firmware names a new task ahead of the
   * end of the one before.
   */
  isGone: boolean;
  /** The task that the machine had told until then, and what was unwanted. */
  taskBefore: string;
  unwantedBefore: ReadonlySet<UnwantedWork>;
}

/**
 * Compares what the machine reports to be at work with what this app has sent and taken back, and ends the latter when it
 * begins all the same.
 */
export class TaskWatch {
  /** By task; frames have none. */
  private readonly unwanted = new Map<string, UnwantedWork>();
  private isEnding = false;
  private lastTask = '';
  /** What the machine has told last, also behind the loss of its link. */
  lastState = '';
  /** All that the machine has named. */
  readonly named = new Set<string>();
  private uploaded?: Uploaded;
  /** The task of this app that the user knows of, until it is done: another phone may have ended it since. */
  shownTask = '';
  /** The last one whose end the user has seen: whatever waits since is another. */
  endedTask = '';
  /** The frames of this app. */
  readonly frames = new FrameWatch(() => this.isFraming);
  /** The user has gone. */
  private isForgotten = false;
  private stopRest?: () => void;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly requests: Pick<JobRequests, 'taskAtWork' | 'isFraming'>,
    private readonly end: (work: Work) => Promise<unknown>,
  ) {
    ext.on('UPDATE_DEVICE_INFO', this.follow, this);
    ext.on('connected', this.remember, this);
  }

  /** Nothing that was taken back is ended for the next user, whose machine it may not even be. */
  forget(): void {
    this.isForgotten = true;
    for (const work of this.unwanted.values()) this.allow(work);
    this.uploaded = undefined;
    this.shownTask = '';
    this.frames.forget();
  }

  private remember(): void {
    this.isForgotten = false;
    // It may have ended while nobody was connected.
    this.frames.hold(false);
  }

  /** The machine may have the job of this app's last upload. */
  get mayHaveUpload(): boolean {
    return this.uploaded !== undefined && !this.uploaded.isGone;
  }

  /** False when the machine was at rest as it was heard of last: what begins since is another's. */
  get mayBeAtWork(): boolean {
    return this.requests.taskAtWork() !== '' || this.mayHaveUpload || !endStages.includes(this.lastState);
  }

  /** Neither this app's last job nor one that it has taken back. */
  isOthers(taskId: string): boolean {
    return (
      taskId !== '' && taskId !== this.uploaded?.taskId && !this.unwanted.has(keyOf({ kind: 'job', taskId }))
    );
  }

  /** The order is on its way: what the machine worked on before says nothing about it. */
  noteUpload(taskId: string): (isTaken?: boolean) => void {
    const uploaded: Uploaded = {
      taskId,
      isAnswered: false,
      isSeen: false,
      isGone: false,
      taskBefore: this.requests.taskAtWork(),
      unwantedBefore: new Set(this.unwanted.values()),
    };
    this.uploaded = uploaded;
    this.shownTask = taskId;
    this.endedTask = '';
    return (isTaken = true) => {
      uploaded.isAnswered = true;
      // It was refused for what the machine has told of meanwhile.
      if (!isTaken) this.follow();
      else this.allowFrameBefore();
    };
  }

  /** It has made room for the job, which a late report of it must not end. */
  private allowFrameBefore(): void {
    const frame = { kind: 'frame' } as const;
    if (!this.unwanted.get(keyOf(frame))?.isAwaited) this.allow(frame);
  }

  /** A frame is on its way. Where it is told as a job without a task, it would pass for marks that were taken back. */
  noteFrame(): () => void {
    const takeBack = this.frames.note();
    const marks = { kind: 'job', taskId: '' } as const;
    if (this.requests.isFraming && !this.unwanted.get(keyOf(marks))?.isAwaited) this.allow(marks);
    return takeBack;
  }

  /** The machine still has a job that this app has sent before its new start. */
  takeUp(taskId: string): void {
    if (this.mayHaveUpload) return;
    this.noteUpload(taskId);
    Object.assign(this.uploaded!, { isAnswered: true, isSeen: true });
  }

  /** The machine may still begin what it was ordered to. */
  get isAwaiting(): boolean {
    return [...this.unwanted.values()].some(({ isAwaited, age }) => isAwaited && age.elapsed < LATE_MS);
  }

  /** A job was cancelled before the machine had named it: only without a name it is found again. */
  get hasNamelessCancel(): boolean {
    const cancelled = this.unwanted.get(keyOf({ kind: 'job', taskId: '' }));
    return cancelled !== undefined && cancelled.age.elapsed < NAMELESS_MS;
  }

  /** None of its orders is still on its way. */
  endWaiting(): void {
    for (const work of this.unwanted.values()) work.isAwaited = false;
  }

  /** From now on the machine is stopped as soon as it reports the work. */
  refuse({ kind, taskId, undo }: Work, { isAwaited = false, isAtWork = false } = {}): void {
    if (this.isForgotten) return;
    const work: UnwantedWork = { kind, taskId, undo, isAwaited, isAtWork, age: measureAwake(NAMED_MS) };
    const before = this.unwanted.get(keyOf(work));
    // Who has cancelled it meanwhile wants more than a pause.
    if (before && before.undo !== 'pause') work.undo = before.undo;
    this.allow(work);
    this.unwanted.set(keyOf(work), work);
    this.follow();
  }

  /** What was sent last was stopped before the machine has told of it. */
  refuseUnseen(...kinds: OrderKind[]): void {
    const { uploaded } = this;
    if (kinds.includes('job') && uploaded && !uploaded.isSeen) {
      this.refuse({ kind: 'job', taskId: uploaded.taskId });
    }
    if (kinds.includes('frame') && this.frames.isDue) this.refuse({ kind: 'frame' });
  }

  /** What is at work from now on was not meant by the stops before. */
  noteStop(): void {
    for (const work of this.unwanted.values()) if (work.isAtWork) this.allow(work);
  }

  /** It has come and gone, or the user wants it again. */
  allow(work: Work): void {
    const key = keyOf(work);
    this.unwanted.get(key)?.age.end();
    this.unwanted.delete(key);
  }

  private follow(_info?: object, news?: { currentStatus?: string }): void {
    const taskId = this.requests.taskAtWork();
    const state = currentProcessingState(this.ext) ?? '';
    if (state !== 'DISCONNECT') this.lastState = state;
    if (news?.currentStatus) this.followRest(state);
    this.followUpload(state, taskId);
    const isTakenBack = taskId !== '' && this.unwanted.has(keyOf({ kind: 'job', taskId }));
    this.frames.follow(state, isTakenBack && dueStages.includes(state));
    const work = this.isEnding ? undefined : this.findUnwanted(state, taskId);
    if (work) void this.endWork(work);
  }

  /** A machine that has ended its work has nothing left of what a lost stop was for. */
  private followRest(state: string): void {
    const isIdle = state === 'IDLE';
    if (!isIdle) {
      this.stopRest?.();
      this.stopRest = undefined;
      if (endStages.includes(state)) this.noteStop();
      return;
    }
    this.stopRest ??= startLimit(REST_MS, () => {
      this.stopRest = undefined;
      this.noteStop();
    });
  }

  private followUpload(state: string, taskId: string): void {
    const { uploaded } = this;
    if (taskId) {
      this.lastTask = taskId;
      this.named.add(taskId);
    }
    if (!uploaded) return;
    if (jobStages.includes(state) && taskId !== '') {
      if (taskId === uploaded.taskId) Object.assign(uploaded, { isSeen: true, isGone: false });
      // Until it is told, the machine still names the one before.
      else if (uploaded.isAnswered && (uploaded.isSeen || taskId !== uploaded.taskBefore))
        uploaded.isGone = true;
    }
    // Until the machine has told of the job, its state is that of the one before.
    const isEnd = state === 'FINISH_PROCESS' || state === 'CANCEL_PROCESS';
    if (!isEnd || !uploaded.isSeen || uploaded.isGone || this.lastTask !== uploaded.taskId) return;
    uploaded.isGone = true;
    if (state === 'FINISH_PROCESS') this.noteEndSeen(uploaded);
    else startLimit(SEEN_MS, () => this.noteEndSeen(uploaded));
  }

  private noteEndSeen(uploaded: Uploaded): void {
    const { taskId, isGone } = uploaded;
    if (!isGone || this.uploaded !== uploaded) return;
    this.uploaded = undefined;
    if (this.shownTask !== taskId) return;
    this.shownTask = '';
    this.endedTask = taskId;
  }

  private get isFraming(): boolean {
    return this.requests.isFraming?.() ?? isFramingState(this.ext);
  }

  /** What it tells may be the new job, which is wanted: some machines tell its state ahead of its task. */
  private get isNewJob(): boolean {
    const { uploaded, requests, unwanted } = this;
    if (!uploaded || uploaded.isSeen || unwanted.has(keyOf({ kind: 'job', taskId: uploaded.taskId })))
      return false;
    return requests.taskAtWork() === uploaded.taskBefore;
  }

  private findUnwanted(state: string, taskId: string): UnwantedWork | undefined {
    const { isFraming, uploaded, isNewJob } = this;
    return [...this.unwanted.values()].find((work) => {
      const isNamed = work.kind === 'job' && taskId !== '';
      if (work.kind === 'frame' ? !isFraming : !dueStages.includes(state)) return false;
      if (work.kind === 'job' && isNewJob && uploaded?.unwantedBefore.has(work)) return false;
      if (work.undo === 'pause' && state !== 'START_PROCESS') return false;
      const age = work.age.elapsed;
      return isNamed ? work.taskId === taskId && age < NAMED_MS : age < NAMELESS_MS;
    });
  }

  private async endWork(work: UnwantedWork): Promise<void> {
    this.isEnding = true;
    // Where a frame is told as a job without a task, the new job would pass for it.
    if (work.kind === 'frame' && this.requests.isFraming && this.isNewJob) {
      await new Promise<void>((resolve) => startLimit(NAME_MS, resolve));
      // The machine may have taken the job meanwhile, which made room for it.
      if (!this.isFraming || !this.unwanted.has(keyOf(work))) {
        this.isEnding = false;
        return this.follow();
      }
    }
    work.isAwaited = false;
    const hasEnded = await this.end(work).then(
      () => true,
      () => false,
    );
    if (hasEnded) {
      this.isEnding = false;
      this.allow(work);
    } else {
      // Behind a sleep the machine first tells what it is at by now.
      startLimit(RETRY_MS, () => {
        this.isEnding = false;
        this.follow();
      });
    }
  }
}

/** The machine may still name the job before its frame. */
const keyOf = ({ kind, taskId = '' }: Work) => (kind === 'frame' ? kind : `${kind} ${taskId}`);
