import { pageState } from './page-state';
import { sleep, succeeds, withTimeout } from './timing';

interface Files {
  /** Also succeeds when there is no such file. */
  removeSync(path: string): Promise<unknown>;
  rename(path: string, newPath: string): Promise<unknown>;
}

/** Some phones answer false instead of failing. */
export function assertDone(answer: unknown): void {
  if (answer === false) throw new Error('the phone has not written the file');
}

/**
 * Writes or packs a file that others use as soon as it exists. When that fails, as on a full phone, the incomplete file is
 * removed.
 */
export async function writeWhole<T>(
  files: Pick<Files, 'removeSync'>,
  path: string,
  write: () => Promise<T>,
): Promise<T> {
  try {
    const answer = await write();
    assertDone(answer);
    return answer;
  } catch (error) {
    await files.removeSync(path).catch(() => undefined);
    throw error;
  }
}

/** The phone's kit may answer a moment before its file is there. */
const LATE_FILE_MS = 300;

/** For pictures that the phone's kit writes: a full phone may report success without writing. */
export async function assertWritten(
  files: { exists(path: string): Promise<boolean> },
  path: string,
): Promise<void> {
  if (await files.exists(path)) return;
  await sleep(LATE_FILE_MS);
  if (!(await files.exists(path))) throw new Error(`the phone has not written ${path}`);
}

/** Removes the old file first: a full phone may report success without writing, and the old data would pass for the new. */
export async function writeDataAnew(
  files: Pick<Files, 'removeSync'> & { writeData(path: string, data: unknown): Promise<unknown> },
  path: string,
  data: unknown,
): Promise<void> {
  await files.removeSync(path);
  await files.writeData(path, data);
}

const nextOf = (path: string) => `${path}.next`;

interface Turn {
  /** Settles when the next task may begin. */
  end(): Promise<void>;
}

/** Longer than any document takes. After this time the next task begins, even if the phone never answers. */
const TURN_MS = 10_000;
const lastTurns = pageState('file-turns', () => new Map<string, Turn>());

/** Runs the tasks for one file one after the other: two at once would remove what the other has written. */
export function inTurn<T>(path: string, task: () => Promise<T>): Promise<T> {
  const before = lastTurns.get(path);
  const begin = async () => {
    await before?.end();
    return { answer: task() };
  };
  const begun = begin();
  const turn: Turn = {
    async end() {
      const { answer } = await begun;
      await succeeds(withTimeout(answer, TURN_MS));
    },
  };
  lastTurns.set(path, turn);
  const leave = () => {
    if (lastTurns.get(path) === turn) lastTurns.delete(path);
  };
  const answer = begun.then((running) => running.answer);
  answer.then(leave, leave);
  return answer;
}

/** The newest save of each document. One that has run out of time may still finish, unless another save has begun since. */
const newestSaves = pageState('newest-saves', () => new Map<string, object>());

/** Writes a document anew. The old one stands until the new one is there as a whole, also when the app ends meanwhile. */
export function replaceWhole(
  files: Files,
  path: string,
  write: (path: string) => Promise<unknown>,
): Promise<void> {
  return inTurn(path, async () => {
    const next = nextOf(path);
    const save = {};
    newestSaves.set(path, save);
    const isNewest = () => newestSaves.get(path) === save;
    // A newer save may already be writing this file.
    const removeSync = async (part: string) => !isNewest() || files.removeSync(part);
    await writeWhole({ removeSync }, next, () => write(next));
    if (!isNewest()) throw new Error(`${path} has been saved anew meanwhile`);
    await files.removeSync(path);
    assertDone(await files.rename(next, path));
  });
}

interface KnownFiles extends Pick<Files, 'rename'> {
  /** Fails when the phone doesn't tell. */
  exists(path: string): Promise<boolean>;
  read2JSON(path: string): Promise<unknown>;
}

/**
 * Whether the JSON document is complete: an app that ends while it writes leaves half of it. Fails when the phone can't
 * tell.
 */
export async function isWholeJson(files: Pick<KnownFiles, 'read2JSON'>, path: string): Promise<boolean> {
  try {
    // Some phones answer null for a missing file.
    return (await files.read2JSON(path)) !== null;
  } catch (error) {
    if (error instanceof SyntaxError) return false;
    throw error;
  }
}

/**
 * Whether there is a complete JSON document. Half of one, as an app leaves it that ends while it writes, counts as missing.
 * One that can't be read right now counts as complete, and after one empty answer the phone is asked again.
 */
export async function hasWholeJson(
  files: Pick<KnownFiles, 'exists' | 'read2JSON'>,
  path: string,
): Promise<boolean> {
  const isWhole = () => isWholeJson(files, path).catch(() => true);
  return (await files.exists(path)) && ((await isWhole()) || isWhole());
}

/**
 * As `replaceWhole`, for data that the user has only once: also checks the result, as a full phone may report success for an
 * empty or missing file.
 */
export async function replaceWholeJson(
  files: Files & KnownFiles,
  path: string,
  write: (path: string) => Promise<unknown>,
): Promise<void> {
  // If the last save could not rename its file, that is the only copy, and this save would write over it.
  await succeeds(hasWhole(files, path));
  await replaceWhole(files, path, async (part) => {
    assertDone(await write(part));
    return isWholeJson(files, part);
  });
}

/**
 * Whether a JSON document written by `replaceWhole` is there. If the app ended after it had removed the old file and before
 * it could rename the new one, the new one is renamed now.
 */
export function hasWhole(files: KnownFiles, path: string): Promise<boolean> {
  return inTurn(path, async () => {
    if (await files.exists(path)) return true;
    const next = nextOf(path);
    if (!(await files.exists(next)) || !(await isWholeJson(files, next))) return false;
    assertDone(await files.rename(next, path));
    return true;
  });
}
