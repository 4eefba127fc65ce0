import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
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

export interface UnwantedWork extends Work {
  undo: Undo;
  age: AwakeTime;
  /** Ordered without an answer, so the machine may still begin it. */
  isAwaited: boolean;
  /** The machine was at it when a stop got no answer: the next confirmed one has ended it. */
  isAtWork: boolean;
  /** Something else has taken its place: what the machine has no name for is not it. */
  isReplaced?: boolean;
}

/** What the machine is halted at as soon as it tells of it. */
export class UnwantedWorks {
  /** By task; frames have none. */
  private readonly works = new Map<string, UnwantedWork>();

  get all(): readonly UnwantedWork[] {
    return [...this.works.values()];
  }

  get(work: Work): UnwantedWork | undefined {
    return this.works.get(keyOf(work));
  }

  add({ kind, taskId, undo = 'stop' }: Work, marks: Omit<UnwantedWork, keyof Work | 'age'>): void {
    const work = { kind, taskId, undo, ...marks, age: measureAwake(NAMED_MS) };
    const before = this.get(work)?.undo ?? undo;
    if (byStrength.indexOf(before) > byStrength.indexOf(undo)) work.undo = before;
    this.remove(work);
    this.works.set(keyOf(work), work);
  }

  /** It has come and gone, or the user wants it again. */
  remove(work: Work): void {
    this.get(work)?.age.end();
    this.works.delete(keyOf(work));
  }

  /** The machine may still begin what it was ordered to. */
  get isAwaiting(): boolean {
    return this.all.some(({ isAwaited, age }) => isAwaited && age.elapsed < TAKEN_UP_MS);
  }

  /** What the machine is to be told at the job of which it reports the state, or at the frame that it runs. */
  haltOf({ kind, undo }: UnwantedWork, state: string, isFraming: boolean): Halt | undefined {
    if (kind === 'frame') return isFraming ? 'stop' : undefined;
    return halts[undo][state];
  }

  /** Without a name whatever the machine is at may be meant, for a while. */
  isMeant({ kind, taskId, isReplaced, age }: UnwantedWork, taskAtWork: string): boolean {
    const isNamed = kind === 'job' && taskAtWork !== '';
    if (isNamed) return taskId === taskAtWork && age.elapsed < NAMED_MS;
    return !isReplaced && age.elapsed < NAMELESS_MS;
  }
}

/** The machine may still name the job before its frame. */
const keyOf = ({ kind, taskId = '' }: Work) => (kind === 'frame' ? kind : `${kind} ${taskId}`);
