/*
 * Checks, on fake timers, that a failed pause is repeated unless another tap has followed it.
 */
import { expect, test, vi } from 'vitest';
import { LastWord } from './last-word';

test.each([
  ['is sent again', false, 2],
  ['is not sent again after a tap to continue', true, 1],
])('a pause that fails at once, as the phone changes its network, %s', async (_, isContinued, times) => {
  vi.useFakeTimers();
  const word = new LastWord();
  const pause = vi.fn(async () => 'paused').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const paused = word
    .beginPause()(pause)
    .catch(() => undefined);
  await vi.advanceTimersByTimeAsync(500);
  // The tap falls between the failure and the repeat; it raises the tap count, so the pause no
  // longer counts as last.
  if (isContinued) word.beginStart();
  await vi.advanceTimersByTimeAsync(1000);
  await paused;
  vi.useRealTimers();
  expect(pause).toHaveBeenCalledTimes(times);
});
