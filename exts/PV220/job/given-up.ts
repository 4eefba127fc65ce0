import { startLimit } from '@/common/timing';

/** How long the phone's work may go on after a cancel. It can't be told to end, and must not write into the next print. */
const LEFT_MS = 600_000;

/**
 * Settles as the phone's work does, which takes hours for some prints. After a cancel, the work is given up in the end: a
 * lost answer would keep all other prints waiting.
 */
export async function untilGivenUp<T>(work: Promise<T>, ordered?: AbortSignal): Promise<T> {
  let stopLimit = () => {};
  let leave = () => {};
  const givenUp = new Promise<never>((_, reject) => {
    leave = () => {
      stopLimit = startLimit(LEFT_MS, () => reject(ordered?.reason));
    };
  });
  if (ordered?.aborted) leave();
  else ordered?.addEventListener('abort', leave);
  try {
    return await Promise.race([work, givenUp]);
  } finally {
    ordered?.removeEventListener('abort', leave);
    stopLimit();
  }
}
