import { startLimit } from '@/common/timing';

/** Behind a cancel. The phone can't be told to end, and what it still writes must not come into the next print. */
const LEFT_MS = 600_000;

/**
 * Settles as the phone's work does, which takes hours for some prints. Once it is cancelled it is given up in the end: an
 * answer that got lost would keep all other prints waiting.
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
