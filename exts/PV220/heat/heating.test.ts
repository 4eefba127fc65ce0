/*
 * These tests drive a fake printer through heating and cooling and look at the orders that reach
 * its startHeating mock, where 30 is a warm head and 25 a cooled one. Several of them turn on what
 * happens between a heating order and a later stop: a print in the queue, a second heating or an
 * answer that never comes.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import { UvSku } from '../model/hardware';
import type { UvTask } from '../queue/uv-task';

afterEach(() => vi.unstubAllGlobals());

test('a head is heated only within its allowed temperatures', async () => {
  const startHeating = vi.fn(() => ({}));
  const { ext } = createFakeUvPrinter({ startHeating });
  await ext.startHeating(1, 50);
  // Head 1 is chosen, so the override of 50 goes to it alone and the other head gets the stop
  // target of 25.
  expect(startHeating).toHaveBeenCalledWith({
    data: expect.objectContaining({ target_temp1: 50, target_temp2: 25 }),
  });
  // NaN is refused as well, because the range test is negated: both of its comparisons are false
  // for NaN.
  for (const target of [500, -1, Number.NaN]) {
    await expect(ext.startHeating(0, target)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  }
  // Still the one call from above, so the refused targets fail before an order goes out.
  expect(startHeating).toHaveBeenCalledOnce();
});

test.each([
  ['are cooled when the printer is left', [], 25],
  ['stay warm for a print', [{ id: 'T1' }], 30],
])('heated heads %s', async (_, deviceProTasks, target) => {
  const startHeating = vi.fn((_request: { data: object }) => ({}));
  const { ext } = createFakeUvPrinter({ startHeating });
  await ext.startHeating(1);
  ext.taskQueue.deviceProTasks = deviceProTasks as UvTask[];
  await ext.endFrameAndRuns();
  // With a task in the queue no cooling order is sent, so the last call is still the heating one
  // with 30.
  expect(startHeating.mock.lastCall![0].data).toMatchObject({ target_temp1: target });
});

test('heads that are heated again while their cooling is being answered are cooled when the printer is left', async () => {
  const startHeating = vi.fn((_request: { data: object }) => ({}));
  const { ext } = createFakeUvPrinter({ startHeating });
  await ext.startHeating(1);
  // The stop starts first and the heating overtakes it. WarmHeads.cool() must then keep its record
  // of heated heads, or leaving the printer would find nothing to cool.
  await Promise.all([ext.stopHeating(), ext.startHeating(1)]);
  await ext.endFrameAndRuns();
  expect(startHeating.mock.lastCall![0].data).toMatchObject({ target_temp1: 25 });
});

test.each([
  ['gets it again', false, 25],
  ['keeps them warm when they were heated again since', true, 30],
])('a printer that has lost the order to cool its heads %s', async (_, isHeatedAnew, target) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const startHeating = vi.fn(async (_request: { data: object }) => ({}));
  const { ext } = createFakeUvPrinter({ startHeating });
  await ext.startHeating(1);
  startHeating.mockReturnValueOnce(new Promise(() => undefined));
  // Not awaited, as this order is never answered and the clock that triggers the repeat only
  // advances below.
  void ext.endFrameAndRuns();
  if (isHeatedAnew) await ext.startHeating(1);
  await vi.advanceTimersByTimeAsync(4000);
  // Heating, the lost order, then either its repeat (25) or the new heating (30): three calls in
  // both cases.
  expect(startHeating).toHaveBeenCalledTimes(3);
  expect(startHeating.mock.lastCall![0].data).toMatchObject({ target_temp1: target });
});

test.each([
  ['runs', 'START_PROCESS'],
  ['is still sent', 'TRANSFERRING'],
  ['waits for the cleaning of its head', 'CLEAN'],
] as const)(
  'ending the heat for the next print does not cool the print that %s',
  async (_, currentStatus) => {
    const startHeating = vi.fn((_request: { data: object }) => ({}));
    const { ext } = createFakeUvPrinter({ startHeating });
    ext.updateDeviceInfo({ sku: UvSku.DOUBLE_UV, currentStatus });
    ext.taskQueue.deviceProTasks = [{ id: 'T1' }] as UvTask[];
    await ext.startHeating(2);
    await ext.stopHeating();
    // One order in all: head 2 was asked for, but a print warms both heads, and the stop sends
    // nothing.
    expect(startHeating.mock.calls.map(([{ data }]) => data)).toEqual([
      expect.objectContaining({ target_temp1: 30, target_temp2: 30 }),
    ]);
    // Nor does it stay hotter than a print needs.
    await ext.startHeating(0, 50);
    await ext.stopHeating();
    // After an override, stopping during a print heats again without it, so 50 falls to 30 and not
    // to 25.
    expect(startHeating.mock.lastCall![0].data).toMatchObject({ target_temp1: 30, target_temp2: 30 });
    ext.taskQueue.deviceProTasks = [];
    ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
    await ext.stopHeating();
    expect(startHeating.mock.lastCall![0].data).toMatchObject({ target_temp1: 25, target_temp2: 25 });
  },
);
