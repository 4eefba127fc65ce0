/*
 * Drives HeadWakeService against a fake printer on a fake clock and checks both the answer and the
 * orders that reached the printer. The tests start run without awaiting it, advance the timers so
 * that the moves and waits can end, and then await the result. roadsOf reduces the orders to the
 * ink roads that were switched, in their order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMovingPrinter } from '../fake-moving-printer';
import { HeadWakeService } from './head-wake';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** The plate is lowered before the first switch. */
function roadsOf([lowering, ...switches]: string[]) {
  // A refused request sends no orders at all, so there may be no lowering to check, and the answer
  // is an empty list.
  if (lowering) expect(lowering).toContain('{"z":0}');
  return switches.map((order) => JSON.parse(order.split(' ')[1]!).inkRoad);
}

// Each row gives the device info, the head (0 means both), the fault in the printer's reply, the
// answer and the switched roads. With sku 0 and head 2 no road is left, so the run fails before
// the plate moves. With code 4 the first road fails and the second is not tried.
test.each([
  [{ sku: 2 }, 0, {}, { success: true }, [1, 2]],
  [{ sku: 0 }, 0, {}, { success: true }, [1]],
  [{ sku: 0 }, 2, {}, { success: false, reason: 'device.pv220.printhead_abnormal_wake' }, []],
  [{ sku: 2 }, 0, { code: 4 }, { success: false, reason: 'device.pv220.printhead_abnormal_wake' }, [1]],
  [{ currentDeviceMode: 'Clean' }, 0, {}, { success: false, reason: 'device.pv220.cleaning_2' }, []],
  [{ connected: false }, 0, {}, { success: false, reason: 'device.pv220.onboarding.link_lost' }, []],
])('whether a printer with %o can wake its heads (%s): %o', async (info, head, fault, expected, roads) => {
  const { ext, orders, faults } = createMovingPrinter();
  ext.updateDeviceInfo(info as object);
  if ('code' in fault) faults.switchMoisturizingInk = fault;
  const result = new HeadWakeService(ext).run({ head: head as 0 });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await result).toEqual(expected);
  expect(roadsOf(orders)).toEqual(roads);
});

test('the second head is put to sleep, too, though the first takes longer than its three minutes', async () => {
  const { ext, orders, faults, push } = createMovingPrinter();
  faults.switchMoisturizingInk = 'lost';
  const result = new HeadWakeService(ext).run({ head: 0, switchStatus: 1 });
  // Two waits of 200 s add up to 400 s, more than the 300 s of SWITCH_MS, so this passes only
  // because each road has a time limit of its own.
  for (const _road of [1, 2]) {
    await vi.advanceTimersByTimeAsync(200_000);
    push('CLEAN_RESULT', { info: { code: 0 } });
  }
  // Lets the promises that follow the last report settle without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
  expect([await result, roadsOf(orders)]).toEqual([{ success: true }, [1, 2]]);
});

test.each([
  ['before', 0],
  ['while the first one is put to sleep', 2],
])('no head moves below a lid that is opened %s', async (when, count) => {
  const { ext, orders, peripherals } = createMovingPrinter();
  // The check before the run asks the printer for its lid, while the check before each road reads
  // deviceInfo. In the second case the two orders are the lowering and the first road.
  peripherals.lid = when === 'before';
  const result = new HeadWakeService(ext).run({ head: 0, switchStatus: 1 });
  await vi.advanceTimersByTimeAsync(1500);
  ext.updateDeviceInfo({ lid: true });
  await vi.advanceTimersByTimeAsync(5000);
  expect([(await result).success, orders.length]).toEqual([false, count]);
});

test.each([
  [1, true],
  [0, false],
])('a head is not put to sleep without its liquid, as it would dry: %i', async (head, success) => {
  // The empty entry stops an order for both heads, but not one for head 1 alone.
  const moisturizing = [{}, { exist: true, level: 2 }];
  const { ext, orders } = createMovingPrinter({ maintenanceTank: () => ({ moisturizing }) });
  const result = new HeadWakeService(ext).run({ head: head as 0, switchStatus: 1 });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await result).toEqual(success ? { success } : { success, reason: 'device.pv220.5129.content' });
  expect(roadsOf(orders)).toEqual(success ? [1] : []);
});
