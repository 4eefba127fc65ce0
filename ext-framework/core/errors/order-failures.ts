import { isBusinessError } from '@/common/business-error';
import { isRecord } from '@/common/records';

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
