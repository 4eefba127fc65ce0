/*
 * Runs waitUntil on fake timers with a limit of 1000 ms and checks its answer for changes before
 * and after that limit.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { waitUntil } from './wait-until';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['at once', 0, 0, true],
  ['in time', 900, 0, true],
  ['too late', 1100, 0, false],
  ['while the phone sleeps', 0, 60, true],
])('an awaited change that comes %s counts, or not', async (_, ms, sleepSeconds, counts) => {
  let isSo = false;
  const outcome = waitUntil(() => isSo, 1000);
  if (sleepSeconds) sleepPhone(sleepSeconds);
  setTimeout(() => {
    isSo = true;
  }, ms);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await outcome).toBe(counts);
  // The poll and the limit must both be cleared, whichever of them ended the wait.
  expect(vi.getTimerCount()).toBe(0);
});
