import { createTaggedLogger } from './log';

const log = createTaggedLogger('[safe-call]');

/** Calls the function when there is one; what it throws is logged and gives nothing. */
export function safeCall<A extends unknown[], R>(
  work: ((...args: A) => R) | null | undefined,
  ...args: A
): R | undefined {
  try {
    return work?.(...args);
  } catch (error) {
    log.warn('ignore failed function call', error);
    return undefined;
  }
}
