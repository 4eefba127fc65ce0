/*
 * Sends cleaning orders to a simulated printer and checks both the answer and the list of orders
 * that reached it. Faults and peripherals set how the printer responds, and `push` plays the
 * reports it sends by itself. The clock is faked, so waits of minutes pass at once. Tests that
 * only need the outcome use `clean`, which runs the clock until no timer is left; where the moment
 * of a report matters, the test calls the printer directly and moves the clock step by step.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createMovingPrinter } from '../fake-moving-printer';
import { startHeadProtectPending } from '../process/head-protect-pending';
import type { UvInfo } from '../uv-info';
import type { CleanOrder } from './guided-printer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const standard: CleanOrder = { action: 'standard', head: 0 };
type Printer = ReturnType<typeof createMovingPrinter>;

async function clean({ ext }: Printer, order: Partial<CleanOrder> = {}) {
  // The catch is attached before the clock runs, so a rejection in the meantime isn't reported as
  // unhandled. Answers and errors come back alike, and the tests look at `success` or `code` on
  // either.
  const result = ext.cleanPrintHead({ ...standard, ...order }).catch((error) => error);
  // Awaiting the result first would hang, as the faked clock stands still until it is moved.
  await vi.runAllTimersAsync();
  return result;
}

test('a head is lifted, and cleaned until the printer says so', async () => {
  const printer = createMovingPrinter();
  expect(await clean(printer)).toEqual({ success: true });
  // The order of the two entries matters: the head has to be up before the cleaning starts.
  expect(printer.orders).toEqual([
    'motionAbsoluteMove {"coor":{"z":0},"speed":1200}',
    'cleanPrintHead {"action":"standard","head":0}',
  ]);
  printer.faults.cleanPrintHead = { code: 1, message: 'interrupted' };
  expect(await clean(printer, { skipZReset: true })).toMatchObject({ success: false });
  printer.faults.cleanPrintHead = 'lost';
  expect(await clean(printer)).toMatchObject({ success: false });
});

test('a head that could not be lifted is not cleaned', async () => {
  const printer = createMovingPrinter();
  printer.faults.motionAbsoluteMove = { code: 1, message: 'blocked' };
  expect(await clean(printer)).toMatchObject({ success: false });
  // The single order is the refused lift; a cleaning sent after it would make two.
  expect(printer.orders).toHaveLength(1);
});

test.each([true, false])(
  'no head is moved or cleaned once the run around a cleaning is cancelled (lifted already: %s)',
  async (skipZReset) => {
    const cancelled = new AbortController();
    const printer = createMovingPrinter({
      async getPeripheralStatus() {
        // The cancel arrives in the middle of the checks, while the lid is being queried. The next
        // order would be the lift, or the cleaning itself if the lift is skipped, so both cases
        // are tried.
        cancelled.abort();
        return { lid: false };
      },
    });
    await clean(printer, { internal: true, skipZReset, signal: cancelled.signal });
    expect(printer.orders).toEqual([]);
  },
);

// Each row gives the order, the state of the printer, its peripherals and whether the cleaning is
// done. The two rows in calibration differ only in `internal`, which lets a calibration clean the
// head while cleanings from elsewhere are refused.
test.each<[string, Partial<CleanOrder>, UvInfo, object, boolean]>([
  ['of the kind that prints a pattern', { action: 'nozzle' }, { connected: false }, {}, false],
  ['of a busy printer', {}, { currentDeviceMode: 'WorkPlay' }, {}, false],
  ['of a printer in calibration', {}, { currentDeviceMode: 'Calibration' }, {}, false],
  [
    'that belongs to the running calibration',
    { internal: true },
    { currentDeviceMode: 'Calibration' },
    {},
    true,
  ],
  ['below an open lid', {}, {}, { lid: true }, false],
])('whether a cleaning %s is done', async (_, order, info, peripherals, isDone) => {
  const printer = createMovingPrinter();
  const { ext, orders } = printer;
  ext.updateDeviceInfo(info);
  ext.inCalibrationSession = info.currentDeviceMode === 'Calibration';
  Object.assign(printer.peripherals, peripherals);
  expect(await clean(printer, order)).toMatchObject({ success: isDone });
  // A refused cleaning must not leave a trace on the printer either, not even a lifted head.
  expect(orders.length > 0).toBe(isDone);
});

test('a printer whose return to idle went unreported can be cleaned at the second tap', async () => {
  const printer = createMovingPrinter({
    // Idle is reported only when the state is asked for. The first tap still finds Clean and is
    // refused, but by the second the mode has been corrected.
    syncDeviceState: () => printer.push('DEVICE_STATE', { mode: 'Idle' }),
  });
  printer.push('DEVICE_STATE', { mode: 'Clean' });
  expect(await clean(printer)).toMatchObject({ success: false });
  expect(await clean(printer)).toEqual({ success: true });
});

test('a cleaning that follows another step of the same run waits for the end of that step', async () => {
  const printer = createMovingPrinter();
  printer.push('DEVICE_STATE', { mode: 'Motion' });
  // The step ends after 300 ms. An internal order has to wait for that instead of failing because
  // the printer is busy.
  setTimeout(() => printer.push('DEVICE_STATE', { mode: 'Idle' }), 300);
  expect(await clean(printer, { internal: true })).toEqual({ success: true });
});

test('a cleaning fails when the printer is lost', async () => {
  const printer = createMovingPrinter();
  printer.ext.updateDeviceInfo({ connected: false });
  expect(await clean(printer)).toMatchObject({ code: 'COMMON_DISCONNECTED' });
});

test('a cleaning whose printer is lost during the checks reports that, not an open lid', async () => {
  const printer = createMovingPrinter({
    getPeripheralStatus() {
      // The link goes before the error is thrown, so the failed query of the lid must be put down
      // to the lost connection.
      printer.ext.updateDeviceInfo({ connected: false });
      throw new Error('lost');
    },
  });
  expect(await clean(printer)).toMatchObject({ code: 'COMMON_DISCONNECTED' });
});

test.each<[string, (ext: Printer['ext']) => Promise<{ success: boolean }>]>([
  ['a cleaning', (ext) => ext.cleanPrintHead(standard)],
  ['a waking of heads', (ext) => ext.wakePrintHead({ head: 0 })],
])('%s goes on without the LAN, and its end is reported through the cloud', async (_, order) => {
  const { ext, orders } = createMovingPrinter();
  const result = order(ext);
  // The LAN may only drop once the order has gone out; earlier, the loss would hit the checks
  // instead. `waitFor` moves the faked clock itself while it polls.
  await vi.waitFor(() => expect(orders.at(-1)).toMatch(/cleanPrintHead|switchMoisturizingInk/));
  ext.onConnectStatusChange(false, true);
  await vi.runAllTimersAsync();
  expect(await result).toEqual({ success: true });
});

// The order itself fails after 40 s. At 1 s the result comes before that failure, at 100 s and 200
// s long after it, and the reported result has to win each time.
test.each([1000, 100_000, 200_000])(
  'a cleaning of %i ms succeeds though the answer to its order is lost',
  async (ms) => {
    const printer = createMovingPrinter({
      async cleanPrintHead() {
        printer.push('DEVICE_STATE', { mode: 'Clean' });
        setTimeout(() => printer.push('CLEAN_RESULT', { info: { code: 0 } }), ms);
        await sleep(40_000);
        throw new Error('timeout');
      },
    });
    expect(await clean(printer)).toEqual({ success: true });
  },
);

test.each(['Idle', 'Calibration'])(
  'a printer that is back at %s is free, though the end of its cleaning was never reported',
  async (mode) => {
    const { ext, push, orders, faults } = createMovingPrinter();
    faults.cleanPrintHead = 'lost';
    const result = ext.cleanPrintHead({ ...standard, action: 'initial_ink' });
    await vi.waitFor(() => expect(orders.at(-1)).toContain('cleanPrintHead'));
    push('DEVICE_STATE', { mode: 'Clean' });
    await vi.advanceTimersByTimeAsync(60_000);
    // A minute in Clean without any further report is no reason to give up: the run must still
    // block others.
    expect(ext.runs.isUnderWay()).toBe(true);
    push('DEVICE_STATE', { mode });
    // Once the printer has left Clean, 30 s without a result are enough to end the run as failed
    // and free the printer.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await result).toMatchObject({ success: false });
    expect(ext.runs.isUnderWay()).toBe(false);
  },
);

test('a first filling with ink goes on, though it rests for long between two steps', async () => {
  const { ext, push, faults } = createMovingPrinter();
  faults.cleanPrintHead = 'lost';
  const result = ext.cleanPrintHead({ ...standard, action: 'initial_ink' });
  await vi.advanceTimersByTimeAsync(5000);
  push('DEVICE_STATE', { mode: 'Clean' });
  await vi.advanceTimersByTimeAsync(60_000);
  push('DEVICE_STATE', { mode: 'Idle' });
  // A rest of 19 s must not count as the end, while the test above expects the run to be over
  // after 30 s. A changed waiting time has to stay between the two.
  await vi.advanceTimersByTimeAsync(19_000);
  push('DEVICE_STATE', { mode: 'Clean' });
  await vi.advanceTimersByTimeAsync(60_000);
  push('CLEAN_RESULT', { info: { code: 0 } });
  await vi.advanceTimersByTimeAsync(1000);
  expect(await result).toEqual({ success: true });
});

test('a long cleaning before a print counts as care of the head, until its end is reported', () => {
  const { ext, push } = createMovingPrinter();
  const state = () => ext.deviceInfo.cleaningState;
  // The estimate may come as text or as a number; '120' and 120 both give 120 seconds.
  push('CLEAN_START', { info: { estimate_time: '120' } });
  expect(state()).toEqual({ status: 'cleaning', totalSeconds: 120, kind: 'clean' });
  // From here on, the next start counts as care of the head. The result further down ends this
  // too, so the last start is a plain cleaning again.
  startHeadProtectPending(ext, null);
  push('CLEAN_START', { info: { estimate_time: 120 } });
  expect(state()).toMatchObject({ kind: 'headCare' });
  push('CLEAN_RESULT', { info: { code: 0 } });
  expect(state()).toEqual({ status: 'idle', totalSeconds: 0, kind: 'clean' });
  expect(ext.reactiveData.headProtectPending).toMatchObject({ active: false });
  // An estimate that isn't a number becomes 0, so no NaN reaches the state.
  push('CLEAN_START', { info: { estimate_time: 'soon' } });
  expect(state()).toMatchObject({ totalSeconds: 0, kind: 'clean' });
});
