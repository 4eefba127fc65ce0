/*
 * Checks how long inScanFolder lets a printer wait for others, with a new object standing for each
 * printer.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { inScanFolder } from './scan-folder';

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test.each([
  ['a scan that ends soon', { others: [5000], sleep: 0, begins: true }],
  ['several scans, one after another', { others: [20_000, 20_000], sleep: 0, begins: false }],
  ['a scan during which the phone has slept', { others: [5000], sleep: 600_000, begins: false }],
])('a scan waits for another printer’s scan, but not for long: %s', async (_, situation) => {
  const { others, sleep, begins } = situation;
  // The stays follow one another: of two 20 s scans the second begins at 20 s, so the tested one
  // is still waiting when its 30 s are over.
  const scans = others.map((ms) =>
    inScanFolder({}, () => new Promise<void>((resolve) => setTimeout(resolve, ms))),
  );
  const scan = vi.fn(async () => undefined);
  const end = inScanFolder({}, scan).catch(({ code }) => code);
  // Moves the clock without firing timers, as sleep does. The 5 s scan still ends, but by then the
  // clock says that over 600 s have passed.
  vi.setSystemTime(Date.now() + sleep);
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(scans);
  expect(await end).toBe(begins ? undefined : 'device.pv220.other_printer_scanned');
  expect(scan).toHaveBeenCalledTimes(begins ? 1 : 0);
});
