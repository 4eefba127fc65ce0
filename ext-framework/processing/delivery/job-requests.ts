import type { OrderKind } from '../../contract/orders';

/** What ends or pauses the machine's work. */
export type Halt = 'stop' | 'pause';

/**
 * What happens to withdrawn work that the machine begins all the same. A start without an answer is revoked: a job that
 * still waits is stopped, and a half burnt one is paused, as it can go on.
 */
export type Undo = Halt | 'revoke';

/** What a model tells of its machine, so that its jobs can be ordered and stopped whatever goes wrong. */
export interface JobRequests {
  /** The names of the requests in the model's API tables. */
  readonly stop: string;
  readonly pause: string;
  /** The request that ends a frame, if it is another one. */
  readonly stopFrame?: string;
  /**
   * Whether the machine has no job any more: it may confirm a stop and still go on, or take its job up again. Fails when the
   * machine doesn't tell.
   */
  isStopped?(): Promise<boolean>;
  /**
   * Whether the machine has paused: it may confirm a pause and burn on. `hasReported` tells whether it has reported its
   * state since the order.
   */
  isPaused(hasReported: boolean): Promise<boolean>;
  /** Brings the machine's state up to date, where the line has a question of its own for that. */
  askState?(): Promise<unknown>;
  /** The id of the task that the machine has last reported to be at work; empty while it is not known. */
  taskAtWork(): string;
  /** Whether the machine frames. For lines that report a frame like a job. */
  isFraming?(): boolean;
  /** Whether the machine has reported that it is idle in the middle of a job that is still shown as running. */
  isResting?(): boolean;
}

/** Something that a machine can work on. */
export interface Work {
  kind: OrderKind;
  /** The task by which the machine reports it. Frames have none. */
  taskId?: string;
  /** A stop by default. */
  undo?: Undo;
}

/**
 * For this long a machine may still begin an order that it has not answered. The time in which the phone sleeps doesn't
 * count.
 */
export const TAKEN_UP_MS = 30_000;

/** Work that the machine is told to begin. */
export interface Order extends Work {
  /** Aborts when the order is withdrawn or another takes its place. */
  signal: AbortSignal;
}

/**
 * Called when the machine may have the whole order. With `isAhead` the order is still to follow its program: then this fails
 * if the phone has slept since, as somebody may have a hand in the machine.
 */
export type OnWhole = (moment?: { isAhead: boolean }) => void;

/** For an order without a program: the machine has the whole of it at once. */
export const wholeAtOnce =
  <T>(send: () => Promise<T>) =>
  (onWhole: OnWhole): Promise<T> => {
    onWhole();
    return send();
  };
