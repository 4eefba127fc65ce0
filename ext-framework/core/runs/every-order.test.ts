/*
 * Tries every sequence of up to five taps on a simulated machine, each followed by a final
 * release, and expects it to stand still in the end. The machine shares its moving flag and its
 * count of orders with the code under test, and faked time makes the many runs quick.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ref } from 'vue';
import { LateWork } from './late-work';
import { StoppableOrders } from './stoppable-orders';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The time between two taps. */
const TAP_MS = 300;
const MOST_STEPS = 5;

/** A machine that confirms each move at once, begins it later, and goes on until it is stopped. */
function createSlowMachine(beginMs: number) {
  const isMoving = ref(false);
  let count = 0;
  // The count is read through a function, so later presses are seen as well.
  const orders = new StoppableOrders(new LateWork(() => isMoving.value, { countOrders: () => count }));
  const move = async (isSo: boolean) => {
    isMoving.value = isSo;
  };
  const press = (order: () => Promise<unknown>) => {
    count++;
    return orders.send(order).catch(() => undefined);
  };
  const steps = {
    // Confirms at once, while the move begins later. With 500 ms, a release 300 ms after the press
    // comes too early, and the move must be stopped once more.
    press: () => press(async () => void setTimeout(move, beginMs, true)),
    'press, but the machine refuses': () => press(() => Promise.reject({ code: 503 })),
    release: () => orders.cancel(() => move(false)),
    wait: () => vi.advanceTimersByTimeAsync(beginMs),
  };
  return { isMoving, steps };
}
type Step = keyof ReturnType<typeof createSlowMachine>['steps'];
const names = Object.keys(createSlowMachine(0).steps) as Step[];

test.each([500, 1000, 3000])(
  'nothing moves after the last stop, whatever was tapped before, if a move begins after %i ms',
  async (beginMs) => {
    const faults: string[] = [];
    let taps: Step[][] = [[]];
    for (let length = 1; length <= MOST_STEPS; length++) {
      // Each round adds every step to every sequence of the round before: 4, then 16, up to 1024.
      taps = taps.flatMap((order) => names.map((step) => [...order, step]));
      for (const order of taps) {
        const { isMoving, steps } = createSlowMachine(beginMs);
        for (const step of [...order, 'release'] as const) {
          await steps[step]();
          await vi.advanceTimersByTimeAsync(TAP_MS);
        }
        // Longer than the slowest beginning of 3000 ms, so a late move would have shown by now.
        await vi.advanceTimersByTimeAsync(10_000);
        if (isMoving.value) faults.push(order.join(', '));
        // Timers left by this machine must not run during the next sequence.
        vi.clearAllTimers();
      }
    }
    expect(faults).toEqual([]);
  },
);
