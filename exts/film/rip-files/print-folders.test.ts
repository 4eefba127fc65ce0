/*
 * Runs PrintFolder against phone files held in a map, to check which print it offers again after a
 * failure. The first test lets the removal of the older print fail, the second stops a note
 * halfway through its writing. Both go through keepPrinted and then read back what a later print
 * would rely on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakePrinter } from '../fake-printer';
import { PrintFolder } from './print-folders';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a repeated print never uses the files of an older one when the phone could not keep the last', async () => {
  const contents = new Map<string, unknown>();
  // Folders have no entry of their own: one exists as long as a path below it does.
  const below = (path: string) => [...contents.keys()].filter((name) => name.startsWith(`${path}/`));
  const fileHelper = {
    exists: async (path: string) => contents.has(path) || below(path).length > 0,
    removeSync: vi.fn(async (path: string) => {
      for (const name of [path, ...below(path)]) contents.delete(name);
    }),
    rename: async (path: string, newPath: string) => void contents.set(newPath, contents.get(path)),
    writeJSON: async (path: string, data: unknown) => void contents.set(path, data),
    read2JSON: async (path: string) => contents.get(path),
    readdirSync: async (path: string) => below(path),
    copy: async (path: string, newPath: string) => void contents.set(newPath, contents.get(path)),
  };
  const { ext } = createFakePrinter();
  Object.defineProperty(ext, 'fileHelper', { value: fileHelper });
  const folder = new PrintFolder(ext);
  const parameters = (place: string) => `${place}/prn_param.json`;
  // The times must differ, as takeUpPrinted compares the noted time with the one in the kept
  // parameters.
  const [one, other] = [{ time: '1' }, { time: '2' }];
  contents.set(parameters(folder.prepared), one);
  await folder.keepPrinted();
  expect(contents.get(parameters(await folder.takeUpPrinted()))).toBe(one);

  contents.set(parameters(folder.prepared), other);
  // Hits the removal of the printed folder, so the copy is never reached: the files there still
  // have time 1, while the note gets time 2.
  fileHelper.removeSync.mockRejectedValueOnce(new Error('timeout'));
  await expect(folder.keepPrinted()).rejects.toThrow('timeout');
  await expect(folder.takeUpPrinted()).rejects.toThrow();
  // It must not be printed again after a restart of the app, either.
  await expect(new PrintFolder(ext).takeUpPrinted()).rejects.toThrow();
  // The rejection was for one call only, so this removal succeeds and the copy replaces the older
  // print.
  await folder.keepPrinted();
  expect(contents.get(parameters(await folder.takeUpPrinted()))).toBe(other);
});

test('when the app ends while it notes the film of a print, the note before stays readable', async () => {
  const contents = new Map<string, string>();
  const fileHelper = {
    exists: async (path: string) => contents.has(path),
    removeSync: async (path: string) => void contents.delete(path),
    rename: async (path: string, newPath: string) => {
      contents.set(newPath, contents.get(path)!);
      contents.delete(path);
    },
    writeJSON: async (path: string, data: unknown) => void contents.set(path, JSON.stringify(data)),
    read2JSON: async (path: string) => JSON.parse(contents.get(path)!),
  };
  const { ext } = createFakePrinter();
  Object.defineProperty(ext, 'fileHelper', { value: fileHelper });
  const folder = new PrintFolder(ext);
  await folder.keepPrinted(1);
  // Half a note is written and the promise never settles, as when the app ends there.
  fileHelper.writeJSON = (path) => {
    contents.set(path, '{"mate');
    return new Promise(() => undefined);
  };
  void folder.keepPrinted(2);
  // Not awaited yet, because waits on the fake clock end only when the test advances it.
  const film = folder.readFilm();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await film).toBe(1);
});
