import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakePrinter } from '../fake-printer';
import { PrintFolder } from './print-folders';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('an app that ends while it notes the film of a print leaves the note before', async () => {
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
  fileHelper.writeJSON = (path) => {
    contents.set(path, '{"mate');
    return new Promise(() => undefined);
  };
  void folder.keepPrinted(2);
  const film = folder.readFilm();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await film).toBe(1);
});
