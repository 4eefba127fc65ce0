import { pageState } from './page-state';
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
  /** All of the project is read at the start: what is saved for another machine later does no harm. */
  isReadFirst?: boolean;
}

const listeners = () => pageState('machine-turns', () => new Set<() => void>());

/** Another machine becomes the current one: the phone may save the project for that in the same file. */
export function noteMachineTurn(): void {
  for (const hear of listeners()) hear();
}

/**
 * For what is made of a project that the phone may save late: it would be made as it was before, or half of it. It is made
 * anew then, once: a phone that saves without end must not keep it from being made. What is saved after the user has turned
 * to another machine is for that one.
 */
export async function makeAsSaved<T>(
  files: Files,
  path: string,
  { make, ordered, isReadFirst = false }: Making<T>,
): Promise<T> {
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
  let atTurn: Promise<string | undefined> | undefined;
  const hear = () => {
    atTurn ??= readSum();
  };
  listeners().add(hear);
  const making = make();
  await making.catch(() => undefined);
  listeners().delete(hear);
  if (!before || ordered?.aborted) return making;
  const now = await readSum();
  if (!now || ordered?.aborted) return making;
  /** The last that was saved for the machine itself. */
  const own = atTurn ? ((await atTurn) ?? before) : now;
  if (own === now) return own === before ? making : make();
  if (isReadFirst && own === before) return making;
  throw new Error('The project has given way to that of another machine.');
}
