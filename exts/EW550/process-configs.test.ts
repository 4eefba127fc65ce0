/*
 * Runs the real ProcessConfigs against a fake ext whose setConfigs always refuses, and counts how
 * often the write is sent. The fake timers also drive Date.now, so the seconds before a refusal
 * decide whether a second attempt follows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Ew550Ext } from './ew550-ext';
import { ProcessConfigs } from './process-configs';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

// A retry is allowed up to and including 25 s, so 25 passes and 26 doesn't. In the last row, code
// 500 takes precedence over status 428.
test.each([
  { refusal: { code: 428 }, after: 3, attempts: 2 },
  { refusal: { status: '428' }, after: 3, attempts: 2 },
  { refusal: { code: 1, message: 'Font supplement NOT ready' }, after: 25, attempts: 2 },
  { refusal: { code: 428 }, after: 26, attempts: 1 },
  { refusal: { code: 500, status: 428 }, after: 3, attempts: 1 },
])('a refusal $refusal after $after s leads to $attempts attempts', async ({ refusal, after, attempts }) => {
  const setConfigs = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, after * 1000));
    throw refusal;
  });
  const prepareConfigsWrite = async (payload: object) => ({ payload, attached: true, namesChanged: false });
  const refreshActiveSeq = vi.fn();
  const log = { logInfo() {}, logWarn() {} };
  const fontSupplement = { prepareConfigsWrite, refreshActiveSeq };
  const ext = { ...log, fontSupplement, apis: { setConfigs }, deviceInfo: {} } as unknown as Ew550Ext;
  const outcome = new ProcessConfigs(ext).write({ vacuum: { select: 1 } }).catch((failure) => failure);
  // Long enough for the slowest case, two attempts of 25 s each.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await outcome).toBe(refusal);
  expect([setConfigs.mock.calls.length, refreshActiveSeq.mock.calls.length]).toEqual([
    attempts,
    attempts - 1,
  ]);
});
