import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { FoundRest } from './found-rest';
import { type Halt, TAKEN_UP_MS, type Undo, type Work } from './job-requests';

// For all these limits, the time in which the phone sleeps doesn't count.

/** For this long the machine's work may be the withdrawn one: when it names no task, and when it names the same task. */
const NAMELESS_MS = 60_000;
const NAMED_MS = 600_000;

/**
 * What the machine is sent when it reports one of these states for a withdrawn job. In all other states it is left alone.
 */
const halts: Readonly<Record<Undo, Readonly<Record<string, Halt>>>> = {
  stop: {
    BEFORE_START: 'stop',
    HEAT_STARTED: 'stop',
    START_PROCESS: 'stop',
    PAUSE_PROCESS: 'stop',
    CUTTING: 'stop',
  },
  revoke: { BEFORE_START: 'stop', HEAT_STARTED: 'stop', START_PROCESS: 'pause' },
  pause: { START_PROCESS: 'pause' },
};
/** A stop wins over all others, whichever comes first. */
const byStrength: readonly Undo[] = ['pause', 'revoke', 'stop'];

/** Why the machine may still do the withdrawn work. */
export type UnwantedState =
  /** The order got no answer. While the machine may still take it up, no stop is certain. */
  | 'unanswered'
  /** The machine has the work, or may have it, but had not reported it: a slow machine begins it later. */
  | 'late'
  /** The machine was working on it, and has not received the stop, or rests between two steps. */
  | 'atWork';

export interface UnwantedWork extends Work {
  undo: Undo;
  age: AwakeTime;
  state: UnwantedState;
  /** Something else has replaced the work, so a report without a task is not about it. */
  isReplaced: boolean;
  /** The order by which the user wants the work again. Until the machine has answered that, the record only waits. */
  orderedBy?: Work;
}

/**
 * Work that was withdrawn: by a cancel, by a pause, or because its order has failed. If the machine reports it all the same,
 * it is stopped or paused. That ends the record, unless the machine only rests between two steps. The record also ends when
 * the user orders the work again and the machine accepts that. Otherwise:
 *
 * | what happens                                      | unanswered | late     | atWork                                |
 * | ------------------------------------------------- | ---------- | -------- | ------------------------------------- |
 * | a later stop is confirmed, or an end is reported  |            |          | over, unless the machine only rests   |
 * | the machine has rested for too long               |            |          | over; after a sleep it is asked first |
 * | the machine has paused, or is told to go on       |            |          | over, if it was only to be paused     |
 * | the work is being ended, or the power was off     | late       |          |                                       |
 * | the next job is sent                              |            |          | replaced, unless that is refused      |
 * | a frame is sent that may pass for a job           |            | replaced | replaced                              |
 *
 * The record of a frame also ends when the machine has accepted the next job, unless the frame is unanswered.
 */
export class UnwantedWorks {
  /** By task; frames have none. */
  private readonly works = new Map<string, UnwantedWork>();
  /** For a cancelled job of which the app knew nothing: it gets a record only when the machine goes on with it. */
  private readonly found = new FoundRest();

  get all(): readonly UnwantedWork[] {
    return this.known.filter(({ orderedBy }) => !orderedBy);
  }

  /** Also those that wait for an answer. */
  private get known(): readonly UnwantedWork[] {
    return [...this.works.values()];
  }

  get(work: Work): UnwantedWork | undefined {
    const found = this.works.get(keyOf(work));
    return found?.orderedBy ? undefined : found;
  }

  hasJob(taskId: string): boolean {
    return this.get({ kind: 'job', taskId }) !== undefined;
  }

  add({ kind, taskId, undo = 'stop' }: Work, state: UnwantedState, isReplaced = false): void {
    const before = this.get({ kind, taskId });
    const strongest = byStrength.findLast((each) => each === undo || each === before?.undo)!;
    const work = { kind, taskId, undo: strongest, isReplaced };
    // A second cancel doesn't answer the order of a job: the machine may still take that up.
    if (kind === 'job' && before?.state === 'unanswered' && state === 'late') Object.assign(before, work);
    else {
      this.remove(work);
      this.works.set(keyOf(work), { ...work, state, age: measureAwake(NAMED_MS) });
    }
  }

  /** For a job that the machine can name. Work without a task is left alone. */
  addNamed(taskId?: string): void {
    // A job without an answer has already been taken back.
    if (taskId && !this.hasJob(taskId)) this.add({ kind: 'job', taskId }, 'late', true);
  }

  /** The work has come and gone, or the user wants it again. */
  remove(work: Work): void {
    this.works.get(keyOf(work))?.age.end();
    this.works.delete(keyOf(work));
  }

  /** After a sign-out, whatever the machine does is the next user's. */
  forget(): void {
    for (const work of this.known) this.remove(work);
    this.found.end();
  }

  /** The machine was connected, or told to go on with whatever it has. If it is idle, it may only rest. */
  noteFound(): void {
    this.found.begin();
  }

  /** The user cancels while the machine is idle. Answers whether there may be a job. */
  cancelFound(): boolean {
    return this.found.cancel();
  }

