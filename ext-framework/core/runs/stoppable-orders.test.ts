import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { StoppableOrders } from './stoppable-orders';

/** A machine that is reached after that many milliseconds. */
function setUp() {
  const orders = new StoppableOrders();
  const machine = { isMoving: false, refuses: false };
  const reach = (ms: number, isMoving: boolean) => async () => {
    await sleep(ms);
    if (!isMoving && machine.refuses) throw { code: 503 };
    machine.isMoving = isMoving;
    return isMoving;
  };
  return { orders, machine, reach };
}

test('a stop that overtakes its order counts all the same', async () => {
  const { orders, machine, reach } = setUp();
  const moving = orders.send(reach(20, true));
  expect(await orders.cancel(reach(1, false))).toBe(false);
  await moving;
  expect(machine.isMoving).toBe(false);
});

test('what is ordered behind a stop goes on', async () => {
  const { orders, machine, reach } = setUp();
  const moving = orders.send(reach(20, true));
  const stopped = orders.cancel(reach(1, false));
  await orders.send(reach(5, true));
  await Promise.all([moving, stopped]);
  expect(machine.isMoving).toBe(true);
});

test('a stop fails as long as the machine refuses it', async () => {
  const { orders, machine, reach } = setUp();
  machine.refuses = true;
  const moving = orders.send(reach(20, true));
  await expect(orders.cancel(reach(1, false))).rejects.toEqual({ code: 503 });
  await moving;
});

test('an order whose answer is lost neither holds a later stop nor has it told again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { orders } = setUp();
  void orders.send(() => new Promise(() => undefined));
  await vi.advanceTimersByTimeAsync(20_000);
  const stop = vi.fn(async () => undefined);
  await orders.cancel(stop);
  expect(stop).toHaveBeenCalledOnce();
});
