import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { FoundRest } from './found-rest';
import { TAKEN_UP_MS } from './frame-watch';
import type { Halt, Undo, Work } from './job-requests';

// Of all these limits a sleep of the phone takes nothing away.

/** For so long the machine's work may be what was taken back: when it names no task, and when it names the same. */
const NAMELESS_MS = 60_000;
const NAMED_MS = 600_000;

/** What the machine is told when it reports one of these of a job that was taken back. Of the others it is left at that. */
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

/** Why the machine may be at it all the same. */
export type UnwantedState =
  /** Its order got no answer. While it may still be taken up, no stop is certain. */
  | 'unanswered'
  /** The machine has it, or may have it, and had not told of it: a slow one begins it later. */
  | 'late'
  /** The machine was at it, and has not heard the stop or rests between two steps. */
  | 'atWork';

export interface UnwantedWork extends Work {
  undo: Undo;
  age: AwakeTime;
  state: UnwantedState;
  /** Something else has taken its place: what the machine has no name for is not it. */
  isReplaced: boolean;
  /** By this the user wants it again. Until the machine has answered that, the record only waits. */
  orderedBy?: Work;
}

/**
 * What was taken back: by a cancel, by a pause, or because its order has failed. The machine is halted as soon as it tells to be
 * at it. That ends the record, unless the machine only rests; so does the user who orders it again, unless that is refused.
 * Else:
 *
 * | what happens                              | unanswered | late     | atWork                               |
 * | ----------------------------------------- | ---------- | -------- | ------------------------------------ |
 * | a later stop is confirmed, or an end told |            |          | over, unless the machine only rests  |
 * | the machine has rested for too long       |            |          | over, behind a sleep if it says so   |
 * | it has paused, or is told to go on        |            |          | over, if it was only to be paused    |
 * | it is being halted, or was without power  | late       |          |                                      |
 * | the next job is sent                      |            |          | replaced, unless that one is refused |
 * | a frame is sent that may pass for a job   |            | replaced | replaced                             |
 *
 * The record of a frame also ends when the machine has taken the next job, unless the frame is unanswered.
 */
export class UnwantedWorks {
  /** By task; frames have none. */
  private readonly works = new Map<string, UnwantedWork>();
  /** A cancelled job of which nothing was known gets its record only as the machine goes on with it. */
  private readonly found = new FoundRest();

  get all(): readonly UnwantedWork[] {
    return this.known.filter(({ orderedBy }) => !orderedBy);
  }