  follow(state: string, taskId: string): void {
    if (this.found.follow(state)) this.add({ kind: 'job', taskId }, 'atWork');
  }

  /** After a cancel, or when the machine has stopped: a job that was only to be paused must not go on later either. */
  stopInsteadOfPause(): void {
    for (const work of this.known) work.undo = 'stop';
  }

  /** The machine is told to begin something, so that is wanted again. */
  noteOrder(order: Work): void {
    const before = this.works.get(keyOf(order));
    // A user who continues a paused job means that one, even if the machine continues it by itself.
    if (order.undo && before?.undo !== 'stop') this.remove(order);
    else if (before) before.orderedBy = order;
    // At rest the machine may have named no task.
    if (order.undo && !order.taskId) this.notePause();
    this.found.noteOrder(order);
  }

  /** A refused order doesn't revoke a cancel: the machine may still go on with the old work. */
  settleOrder(order: Work, isRefused: boolean): void {
    this.found.settleOrder(order, isRefused);
    const before = this.works.get(keyOf(order));
    if (before?.orderedBy !== order) return;
    if (isRefused) before.orderedBy = undefined;
    else this.remove(order);
  }

  /**
   * The next job is on its way: work without a task that goes on after a rest is that job. Call the result with the
   * machine's answer.
   */
  noteJob(taskId: string): (isTaken: boolean) => void {
    const replaced = this.all.filter((work) => work.kind === 'job' && wasAtWork(work) && !work.isReplaced);
    for (const work of replaced) work.isReplaced = true;
    return (isTaken) => {
      if (isTaken) return this.allowFrame();
      for (const work of replaced) work.isReplaced = false;
      // The machine may go on with the old job under the task of the refused one.
      if (replaced.some(({ undo }) => undo === 'stop')) this.addNamed(taskId);
    };
  }

  /** The frame has made room for the job. A late report of the frame must not end that. */
  private allowFrame(): void {
    const frame = { kind: 'frame' } as const;
    if (this.get(frame)?.state !== 'unanswered') this.remove(frame);
  }

  /** A frame is on its way that is reported like a job without a task. Call the result if the machine refuses it. */
  noteNamelessFrame(): () => void {
    const replaced = this.all.filter(
      ({ kind, state, isReplaced }) => kind === 'job' && state !== 'unanswered' && !isReplaced,
    );
    for (const work of replaced) work.isReplaced = true;
    return () => {
      for (const work of replaced) work.isReplaced = false;
    };
  }

  /** What the machine does from now on was not meant by the stops before. */
  noteStop(works = this.known): void {
    for (const work of works) if (wasAtWork(work) && this.works.get(keyOf(work)) === work) this.remove(work);
  }

  /** The work was paused, or is to go on: what begins after that is wanted. */
  notePause(): void {
    for (const work of this.all) if (wasAtWork(work) && work.undo === 'pause') this.remove(work);
  }

  /** After a restart no order is on its way to the machine any more. */
  noteRestart(): void {
    for (const work of this.known) noteAnswer(work);
  }

  /** The machine may still begin something that it was ordered to do. */
  get isAwaiting(): boolean {
    return this.all.some(({ state, age }) => state === 'unanswered' && age.elapsed < TAKEN_UP_MS);
  }

  /** A job was cancelled before the machine had named it, so it can only be found without a task. */
  get hasNamelessCancel(): boolean {
    const cancelled = this.get({ kind: 'job', taskId: '' });
    return cancelled !== undefined && isMeant(cancelled, '');
  }

  /** Whether the job was cancelled, so that its next step is not wanted. There may also be records of earlier jobs. */
  isCancelled(taskId: string): boolean {
    return this.all.some(
      (work) => work.kind === 'job' && wasAtWork(work) && work.undo === 'stop' && isMeant(work, taskId),
    );
  }

  /** Whether cancelled work may still follow as the next step of a machine that rests. */
  mayFollow(isBetweenSteps: boolean): boolean {
    return (isBetweenSteps && this.known.some(wasAtWork)) || this.found.isCancelled;
  }
}

export const wasAtWork = ({ state }: UnwantedWork): boolean => state === 'atWork';

/** The order is no longer on its way. */
export function noteAnswer(work: UnwantedWork): void {
  if (work.state === 'unanswered') work.state = 'late';
}

/** What to send for the job whose state the machine reports, or for the frame that it runs. */
export function haltOf({ kind, undo }: UnwantedWork, state: string, isFraming: boolean): Halt | undefined {
  if (kind === 'frame') return isFraming ? 'stop' : undefined;
  return halts[undo][state];
}

/** Whether the record is about what the machine does. For a while it may be about any work without a task. */
export function isMeant({ kind, taskId, isReplaced, age }: UnwantedWork, taskAtWork: string): boolean {
  const isNamed = kind === 'job' && taskAtWork !== '';
  if (isNamed) return taskId === taskAtWork && age.elapsed < NAMED_MS;
  return !isReplaced && age.elapsed < NAMELESS_MS;
}

/** Frames have no task in the key, as the machine may still name the job before them. */
const keyOf = ({ kind, taskId = '' }: Work) => (kind === 'frame' ? kind : `${kind} ${taskId}`);
