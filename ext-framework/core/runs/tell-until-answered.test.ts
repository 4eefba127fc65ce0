/*
 * Checks that `tellUntilNextOrder` sends a stop again after an immediate network failure, and how
 * it reports a refusal of the second one.
 */
import { expect, test, vi } from 'vitest';
import { mayBeRefusal } from '../errors/order-failures';
import { tellUntilNextOrder } from './tell-until-answered';

test.each([
  ['gets through', async () => 'stopped', 'stopped'],
  ['is refused: the machine may have obeyed the first', () => Promise.reject({ code: 1 }), true],
])('a stop that fails at once, as the phone changes its network, is sent again and %s', async (...row) => {
  const [, second, outcome] = row;
  const tell = vi.fn<() => Promise<string>>(second).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  vi.useFakeTimers();
  const told = tellUntilNextOrder(
    { connected: true, once: vi.fn(), turns: { count: 0 } } as never,
    tell,
  ).catch(mayBeRefusal);
  // Passes the pause of 1000 ms before the second request, but not the 3000 ms of the regular
  // repeats.
  await vi.advanceTimersByTimeAsync(1500);
  vi.useRealTimers();
  expect(await told).toBe(outcome);
});
