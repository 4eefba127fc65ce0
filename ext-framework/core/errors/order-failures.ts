import { isBusinessError } from '@/common/business-error';
import { isRecord } from '@/common/records';

/** The machine did not get the whole order, so it won't begin anything. */
export class NotOrderedError extends Error {
  override readonly name = 'NotOrderedError';
}

/** Machines refuse by their reply, which is a plain record. After other failures it isn't known what the machine does. */
export function isRefusal(failure: unknown): boolean {
  return isRecord(failure) && typeof failure.code !== 'string';
}

/**
 * Also true for a refusal that came through the cloud. The cloud may have refused by itself, so only the machine's state
 * shows what it does.
 */
export const mayBeRefusal = (failure: unknown): boolean =>
  isRefusal(failure) || (failure instanceof Error && mayBeRefusal(failure.cause));

/** The app has found no way to send the request, and has thrown a code of its own. */
export function isNotSent(failure: unknown): boolean {
  return isBusinessError(failure) || (isRecord(failure) && typeof failure.code === 'string');
}

/** The machine has not taken the order, and won't begin later. */
export function isNotTaken(failure: unknown): boolean {
  return failure instanceof NotOrderedError || isRefusal(failure) || isNotSent(failure);
}

/** An order or a stop that the machine has not answered. */
export class UnansweredError extends Error {
  override readonly name = 'UnansweredError';

  constructor(cause: unknown) {
    super('the machine has not confirmed it: it may still start or go on', { cause });
  }
}

/** The error for an order that has failed: marks those that the machine may still carry out. */
export const orderFailure = (error: unknown): unknown =>
  isNotTaken(error) ? error : new UnansweredError(error);