  /** Also what waits for an answer. */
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
    const work = { kind, taskId, undo, state, isReplaced, age: measureAwake(NAMED_MS) };
    const before = this.get(work)?.undo ?? undo;
    if (byStrength.indexOf(before) > byStrength.indexOf(undo)) work.undo = before;
    this.remove(work);
    this.works.set(keyOf(work), work);
  }

  /** What the machine has no name for is left alone. */
  addNamed(taskId?: string): void {
    // One without an answer is taken back already.
    if (taskId && !this.hasJob(taskId)) this.add({ kind: 'job', taskId }, 'late', true);
  }

  /** It has come and gone, or the user wants it again. */
  remove(work: Work): void {
    this.works.get(keyOf(work))?.age.end();
    this.works.delete(keyOf(work));
  }

  /** Whatever is at work from now on is the next user's. */
  forget(): void {
    for (const work of this.known) this.remove(work);
    this.found.end();
  }

  /** The machine is found, or told to go on with whatever it has: if it is idle, it may only rest. */
  noteFound(): void {
    this.found.begin();
  }

  /** The user cancels as it is idle. Answers whether there may be a job. */
  cancelFound(): boolean {
    return this.found.cancel();
  }

  follow(state: string, taskId: string): void {
    if (this.found.follow(state)) this.add({ kind: 'job', taskId }, 'atWork');
  }

  /** The user has cancelled, or the machine has stopped: no job that was only to be paused goes on later. */
  stopInsteadOfPause(): void {
    for (const work of this.known) work.undo = 'stop';
  }

  /** The machine is told to begin something: that is wanted again. */
  noteOrder(order: Work): void {
    const before = this.works.get(keyOf(order));
    // Whoever has a held job go on means that one, also if the machine does so by itself.
    if (order.undo && before?.undo !== 'stop') this.remove(order);
    else if (before) before.orderedBy = order;
    // At rest the machine may have named no task.
    if (order.undo && !order.taskId) this.notePause();
    this.found.noteOrder(order);
  }

  /** A refused order takes no cancel back: the machine may still go on with the old one. */
  settleOrder(order: Work, isRefused: boolean): void {
    this.found.settleOrder(order, isRefused);
    const before = this.works.get(keyOf(order));
    if (before?.orderedBy !== order) return;
    if (isRefused) before.orderedBy = undefined;
    else this.remove(order);
  }

  /** The next job is on its way: what goes on without a name behind a rest is that one. The result is for its answer. */
  noteJob(taskId: string): (isTaken: boolean) => void {
    const replaced = this.all.filter((work) => work.kind === 'job' && isAtWork(work) && !work.isReplaced);
    for (const work of replaced) work.isReplaced = true;
    return (isTaken) => {
      if (isTaken) return this.allowFrame();
      for (const work of replaced) work.isReplaced = false;
      // The machine may have kept the name of the refused one for what it goes on with.
      if (replaced.some(({ undo }) => undo === 'stop')) this.addNamed(taskId);
    };
  }

  /** It has made room for the job, which a late report of it must not end. */
  private allowFrame(): void {
    const frame = { kind: 'frame' } as const;
    if (this.get(frame)?.state !== 'unanswered') this.remove(frame);
  }

  /** A frame is on its way that is told as a job without a task. The result is for one that was refused. */
  noteNamelessFrame(): () => void {
    const replaced = this.all.filter(
      ({ kind, state, isReplaced }) => kind === 'job' && state !== 'unanswered' && !isReplaced,
    );
    for (const work of replaced) work.isReplaced = true;
    return () => {
      for (const work of replaced) work.isReplaced = false;
    };
  }

  /** What is at work from now on was not meant by the stops before. */
  noteStop(works = this.known): void {
    for (const work of works) if (isAtWork(work) && this.works.get(keyOf(work)) === work) this.remove(work);
  }

  /** It was held, or is to go on: what begins behind that is wanted. */
  notePause(): void {
    for (const work of this.all) if (isAtWork(work) && work.undo === 'pause') this.remove(work);
  }

  /** None of its orders is still on its way. */
  noteRestart(): void {
    for (const work of this.known) noteAnswer(work);
  }

  /** The machine may still begin what it was ordered to. */
  get isAwaiting(): boolean {
    return this.all.some(({ state, age }) => state === 'unanswered' && age.elapsed < TAKEN_UP_MS);
  }

  /** A job was cancelled before the machine had named it: only without a name it is found again. */
  get hasNamelessCancel(): boolean {
    const cancelled = this.get({ kind: 'job', taskId: '' });
    return cancelled !== undefined && isMeant(cancelled, '');
  }

  /** The next step of the job is not wanted. What was cancelled before it may still be known. */
  isCancelled(taskId: string): boolean {
    return this.all.some(
      (work) => work.kind === 'job' && isAtWork(work) && work.undo === 'stop' && isMeant(work, taskId),
    );
  }

  /** What was cancelled may follow as the next step of a machine that rests. */
  mayFollow(isBetweenSteps: boolean): boolean {
    return (isBetweenSteps && this.known.some(isAtWork)) || this.found.isCancelled;
  }
}

export const isAtWork = ({ state }: UnwantedWork): boolean => state === 'atWork';

/** The order is on its way no more. */
export function noteAnswer(work: UnwantedWork): void {
  if (work.state === 'unanswered') work.state = 'late';
}

/** What the machine is to be told at the job of which it reports the state, or at the frame that it runs. */
export function haltOf({ kind, undo }: UnwantedWork, state: string, isFraming: boolean): Halt | undefined {
  if (kind === 'frame') return isFraming ? 'stop' : undefined;
  return halts[undo][state];
}

/** Without a name whatever the machine is at may be meant, for a while. */
export function isMeant({ kind, taskId, isReplaced, age }: UnwantedWork, taskAtWork: string): boolean {
  const isNamed = kind === 'job' && taskAtWork !== '';
  if (isNamed) return taskId === taskAtWork && age.elapsed < NAMED_MS;
  return !isReplaced && age.elapsed < NAMELESS_MS;
}

/** The machine may still name the job before its frame. */
const keyOf = ({ kind, taskId = '' }: Work) => (kind === 'frame' ? kind : `${kind} ${taskId}`);
