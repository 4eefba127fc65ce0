/*
 * Plays saves and reads of one document against each other on a phone that is only a map in
 * memory. Each request takes a turn of the event loop, so tasks can get between the steps of a
 * save as they would on a real phone. Most tests start a save, let a reader or a second save come
 * in, and compare the whole map at the end, which also shows a `.next` file left behind. Where
 * time limits matter, the clock is faked and moved by hand.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from './timing';
import { assertWritten, hasWhole, replaceWhole, replaceWholeJson } from './whole-file';

/** A phone that needs time for each request. */
function createFiles() {
  const contents = new Map([['sets.json', 'old']]);
  // The change is made after the wait, not at the call, so whatever runs meanwhile still sees the
  // old contents.
  const after = async <T>(act: () => T) => {
    await new Promise((resolve) => setImmediate(resolve));
    return act();
  };
  return {
    contents,
    exists: (path: string) => after(() => contents.has(path)),
    // Never null and never a `SyntaxError`, so `isWholeJson` takes any content for complete. These
    // tests turn on which files exist.
    read2JSON: (path: string) => after(() => JSON.stringify(contents.get(path))),
    write: (path: string, text: string) => after(() => void contents.set(path, text)),
    removeSync: (path: string) => after(() => void contents.delete(path)),
    rename: (path: string, newPath: string) =>
      after(() => {
        const text = contents.get(path);
        // `assertDone` turns this false into a failure of the save.
        if (text === undefined) return false;
        contents.delete(path);
        contents.set(newPath, text);
        return true;
      }),
  };
}

test.each([0, 1, 2, 3, 4])(
  'a document that is saved again while it is being read is not lost (%i steps later)',
  async (steps) => {
    const files = createFiles();
    const save = (text: string) => replaceWhole(files, 'sets.json', (part) => files.write(part, text));
    const first = save('first');
    // Each call takes one turn, so the reader arrives at a different step of the first save: its
    // write, the removal of the old file, the renaming, or after its end. Between removal and
    // renaming `sets.json` is missing, and only waiting for its turn keeps the reader from seeing
    // that.
    for (let step = 0; step < steps; step++) await files.exists('');
    const isThere = hasWhole(files, 'sets.json');
    await Promise.all([first, save('second')]);
    expect(await isThere).toBe(true);
    expect([...files.contents]).toEqual([['sets.json', 'second']]);
  },
);

test('the host and an extension, each with a copy of this module, save one after the other', async () => {
  // The query makes the module load a second time, with its own variables. The saves can only
  // queue behind each other through the map that both copies get from `pageState`.
  const copy = './whole-file.ts?copy';
  const other: typeof import('./whole-file') = await import(/* @vite-ignore */ copy);
  const files = createFiles();
  const save = (by: typeof other.replaceWhole, text: string) =>
    by(files, 'sets.json', (part) => files.write(part, text));
  const first = save(replaceWhole, 'first');
  for (let step = 0; step < 2; step++) await files.exists('');
  await Promise.allSettled([first, save(other.replaceWhole, 'second')]);
  expect([...files.contents]).toEqual([['sets.json', 'second']]);
});

test('a document can be read again when the phone never answers its last save', async () => {
  // `setImmediate` stays real, as the phone of `createFiles` answers by it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const files = createFiles();
  void replaceWhole(files, 'sets.json', () => new Promise(() => undefined));
  const isThere = hasWhole(files, 'sets.json');
  // Equals `TURN_MS`: the reader stops waiting for the save and begins its own turn.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await isThere).toBe(true);
});

test.each([
  ['nobody waits for', false],
  ['a reader waits for', true],
])('a slow save that %s is completed', async (_, hasReader) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const files = createFiles();
  const saved = replaceWhole(files, 'sets.json', async (path) => {
    await sleep(20_000);
    await files.write(path, 'new');
  });
  const isThere = hasReader && hasWhole(files, 'sets.json');
  // The reader begins after 10 s, while the save still runs. It makes no entry in `newestSaves`,
  // so the save is still the newest at 20 s and may rename its file.
  await vi.advanceTimersByTimeAsync(20_000);
  await Promise.all([isThere, saved]);
  expect([...files.contents]).toEqual([['sets.json', 'new']]);
});

test('a save that is answered too late does not replace newer ones, and those are made one after the other', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const files = createFiles();
  let answer = () => {};
  const slowly = () =>
    new Promise<void>((resolve) => {
      answer = resolve;
    });
  // The expectation is attached at once, so that the rejection is handled whenever it comes.
  const late = expect(replaceWhole(files, 'sets.json', slowly)).rejects.toThrow();
  const saves = ['second', 'third'].map((content) =>
    replaceWhole(files, 'sets.json', (path) => files.write(path, content)),
  );
  await vi.advanceTimersByTimeAsync(10_000);
  await Promise.all(saves);
  // The second and third save are done by now. The late one finds that it is no longer the newest,
  // so it fails before it removes or renames anything.
  answer();
  await late;
  expect([...files.contents]).toEqual([['sets.json', 'third']]);
});

test('a save that fails too late loses neither the next one nor the old document', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const files = createFiles();
  const late = replaceWhole(files, 'sets.json', async () => {
    await sleep(20_000);
    throw new Error('no answer');
  });
  // Begins at 10 s, when the turn of the first save runs out, and ends at 21 s. The first fails at
  // 20 s, while `sets.json.next` already holds the new text. Its cleanup must leave that file
  // alone, as it now belongs to this save.
  const saved = replaceWhole(files, 'sets.json', async (path) => {
    files.contents.set(path, 'new');
    await sleep(11_000);
  });
  const ends = Promise.allSettled([late, saved]);
  await vi.advanceTimersByTimeAsync(21_000);
  await ends;
  expect([...files.contents]).toEqual([['sets.json', 'new']]);
});

test('a document outlives two saves that fail one after the other, the first when it is renamed', async () => {
  const files = createFiles();
  vi.spyOn(files, 'rename').mockResolvedValueOnce(false);
  const first = replaceWholeJson(files, 'sets.json', (path) => files.write(path, 'first'));
  await expect(first).rejects.toThrow();
  // The first save removed the old file but could not rename its own, so `sets.json.next` is the
  // only copy. This save first has `hasWhole` rename it. Otherwise the cleanup after the failed
  // write would delete it.
  await expect(replaceWholeJson(files, 'sets.json', async () => false)).rejects.toThrow();
  expect([...files.contents]).toEqual([['sets.json', 'first']]);
});

test('a picture that appears only after the answer of the kit counts as written', async () => {
  const files = createFiles();
  // 50 ms is too late for the first look, but within the 300 ms before the second.
  setTimeout(() => files.contents.set('photo.jpg', 'photo'), 50);
  await assertWritten(files, 'photo.jpg');
});
