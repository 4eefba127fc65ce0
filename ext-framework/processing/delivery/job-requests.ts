import { isBusinessError } from '@/common/business-error';
import { isRecord } from '@/common/records';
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

/** The machine did not get the whole order, so it has nothing to begin. */
export class NotOrderedError extends Error {
  override readonly name = 'NotOrderedError';
}

/** Machines refuse with their reply, a plain record; other failures leave open what they do. */
export function isRefusal(failure: unknown): boolean {
  return isRecord(failure) && typeof failure.code !== 'string';
}

/** Also one that has come through the cloud, which may have refused by itself: the machine's state tells. */
export const mayBeRefusal = (failure: unknown): boolean =>
  isRefusal(failure) || (failure instanceof Error && mayBeRefusal(failure.cause));

/** The app has found no way to the machine, and says so by a code of its own. */
export function isNotSent(failure: unknown): boolean {
  return isBusinessError(failure) || (isRecord(failure) && typeof failure.code === 'string');
}

/** The machine won't begin later either. */
export function isNotTaken(failure: unknown): boolean {
  return failure instanceof NotOrderedError || isRefusal(failure) || isNotSent(failure);
}

/** An order or a stop to which the machine has given no answer. */
export class UnansweredError extends Error {
  override readonly name = 'UnansweredError';

  constructor(cause: unknown) {
    super('the machine has not confirmed it: it may still start or go on', { cause });
  }
}

/** What to tell of an order that has failed, where the machine may still take it up. */
export const orderFailure = (error: unknown): unknown =>
  isNotTaken(error) ? error : new UnansweredError(error);
