import { pageState } from './page-state';
import { succeeds, withTimeout } from './timing';

interface Files {
  /** A file that is not there counts as removed. */
  removeSync(path: string): Promise<unknown>;
  rename(path: string, newPath: string): Promise<unknown>;
}

/** Some phones don't fail, they answer that it was not done. */
export function assertDone(answer: unknown): void {
  if (answer === false) throw new Error('the phone has not written the file');
}

/**
 * Writes or packs a file that counts as soon as it is there: when that fails, as on a full phone, half of it does not
 * stay.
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

/** Without the old file, which would pass for the new one: a full phone may call written what it has not kept. */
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
  /** For the next one: settles when it may begin. */
  end(): Promise<void>;
}

/** Longer than any document takes. A phone that never answers must not keep it from everybody for good. */
const TURN_MS = 10_000;
const lastTurns = pageState('file-turns', () => new Map<string, Turn>());

/** Two at once would take away what each other has written. */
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

/** By document. One whose turn is over still counts until the next one begins: somebody may only have read meanwhile. */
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
    // By now it may be what a newer one has written there.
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

/** An app that ends while it writes a JSON document leaves the half. Fails when the phone can't tell. */
export async function isWholeJson(files: Pick<KnownFiles, 'read2JSON'>, path: string): Promise<boolean> {
  try {
    // So some phones answer for a missing one.
    return (await files.read2JSON(path)) !== null;
  } catch (error) {
    if (error instanceof SyntaxError) return false;
    throw error;
  }
}

/**
 * Half a JSON document, as an ended app or a phone without power leaves it, counts as missing. One that can't be read
 * now may be whole all the same, also behind one empty answer.
 */
export async function hasWholeJson(
  files: Pick<KnownFiles, 'exists' | 'read2JSON'>,
  path: string,
): Promise<boolean> {
  const isWhole = () => isWholeJson(files, path).catch(() => true);
  return (await files.exists(path)) && ((await isWhole()) || isWhole());
}

/** `replaceWhole` for what the user has only once: a full phone may call written what is empty or missing. */
export const replaceWholeJson = (
  files: Files & Pick<KnownFiles, 'read2JSON'>,
  path: string,
  write: (path: string) => Promise<unknown>,
): Promise<void> =>
  replaceWhole(files, path, async (part) => {
    assertDone(await write(part));
    return isWholeJson(files, part);
  });

/**
 * Whether a JSON document that is written by `replaceWhole` is there. When the app has ended in the moment between the
 * old one and the new one, the new one gets its name now.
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
