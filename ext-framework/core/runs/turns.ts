import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';
import type { Activity } from '../../contract/device-api';
import { CommonError, raiseCommonError } from '../checks/common-error';

/**
 * What happens when the activity of a row is to begin while one of its columns is under way: it waits for that, or runs
 * beside it. All other combinations are refused.
 */
const meetings: Readonly<Record<Activity, Partial<Record<Activity, 'waits' | 'beside'>>>> = {
  move: { move: 'waits', feed: 'beside' },
  make: { move: 'waits', feed: 'beside' },
  care: { move: 'waits', feed: 'beside' },
  feed: { move: 'beside', make: 'beside', care: 'beside', feed: 'beside' },
  update: { move: 'waits', install: 'beside' },
  install: {},
  reset: {},
};

/** What moves the head. */
export const isHeadWork = (activity: Activity): boolean => activity === 'move' || activity === 'care';

export interface TurnOptions {
  /** The turn that this one is a part of: nothing refuses it then. */
  within?: Turn;
  /** The caller awaits `comes()`, so this turn waits where it would be refused otherwise. */
  waits?: boolean;
  /** Turns with the same queue name follow each other, such as frames that the user changes one after the other. */
  queue?: string;
}

/** Something that the machine is doing. */
interface Work {
  readonly does: readonly Activity[];
  readonly queue?: string;
  readonly over?: Promise<unknown>;
}

interface TurnPlace extends Pick<TurnOptions, 'within' | 'queue'> {
  before: readonly Work[];
  leave(turn: Turn): void;
  /** Looks for a sleep of the phone that is only just over. */
  look(): void;
}

/** One piece of work of the machine, from the moment it is wanted until it is done. */
export class Turn implements Work {
  /** Settles when the turn and all its parts have ended. */
  readonly over: Promise<unknown>;
  /** Earlier work comes first. */
  isWaiting = false;
  /** The machine has received an order of this turn. */
  hasBegun = false;
  private isOld: boolean;
  private settle!: (end: Promise<unknown>) => void;
  private readonly parts: Promise<unknown>[] = [];

  constructor(
    readonly does: readonly Activity[],
    private readonly place: TurnPlace,
  ) {
    this.over = new Promise((resolve) => {
      this.settle = resolve;
    });
    place.within?.parts.push(this.over);
    this.isOld = place.within?.hasSlept ?? false;
  }

  /**
   * The phone has slept since this turn, or the one that it is a part of, began. Somebody may have a hand in the machine by
   * now.
   */
  get hasSlept(): boolean {
    this.place.look();
    return this.isOld;
  }
  /** As `hasSlept`, while the machine has not received any order of this turn. */
  get hasLapsed(): boolean {
    return !this.hasBegun && this.hasSlept;
  }
  noteSleep(): void {
    this.isOld = true;
  }

  get queue(): string | undefined {
    return this.place.queue;
  }

  /** Settles when the work is over that this turn has to wait for. Fails as soon as the signal aborts. */
  async comes(signal: AbortSignal): Promise<void> {
    const waiting = new AbortController();
    const isAborted = new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve(), { signal: waiting.signal });
    });
    if (!signal.aborted) {
      this.isWaiting = true;
      await Promise.race([Promise.all(this.place.before.map(({ over }) => over)), isAborted]);
      this.isWaiting = false;
    }
    waiting.abort();
    signal.throwIfAborted();
  }

  readonly end = (): void => {
    this.place.leave(this);
    this.settle(Promise.all(this.parts));
  };
}

/**
 * What this app has one machine do. Every order that makes a machine act belongs to a turn: a new one, or one that is under
 * way. Stops, questions and settings need none.
 */
export class Turns {
  /** How many turns there have been. */
  count = 0;
  private readonly underWay = new Set<Turn>();
  private readonly followed: (() => Work | undefined)[] = [];
  private watch?: SleepWatch;

  /** For what is under way without a turn, such as a print that this phone still sends. */
  follow(activity: Activity, isUnderWay: () => boolean): void {
    this.followed.push(() => (isUnderWay() ? { does: [activity] } : undefined));
  }

  private get present(): Work[] {
    return [...this.underWay, ...this.followed.flatMap((find) => find() ?? [])];
  }

  isAt(activity: Activity): boolean {
    return this.present.some(({ does }) => does.includes(activity));
  }

  /** The phone has slept during something that this app has the machine do. */
  get hasSlept(): boolean {
    return [...this.underWay].some((turn) => turn.hasSlept);
  }

  /**
   * The phone has slept while the head was moving on somebody's order, and the remaining moves would surprise whoever stands
   * at the machine. Work that is more than moves, such as a calibration, goes on once it has begun.
   */
  get haveMovesLapsed(): boolean {
    const works = [...this.underWay].filter((turn) => !turn.isWaiting && turn.does.some(isHeadWork));
    const isMove = ({ does }: Turn) => does.every((activity) => activity === 'move');
    return works.length > 0 && works.every((turn) => turn.hasLapsed || (isMove(turn) && turn.hasSlept));
  }

  /** To be called right before each order: marks the turns that it belongs to as begun. */
  noteOrder(activity: Activity): void {
    for (const turn of this.underWay) turn.hasBegun ||= !turn.isWaiting && turn.does.includes(activity);
  }

  private noteSleep(): void {
    for (const turn of this.underWay) turn.noteSleep();
  }

  private leave(turn: Turn): void {
    this.underWay.delete(turn);
    if (this.underWay.size > 0) return;
    this.watch?.end();
    this.watch = undefined;
  }

  /** Fails while the machine does something that refuses the new activity. */
  begin(does: Activity | readonly Activity[], options: TurnOptions = {}): Turn {
    const { within, queue } = options;
    this.watch?.check();
    const activities = [does].flat();
    const before = within ? [] : this.present.filter((work) => isAfter(activities, options, work));
    const turn = new Turn(activities, {
      within,
      queue,
      before,
      leave: (ended) => this.leave(ended),
      look: () => this.watch?.check(),
    });
    this.underWay.add(turn);
    this.count++;
    this.watch ??= watchForSleep(() => this.noteSleep());
    return turn;
  }
}

/** Whether the new turn has to wait for the other work. Fails when that refuses it. */
function isAfter(activities: readonly Activity[], { waits, queue }: TurnOptions, other: Work): boolean {
  if (queue && queue === other.queue) return true;
  const { does } = other;
  const found = activities.flatMap((activity) => does.map((present) => meetings[activity][present]));
  const isRefused = found.some((meeting) => meeting === undefined || (meeting === 'waits' && !waits));
  if (!isRefused) return found.includes('waits');
  const isUpdate = does.includes('update') || does.includes('install');
  return raiseCommonError(isUpdate ? CommonError.FIRMWARE_UPGRADING : CommonError.BUSY);
}
