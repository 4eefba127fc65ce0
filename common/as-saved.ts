import { pageState } from './page-state';
import { withTimeout } from './timing';

/** The checksum of a large project takes a second. A job must not wait much longer for a phone that doesn't answer. */
const SUM_MS = 5000;

interface Files {
  calculateMd5(path: string): Promise<string>;
}

interface Making<T> {
  make(): Promise<T>;
  /** Aborts when the order for this is withdrawn. */
  ordered?: AbortSignal;
  /** All of the project is read at the start: what is saved for another machine later does no harm. */
  isReadFirst?: boolean;
}

const listeners = () => pageState('machine-turns', () => new Set<() => void>());

/** To be called when the user turns to another machine: the phone may then save the project for that one in the same file. */
export function noteMachineTurn(): void {
  for (const hear of listeners()) hear();
}

/**
 * Makes something from a project file that the phone may still be saving, and makes it again if the file has changed
 * meanwhile. Only once more: a phone that saves again and again must not hold it up for good. Fails when the file may have
 * been read as it was saved for another machine.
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
  // The order may have been cancelled by now: then the next one in the queue need not wait for this.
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
  /** The checksum of what was last saved for this machine. */
  const own = atTurn ? ((await atTurn) ?? before) : now;
  if (own === now) return own === before ? making : make();
  if (isReadFirst && own === before) return making;
  throw new Error('The project has given way to that of another machine.');
}
