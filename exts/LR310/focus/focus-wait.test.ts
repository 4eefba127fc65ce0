/*
 * Checks that a wait for the end of a head move skips stale reports, keeps its first outcome and
 * ends by itself on silence.
 */
import { expect, it, vi } from 'vitest';
import { FocusWait } from './focus-wait';

it('late reports of older moves end no wait, and a machine that stays silent ends it after its time', async () => {
  vi.useFakeTimers();
  const onSettled = vi.fn();
  const wait = new FocusWait(false, 2, onSettled);
  // Two stale reports are due, so these takes count 2 down to 0; the third one ends the wait.
  expect([wait.take('finished'), wait.take('stopped'), wait.settled]).toEqual([false, false, false]);
  expect([wait.take('stopped'), wait.settled]).toEqual([true, true]);
  wait.settle('superseded');
  expect(await wait.outcome).toBe('stopped');
  expect(onSettled).toHaveBeenCalledExactlyOnceWith(wait);

  const silent = new FocusWait(false, 1, onSettled);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await silent.outcome).toBe('timeout');
  vi.useRealTimers();
});
