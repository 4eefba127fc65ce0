import { withTimeout } from './timing';

/** A large project takes a second. No job waits much longer for a phone that doesn't answer. */
const SUM_MS = 5000;

interface Files {
  calculateMd5(path: string): Promise<string>;
}

interface Making<T> {
  make(): Promise<T>;
  /** Of the order that it is made for. */
  ordered?: AbortSignal;
}

/**
 * For what is made of a project that the phone may save late: it would be made as it was before, or half of it. It is made
 * anew then, once: a phone that saves without end must not keep it from being made.
 */
export async function makeAsSaved<T>(files: Files, path: string, { make, ordered }: Making<T>): Promise<T> {
  const readSum = async () => {
    try {
      return await withTimeout(files.calculateMd5(path), SUM_MS);
    } catch {
      return undefined;
    }
  };
  const before = await readSum();
  // It may have been cancelled while it waited for its turn: the next one need not wait for it.
  ordered?.throwIfAborted();
  const making = make();
  await making.catch(() => undefined);
  if (!before || ordered?.aborted) return making;
  const now = await readSum();
  return !now || now === before || ordered?.aborted ? making : make();
}
