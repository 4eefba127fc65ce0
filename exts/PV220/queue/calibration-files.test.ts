/*
 * Checks that a print uses the calibration files of its own printer, or none, however the printer
 * or the phone fails. The first test runs one long story over a map that plays the phone's files,
 * so each step builds on what the earlier ones stored. The second has a request that hangs until
 * it is cancelled, and starts the next print after it.
 */
import { expect, test, vi } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import { loadPrinterCaliValue } from '../model/printer-calibration';
import type { UvPrinter } from '../uv-printer';
import { ensureCalibrationFiles } from './calibration-files';
import { createQueuePrinter } from './fake-queue-printer';

test('a printer that does not answer prints with its own calibration, not with another printer’s', async () => {
  const files = new Map<string, unknown>();
  const fileHelper = {
    exists: async (path: string) => files.has(path),
    write: async (path: string, content: Blob) => files.set(path, await content.text()),
    writeJSON: async (path: string, content: unknown) => files.set(path, JSON.stringify(content)),
    // Rejects for a file that was cut off, as JSON.parse throws on it.
    read2JSON: async (path: string) => JSON.parse(String(files.get(path))),
    copy: async (from: string, to: string) => files.set(to, files.get(from)),
    async rename(from: string, to: string) {
      files.set(to, files.get(from));
      files.delete(from);
    },
    removeSync: async (path: string) => files.delete(path),
  };
  const lose = () => Promise.reject(new Error('timeout'));
  const ensure = (
    snCode: string,
    content?: string,
    lostAnswers = 0,
    answerOtherwise: () => unknown = lose,
  ) => {
    // Each request counts its own lost answers: with lostAnswers 1 the first call gets
    // answerOtherwise and the second the content. Without content no call ever gets any.
    const createAnswer =
      (left = lostAnswers) =>
      async () =>
        content && left-- <= 0 ? new Blob([JSON.stringify(content)]) : answerOtherwise();
    // The printers differ only in snCode, so they share the two files that used() reads.
    const printer = {
      id: 'PV220',
      basePath: '/app',
      deviceInfo: { snCode },
      fileHelper,
      apis: { getWaveFile: createAnswer(), getPrinterCaliFile: createAnswer() },
    };
    const { signal } = new AbortController();
    return ensureCalibrationFiles(printer as unknown as UvPrinter, createTaggedLogger('[test]'), signal);
  };
  const used = () =>
    ['wave.txt', 'printerCali.json'].map((name) => files.get(`/app/PV220/calibration/${name}`));
  const values = '/app/PV220/calibration/printerCaliValue.json';
  // The phone has lost its power while it wrote them.
  files.set(values, '{"hea');
  await ensure('A', 'of A');
  expect(JSON.parse(String(files.get(values)))).toEqual(loadPrinterCaliValue());
  // A developer has changed them, and the phone answers once as if there were none.
  files.set(values, '{"own":1}');
  // One empty answer must not lead to the developer's values being overwritten with the defaults.
  vi.spyOn(fileHelper, 'read2JSON').mockResolvedValueOnce(null);
  await ensure('B', 'of B');
  expect(files.get(values)).toBe('{"own":1}');
  // A does not answer now, so its earlier files must come back in place of B's.
  await ensure('A');
  expect(used()).toEqual(['"of A"', '"of A"']);
  await ensure('A', 'new', 1);
  expect(used()).toEqual(['"new"', '"new"']);
  // The phone has written each of them, and its answer gets lost.
  for (const name of ['write', 'writeJSON'] as const) {
    const write = fileHelper[name] as (...file: unknown[]) => Promise<unknown>;
    // The real write runs first and only then rejects, so the file is there although the caller
    // sees a failure.
    vi.spyOn(fileHelper, name).mockImplementationOnce((...file: unknown[]) => write(...file).then(lose));
  }
  await ensure('A', 'new');
  expect(used()).toEqual(['"new"', '"new"']);
  // Nothing was ever stored for C, so the files of A have to go.
  await ensure('C');
  expect(used()).toEqual([undefined, undefined]);
  // An empty blob counts as no answer, and the next one is used.
  await ensure('D', 'of D', 1, () => new Blob());
  expect(used()).toEqual(['"of D"', '"of D"']);
  // The app has ended while it stored the printer's calibration.
  files.set('/app/PV220/calibration/A/printerCali.json', '"ne');
  await ensure('A');
  // Each file is judged by itself: the cut-off one is left out, the whole one still serves.
  expect(used()).toEqual(['"new"', undefined]);
  await ensure('E', 'of E');
  const writing = vi.spyOn(fileHelper, 'write').mockImplementation(async (path, content) => {
    if (!path.includes('/E/')) return files.set(path, await content.text());
    files.set(path, '"ne');
    // Never settles, like a write during which the app ends.
    return new Promise(() => undefined);
  });
  // Calls made earlier through a spy on the same method must not count towards the two awaited
  // below.
  writing.mockClear();
  void ensure('E', 'new');
  await vi.waitFor(() => expect(writing).toHaveBeenCalledTimes(2));
  writing.mockRestore();
  await ensure('E');
  // The half-written '"ne' is not used: the wave file falls back to the earlier content.
  expect(used()).toEqual(['"of E"', '"new"']);
  await ensure('B', 'of B');
  // The phone is full, but reports each write as done.
  for (const name of ['write', 'writeJSON'] as const) vi.spyOn(fileHelper, name).mockResolvedValue(files);
  await ensure('A', 'of A');
  // Nothing was really written, so B's files must not stay in use for A.
  expect(used()).toEqual([undefined, undefined]);
  vi.restoreAllMocks();
  await ensure('A', 'newest');
  await ensure('B', 'of B');
  await ensure('B');
  // The phone has no answer for the page.
  fileHelper.read2JSON = () => Promise.reject(new Error('timeout'));
  await ensure('A');
  expect(used()).toEqual(['"newest"', '"newest"']);
  // Now the phone can't even tell which files exist, and B gets none rather than A's.
  fileHelper.exists = () => Promise.reject(new Error('timeout'));
  await ensure('B');
  expect(used()).toEqual([undefined, undefined]);
});

test('after a cancel the next print does not wait for a calibration file that never comes', async () => {
  const { ext, tasks } = createQueuePrinter();
  const getWaveFile = vi.fn(async ({ signal }: { signal: AbortSignal }) => {
    // A signal that is already aborted fires no further event, so without this check the promise
    // below would hang.
    signal.throwIfAborted();
    await new Promise((_, reject) => signal.addEventListener('abort', reject));
  });
  Object.assign(ext.apis!, { getWaveFile });
  await ext.processManager.startTask();
  // The cancel has to hit the first start while its request is pending.
  await vi.waitFor(() => expect(getWaveFile).toHaveBeenCalled());
  await ext.processManager.cancel();
  void ext.processManager.startTask();
  // The array must match in length too, so T2 is the only task left.
  await vi.waitFor(() => expect(tasks).toMatchObject([{ id: 'T2' }]));
});
