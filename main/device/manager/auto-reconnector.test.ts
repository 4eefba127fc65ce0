/*
 * Checks when reconnect attempts begin and what ends a series, on a fake clock that starts at 0.
 * The recorded begins are therefore exact milliseconds, and pending timers can be counted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AutoReconnector } from './auto-reconnector';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/**
 * Has to equal `CONNECT_BUDGET_MS`, or the hanging attempt is expected at the wrong time.
 */
const BUDGET = 360_000;

/** Records when the attempts begin. `attempt` decides how each of them ends. */
function start(attempt: () => Promise<void>, isWanted = () => true) {
  const reconnector = new AutoReconnector();
  const begins: number[] = [];
  const trigger = (instanceId = 'LR330:SN') =>
    reconnector.schedule({
      instanceId,
      guard: isWanted,
      attempt() {
        begins.push(Date.now());
        return attempt();
      },
    });
  trigger();
  return { reconnector, begins, trigger };
}

const fail = () => Promise.reject(new Error('not there'));

test('tries at once, then after longer and longer pauses, until an attempt succeeds', async () => {
  let left = 5;
  const { begins, trigger } = start(async () => {
    if (left-- > 0) await fail();
  });
  // Another report of the same loss must not start a second series.
  trigger('LR330');
  await vi.advanceTimersByTimeAsync(60_000);
  // The pauses after the five failures are 2000, 4000 and three times the cap of 5000; the sixth
  // attempt succeeds.
  expect(begins).toEqual([0, 2000, 6000, 11_000, 16_000, 21_000]);
  expect(vi.getTimerCount()).toBe(0);

  trigger();
  await vi.advanceTimersByTimeAsync(0);
  // A success ends the series, so a new trigger begins at once again.
  expect(begins.at(-1)).toBe(60_000);
});

test('an attempt that hangs counts as failed when its budget is used up', async () => {
  const { begins } = start(() => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(BUDGET + 2000);
  expect(begins).toEqual([0, BUDGET + 2000]);
});

test.each([
  ['a reset of this device', (reconnector: AutoReconnector) => reconnector.reset('LR330:SN'), 1],
  ['a reset of all', (reconnector: AutoReconnector) => reconnector.reset(), 1],
  ['a reset of another device', (reconnector: AutoReconnector) => reconnector.reset('LR330:OTHER'), 3],
])('%s', async (_, reset, attempts) => {
  const { reconnector, begins } = start(fail);
  // The reset falls between the attempts at 0 and 2000. An untouched series also makes those at
  // 2000 and 6000 before the clock stops at 7000, which gives 3.
  await vi.advanceTimersByTimeAsync(1000);
  reset(reconnector);
  await vi.advanceTimersByTimeAsync(6000);
  expect(begins).toHaveLength(attempts);
});

test('the reconnects end when the device is no longer wanted', async () => {
  let isWanted = true;
  const { begins } = start(fail, () => isWanted);
  await vi.advanceTimersByTimeAsync(1000);
  isWanted = false;
  await vi.advanceTimersByTimeAsync(60_000);
  // The guard is asked again when the second attempt is due at 2000, and no timer is set after its
  // refusal.
  expect([begins.length, vi.getTimerCount()]).toEqual([1, 0]);
});
