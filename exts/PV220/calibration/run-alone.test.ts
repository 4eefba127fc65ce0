/*
 * Checks how runs end and how they wait for one another: causes of a cancellation, the lid, the
 * scan folder that two printers share, and an answer that is lost. `runToEnd` turns a failure into
 * a result with a code, whereas `runAlone` rejects, so the tests choose between them by what they
 * need to see.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import { runScanAlgorithm } from '../scan/scan-algorithm';
import { CalibrationFailure, LID_KEY } from './failures';
import { runAlone, runToEnd } from './run-alone';

/**
 * A `lid` of false means closed. The runs here need that answer, as an open or unknown lid ends
 * them.
 */
const createPrinter = () => createFakeUvPrinter({ getPeripheralStatus: async () => ({ lid: false }) });

test.each([
  ['an extension that is given up', new Error('the extension is gone'), 'CANCELLED'],
  ['a danger', new CalibrationFailure(LID_KEY, 'the lid is open'), LID_KEY],
])('a run that is ended by %s reports this as its cause', async (_, reason, code) => {
  const { ext } = createPrinter();
  const end = runToEnd(
    ext,
    'test',
    async (signal) => {
      ext.runs.cancel(reason);
      signal.throwIfAborted();
    },
    { codeOf: () => 'UNKNOWN' },
  );
  expect(await end).toEqual({ success: false, code });
});

test('two printers never use their shared folder for scans at the same time', async () => {
  const [first, second] = [createPrinter(), createPrinter()];
  const steps: string[] = [];
  let finish = () => {};
  const isOver = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const scan = runAlone(first.ext, 'scan', async () => {
    // A run inside a run of the same printer must go ahead at once. If it waited for the outer
    // one, neither could finish.
    await runAlone(first.ext, 'height', async () => steps.push('first'));
    await isOver;
    steps.push('first is over');
  });
  await vi.waitFor(() => expect(steps).toEqual(['first']));
  const cancelled = runAlone(second.ext, 'cancelled', async () => steps.push('cancelled'));
  await Promise.resolve();
  // Cancels a run that is still waiting for the folder, so its work must not be done even later.
  second.ext.runs.cancel(new Error('by the user'));
  await expect(cancelled).rejects.toMatchObject({ isDeviceCancellation: true });
  // Work without scans doesn't need the folder, and so gets through while the first printer still
  // holds it.
  await runAlone(second.ext, 'move', async () => steps.push('moved'), { hasNoScans: true });
  const next = runAlone(second.ext, 'scan', async () => steps.push('second'));
  // Gives the second scan time to start too early, which the order of `steps` would then show.
  await second.ext.apis!.getPeripheralStatus();
  finish();
  await Promise.all([scan, next]);
  expect(steps).toEqual(['first', 'moved', 'first is over', 'second']);
});

test.each<[string, { state?: boolean }, { lid?: boolean }]>([
  ['is opened while its printer still answers that it is closed', { state: true }, { lid: false }],
  ['is not reported at all', {}, {}],
])('a lid that %s ends a run', async (_, report, answer) => {
  const { ext, push } = createFakeUvPrinter({
    getPeripheralStatus: async () => {
      // The report arrives before the answer does, so the answer is already out of date and must
      // not override it.
      push('PERIPHERAL_LID', report);
      return answer;
    },
  });
  const work = vi.fn(async () => undefined);
  expect(await runToEnd(ext, 'test', work, { codeOf: () => 'UNKNOWN' })).toMatchObject({ code: LID_KEY });
  expect(work).not.toHaveBeenCalled();
});

test('a cancelled run ends, though the phone loses its answer', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ext } = createPrinter();
  // A promise that never settles, like an answer that got lost. The run can end only if the
  // cancellation doesn't wait for it.
  const read = vi.fn(() => new Promise(() => {}));
  vi.spyOn(ext, 'zqm', 'get').mockReturnValue({ dtfCisGetResultSync: read } as never);
  const work = async () => void (await runScanAlgorithm(ext));
  const ended = vi.fn();
  void runToEnd(ext, 'test', work, { codeOf: () => 'UNKNOWN' }).then(ended);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).toHaveBeenCalled();
  ext.runs.cancel(new Error('by the user'));
  await vi.advanceTimersByTimeAsync(600_000);
  expect(ended).toHaveBeenCalledWith({ success: false, code: 'CANCELLED' });
  expect(ext.runs.isUnderWay()).toBe(false);
});
