import type { OrderKind } from '../../contract/orders';

/** What ends or holds the machine's work. */
export type Halt = 'stop' | 'pause';

/**
 * What becomes of work that the machine begins all the same. A start without an answer is revoked: what still waits is
 * stopped, and what is half burnt is paused, since it can go on.
 */
export type Undo = Halt | 'revoke';

/** What a model tells of its machine, so that its jobs can be ordered and stopped whatever goes wrong. */
export interface JobRequests {
  /** The names of the requests in the model's API tables. */
  readonly stop: string;
  readonly pause: string;
  /** What ends a frame, where that is another request. */
  readonly stopFrame?: string;
  /**
   * Whether the machine has no job any more: it may answer a stop and go on, or take up its job behind it. Fails when
   * the machine does not tell.
   */
  isStopped?(): Promise<boolean>;
  /**
   * Whether the machine has left off: it may answer a pause and burn on. It is told whether the machine has reported its
   * state since the order.
   */
  isPaused?(hasReported: boolean): Promise<boolean>;
  /** Brings the machine's state up to date, where the line has a question of its own for that. */
  askState?(): Promise<unknown>;
  /** The id of the task that the machine has last reported to be at work; empty while it is not known. */
  taskAtWork(): string;
  /** Whether the machine frames, where it reports a frame as it does a job. */
  isFraming?(): boolean;
  /** Whether it has told to be idle in the middle of a job that is still shown as going on. */
  isResting?(): boolean;
}

/** What a machine can be at. */
export interface Work {
  kind: OrderKind;
  /** By which the machine reports it. Frames have none. */
  taskId?: string;
  /** A stop by default. */
  undo?: Undo;
}

/** Work that the machine is told to begin. */
export interface Order extends Work {
  /** Aborts when the order is withdrawn or another takes its place. */
  signal: AbortSignal;
}

/**
 * Says that the machine may have the whole order. Ahead of one that follows its program it fails when the phone has slept
 * over that: by now somebody may have a hand in the machine.
 */
export type OnWhole = (moment?: { isAhead: boolean }) => void;

/** For an order without a program: the machine has the whole of it at once. */
export const wholeAtOnce =
  <T>(send: () => Promise<T>) =>
  (onWhole: OnWhole): Promise<T> => {
    onWhole();
    return send();
  };
