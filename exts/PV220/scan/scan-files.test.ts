/*
 * Runs the real FileStorage and ConfigManager against a phone that is just a Map from path to
 * content. The tests cover which paths may be deleted, how folders are told from files, and how
 * changed parameters are gathered into one write. Timers are faked, so the promises of such a
 * write settle only once the test has run the timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConfigManager } from './config-manager';
import { FileStorage } from './file-storage';

const ROOT = '/app/temp_project/cisScanRes';

function createPhone() {
  const files = new Map<string, unknown>();
  const removed: string[] = [];
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    // The map holds plain values, so they are turned into JSON bytes here, as a file would give
    // them.
    read2Buffer: async (path: string) => new TextEncoder().encode(JSON.stringify(files.get(path))),
    writeJson: vi.fn(async (path: string, value: unknown) => void files.set(path, structuredClone(value))),
    async remove(path: string) {
      files.delete(path);
      removed.push(path);
    },
    // Unlike the other helpers, this one gets its path without the leading /app/, so the prefix is
    // put back before the lookup.
    statFile: async (path: string) => ({ isDirectory: () => files.get(`/app/${path}`) === 'folder' }),
    readdirSync: vi.fn(),
  };
  const log = vi.fn();
  const ext = {
    basePath: '/app',
    cisScanResPath: ROOT,
    fileHelper,
    logInfo: log,
    logWarn: log,
    logError: log,
  };
  return { storage: new FileStorage(ext as never), fileHelper, files, removed };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('only what lies below the folder for scans is deleted', async () => {
  const { storage, files, removed } = createPhone();
  // Some of these begin with the folder's path and still lie outside: `/../a` leads to
  // /app/temp_project/a, and `cisScanRes2/a` merely shares the first letters. A plain comparison
  // of prefixes would let them through.
  const paths = [
    '',
    ROOT,
    `${ROOT}/`,
    `${ROOT}/../a`,
    `${ROOT}/a/../../b`,
    `${ROOT}2/a`,
    '/app/a',
    `${ROOT}/a/b`,
  ];
  for (const path of paths) {
    files.set(path, 'file');
    await storage.delete(path);
  }
  expect(removed).toEqual([`${ROOT}/a/b`]);
});

test('a file does not count as deleted while the phone does not tell whether it exists', async () => {
  const { storage, fileHelper } = createPhone();
  fileHelper.exists = () => Promise.reject('the phone took too long');
  await expect(storage.delete(`${ROOT}/input`)).rejects.toThrow('Failed to delete');
});

test('a folder is distinguished from a file without listing it', async () => {
  const { storage, files, fileHelper } = createPhone();
  files.set(`${ROOT}/a`, 'folder').set(`${ROOT}/b`, 'file');
  expect(await Promise.all(['a', 'b', 'c'].map((name) => storage.isDirectory(`${ROOT}/${name}`)))).toEqual([
    true,
    false,
    false,
  ]);
  expect(fileHelper.readdirSync).not.toHaveBeenCalled();
});

test('parameters that change together are written once, and a failed write is repeated', async () => {
  const { storage, files, fileHelper } = createPhone();
  const config = new ConfigManager(storage, ROOT);
  const path = `${ROOT}/cisParaConfig.json`;
  // Both changes are made before any timer runs, which is what lets them share a write.
  const changes = Promise.all([config.set('exposure', 2), config.set('cropExpandMm', 10)]);
  await vi.runAllTimersAsync();
  await changes;
  expect(fileHelper.writeJson).toHaveBeenCalledTimes(1);
  expect(files.get(path)).toMatchObject({ exposure: 2, cropExpandMm: 10, outputPath: 'output/result.jpeg' });

  fileHelper.writeJson.mockRejectedValueOnce(new Error('full'));
  // The expectation is attached before the timers run. Otherwise the write would reject while
  // nobody handles it, and the run would report an unhandled rejection.
  const failed = expect(config.set('exposure', 3)).rejects.toThrow(`Failed to save: ${path}`);
  await vi.runAllTimersAsync();
  await failed;
  await config.flush();
  expect(files.get(path)).toMatchObject({ exposure: 3 });
});
