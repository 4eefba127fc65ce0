/*
 * Makes one native call of a resume hang for good and checks that work queued behind it in
 * `processing` still gets its turn. Fake timers let the minutes of waiting pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

type Resume = 'prepareResume' | 'startPowerDownResume';

test.each<[Resume, string]>([
  ['prepareResume', 'slicePV220ProSync'],
  ['prepareResume', 'generateUVPrnSync'],
  ['startPowerDownResume', 'slicePV220ProSync'],
])('%s: a phone that never answers %s does not keep the next print waiting for a day', async (name, call) => {
  const { ext } = createFakeUvPrinter({ powerDownInfo: () => ({ id: 'T1', powerDownPass: 3 }) });
  const done = async () => true;
  // As `exists` answers true for each path, `hasSlices` holds and the restore goes through
  // `reslice`.
  const files = { exists: done, removeSync: done, copy: done, rename: done, writeJSON: done };
  const readers = {
    emptyDirSync: done,
    readdirSync: async () => [],
    read2JSON: async () => ({ public: {} }),
  };
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue({ ...files, ...readers } as never);
  const silent = vi.fn(() => new Promise(() => undefined));
  // The computed key comes last, so a hanging `slicePV220ProSync` replaces the one that answers
  // with code 0.
  const kit = { slicePV220ProSync: async () => ({ code: 0 }), [call]: silent };
  vi.spyOn(ext, 'zqm', 'get').mockReturnValue(kit as never);
  // Not awaited, as the clock has to be moved on while the call hangs.
  void ext[name]();
  await vi.advanceTimersByTimeAsync(5000);
  expect(silent).toHaveBeenCalled();
  const next = vi.fn(async () => undefined);
  void ext.processing.runExclusive('project', next);
  ext.processManager.cancel().catch(() => undefined);
  // The queued step has to run within 660 s, eleven minutes of fake time.
  await vi.advanceTimersByTimeAsync(660_000);
  expect(next).toHaveBeenCalled();
});
