import { createTaggedLogger } from './log';

const log = createTaggedLogger('[safe-call]');

/** Calls the function, if there is one. If it throws, the error is logged and the result is undefined. */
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
