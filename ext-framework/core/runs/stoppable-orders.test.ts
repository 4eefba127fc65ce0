/*
 * Checks how often a stop reaches the machine when it races with the orders it is meant to end.
 * The first four tests give `StoppableOrders` no `LateWork`, so they cover what it does alone:
 * wait for orders on their way, then tell the machine again. The later ones pass a `LateWork` and
 * have no order on its way when the stop is sent. So `cancel` tells the machine just once there,
 * and a further call of the mock comes from `LateWork`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { nextTick, ref } from 'vue';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { LateWork } from './late-work';
import { StoppableOrders } from './stoppable-orders';

/** A machine that an order reaches after `ms`. */
function setUp() {
  const orders = new StoppableOrders();
  const machine = { isMoving: false, refuses: false };
  const reach = (ms: number, isMoving: boolean) => async () => {
    await sleep(ms);
    // Only stops are refused: an order to move gets through even while `refuses` is set.
    if (!isMoving && machine.refuses) throw { code: 503 };
    machine.isMoving = isMoving;
    return isMoving;
  };
  return { orders, machine, reach };
}

test('a stop that overtakes its order still stops the machine', async () => {
  const { orders, machine, reach } = setUp();
  const moving = orders.send(reach(20, true));
  // The stop lands after 1 ms, the order after 20 ms, which sets `isMoving` again. As `starts` is
  // still 1, `cancel` then tells the machine once more, and false is the answer to that second
  // stop.
  expect(await orders.cancel(reach(1, false))).toBe(false);
  await moving;
  expect(machine.isMoving).toBe(false);
});

test('an order that follows a stop is not stopped', async () => {
  const { orders, machine, reach } = setUp();
  const moving = orders.send(reach(20, true));
  const stopped = orders.cancel(reach(1, false));
  // Sent while `cancel` still waits for the first order, this raises `starts` from 1 to 2. So the
  // stop is not repeated, which would end this newer movement.
  await orders.send(reach(5, true));
  await Promise.all([moving, stopped]);
  expect(machine.isMoving).toBe(true);
});

test('a stop fails as long as the machine refuses it', async () => {
  const { orders, machine, reach } = setUp();
  machine.refuses = true;
  const moving = orders.send(reach(20, true));
  // Both stops fail, the one at 1 ms and the one after the order has arrived. A refused second
  // stop is ignored only if the first got through, so here the refusal reaches the caller.
  await expect(orders.cancel(reach(1, false))).rejects.toEqual({ code: 503 });
  await moving;
});

test('an order without an answer neither delays a later stop nor has it sent twice', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { orders } = setUp();
  void orders.send(() => new Promise(() => undefined));
  // By now the order no longer counts as on its way, though its promise never settles. With
  // nothing to wait for, `cancel` returns the answer of its first stop directly.
  await vi.advanceTimersByTimeAsync(20_000);
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  expect(stop).toHaveBeenCalledOnce();
});

// The columns are the refusal of the order, if any, the number of orders made elsewhere after the
// stop, and the expected stops including the one from `cancel`.
test.each([
  ['is stopped again', undefined, 0, 2],
  ['is left alone when something else was ordered since', undefined, 1, 1],
  ["is another phone's when the order was refused", { code: 503 }, 0, 1],
])('work that a slow machine begins after its stop %s', async (_, refusal, since, stops) => {
  const isMoving = ref(false);
  let count = 0;
  const orders = new StoppableOrders(new LateWork(() => isMoving.value, { countOrders: () => count }));
  const order = async () => (refusal ? Promise.reject(refusal) : undefined);
  await orders.send(order).catch(() => undefined);
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  // Has to change after the stop and before the work begins, as only an order in between makes the
  // work somebody's newer wish.
  count += since;
  isMoving.value = true;
  await nextTick();
  expect(stop).toHaveBeenCalledTimes(stops);
});

test.each([
  ['goes on', 0, 3],
  ['is set back', 3600, 4],
])(
  'a machine that does not report its work gets the stop again until the work must have begun, if the clock %s',
  async (_, seconds, stops) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const orders = new StoppableOrders(new LateWork(() => undefined));
    await orders.send(async () => undefined);
    const stop = vi.fn(async () => undefined);
    await orders.cancel(stop);
    // Moves the clock but fires no timers, so the repeats that are already planned stay due. An
    // hour back allows one more repeat within the minute, but must not make them go on without
    // end.
    vi.setSystemTime(Date.now() - seconds * 1000);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(stop).toHaveBeenCalledTimes(stops);
  },
);

test('of two orders in a row the second is stopped, too, when it begins after the stop', async () => {
  const isMoving = ref(false);
  const orders = new StoppableOrders(new LateWork(() => isMoving.value));
  for (const _ of [1, 2]) await orders.send(async () => undefined);
  const see = async (isSo: boolean) => {
    isMoving.value = isSo;
    await nextTick();
  };
  await see(true);
  const stop = vi.fn(async () => undefined);
  // The first work is under way and the second order, though answered, has not begun. The change
  // to false and back to true then stands for the second one beginning, which needs its own stop.
  await orders.cancel(stop);
  await see(false);
  await see(true);
  expect(stop).toHaveBeenCalledTimes(2);
});

test('a stop is not repeated once two quick orders are refused, the second one first', async () => {
  const isMoving = ref(false);
  const orders = new StoppableOrders(new LateWork(() => isMoving.value));
  const refuse = async (ms: number) => {
    await sleep(ms);
    throw { code: 503 };
  };
  // Both are sent at once, but the second is refused after 1 ms and the first after 20 ms.
  // Refusals must be matched to their orders whatever the sequence, or one would still seem to be
  // due.
  await Promise.allSettled([20, 1].map((ms) => orders.send(() => refuse(ms))));
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  isMoving.value = true;
  await nextTick();
  expect(stop).toHaveBeenCalledOnce();
});

test('a movement that was known before a sleep of the phone is not stopped again after it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const rest = { isMissing: () => true, warn: vi.fn() };
  const orders = new StoppableOrders(new LateWork(() => true, { rest }));
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  sleepPhone(30);
  await vi.advanceTimersByTimeAsync(20_000);
  // Comparing both counts at once shows that neither a second stop nor a warning came, though
  // `isMissing` answers true throughout.
  expect([stop, rest.warn].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});

test.each([
  ['is stopped, too', () => vi.advanceTimersByTimeAsync(15_000), 2],
  ['is left alone after a sleep, as it may be another phone’s', async () => sleepPhone(30), 1],
])('the next step of work that was stopped between two steps %s', async (_, pass, stops) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const isMoving = ref(false);
  const orders = new StoppableOrders(new LateWork(() => isMoving.value, { hasSteps: true }));
  await orders.send(async () => undefined);
  const see = async (isSo: boolean) => {
    isMoving.value = isSo;
    await nextTick();
  };
  await see(true);
  await vi.advanceTimersByTimeAsync(60_000);
  await see(false);
  // The stop falls into the rest between two steps, when the machine reports no movement. What
  // passes next decides whether the step that follows still belongs to the stopped work.
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  await pass();
  await see(true);
  expect(stop).toHaveBeenCalledTimes(stops);
});
