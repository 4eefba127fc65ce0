/*
 * Runs the nozzle inspection against a simulated printer and checks both the result it reports and
 * the orders it sends. Each test builds its printer with `createInspection`, starts `nozzle.run`
 * without awaiting it, and moves a fake clock forward while it pushes device states or changes
 * `ext`. The order log is then compared, often exactly, because one order too many could stop
 * somebody else's work. `isHot` is the only state that tests change at module level, and it is
 * reset before each of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMovingPrinter, type MovingPrinter } from '../fake-moving-printer';
import { inScanFolder } from '../scan/scan-folder';
import {
  type InspectedPrinter,
  type NozzleInspectionOptions,
  NozzleInspectionService,
} from './nozzle-inspection';

let isHot = false;

/**
 * `answers` replaces replies of the simulated printer, for example with a rejected promise.
 * `isOverheatedNow` reads `isHot` when it is called, so a test can still change the flag after the
 * printer has been built.
 */
function createInspection(answers?: Parameters<typeof createMovingPrinter>[0]) {
  const printer = createMovingPrinter(answers);
  const services = { headTemp: { isOverheatedNow: async () => isHot } };
  Object.defineProperty(printer.ext, 'services', { value: services });
  return { ...printer, nozzle: new NozzleInspectionService(printer.ext as unknown as InspectedPrinter) };
}

beforeEach(() => {
  vi.useFakeTimers();
  isHot = false;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const both: NozzleInspectionOptions = { head: 0, plate: 'big' };
/**
 * Gives the inspection two minutes of fake time before awaiting it. Awaiting it directly would
 * hang wherever a step waits for a timer, as nothing else moves the clock.
 */
const run = async (result: Promise<unknown>) => {
  await vi.advanceTimersByTimeAsync(120_000);
  return result;
};

test('both heads print their patterns, one after the other, and the plate goes back', async () => {
  const { nozzle, orders, read2Buffer, ext } = createInspection();
  // Without a grating the patterns come from the gratingless folder, which the paths expected
  // below show.
  ext.updateDeviceInfo({ static: { gratingExists: false } });
  expect(await run(nozzle.run({ ...both, printNum: 2 }))).toEqual({ success: true });
  expect(read2Buffer.mock.calls.flat()).toEqual([
    '/app/nozzle-inspection-gratingless/large-head1-uv1.zip',
    '/app/nozzle-inspection-gratingless/large-head2-uv2.zip',
  ]);
  const print = 'startPrintCalibration {"printNum":2}';
  // Moves are filtered out, so this fixes only the sequence of the calibration orders: one start,
  // one scan, a print for each head, one finish.
  expect(orders.filter((order) => !order.startsWith('motion'))).toEqual([
    'startCalibration',
    expect.stringMatching('scanStart'),
    print,
    print,
    'finishCalibration',
  ]);
  expect(orders.at(-2)).toBe('motionAbsoluteMove {"coor":{"z":0},"speed":1200}');
});

test('an inspection that is cancelled between two steps does not go on', async () => {
  const { nozzle, push, faults, orders } = createInspection();
  faults.startPrintCalibration = 'lost';
  const result = nozzle.run(both);
  await vi.advanceTimersByTimeAsync(2000);
  // The printer does begin the pattern although its start was reported as lost, and is idle again
  // a minute later when the cancel comes.
  push('DEVICE_STATE', { mode: 'Calibration' });
  await vi.advanceTimersByTimeAsync(60_000);
  push('DEVICE_STATE', { mode: 'Idle' });
  void nozzle.cancel();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await result).toMatchObject({ cancelled: true });
  // Empties the log in place, since the simulated printer keeps writing to this same array. What
  // follows is then only the reaction to the late calibration mode, which has to be exactly one
  // cancel.
  orders.length = 0;
  push('DEVICE_STATE', { mode: 'Calibration' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(orders).toEqual(['cancelCalibration']);
});

// The counterpart of the test above: here a later calibration mode must not be answered with a
// cancel. Each row gives the mode reported before the end and the way the inspection ends, either
// by the printer's cancel event or by `nozzle.cancel`.
test.each([
  ['somebody else has ended', 'Idle', ({ push }: MovingPrinter) => push('CALIBRATION_CANCEL', {})],
  ['was cancelled on its way', 'Motion', (_: MovingPrinter, cancel: () => void) => cancel()],
])('after an inspection that %s another phone’s inspection is left alone', async (_, mode, end) => {
  // `nozzle` is split off because the row's `end` callback takes the plain printer and gets the
  // cancel as a separate function.
  const { nozzle, ...printer } = createInspection();
  const { push, faults, orders } = printer;
  faults.startPrintCalibration = 'lost';
  const result = nozzle.run(both);
  await vi.advanceTimersByTimeAsync(2000);
  push('DEVICE_STATE', { mode: 'Calibration' });
  await vi.advanceTimersByTimeAsync(60_000);
  push('DEVICE_STATE', { mode });
  end(printer, () => void nozzle.cancel());
  await vi.advanceTimersByTimeAsync(2000);
  push('DEVICE_STATE', { mode: 'Idle' });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await result).toMatchObject({ cancelled: true });
  orders.length = 0;
  push('DEVICE_STATE', { mode: 'Calibration' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(orders).toEqual([]);
});

test('an inspection does not wait for another printer that is calibrated for minutes', async () => {
  let finish = () => {};
  // Stays pending until `finish` is called, and belongs to a different printer object, `{}`.
  const calibration = inScanFolder({}, () => new Promise<void>((resolve) => (finish = resolve)));
  const inspected = vi.fn();
  void createInspection().nozzle.run(both).then(inspected);
  await vi.advanceTimersByTimeAsync(120_000);
  // No fake time passes from here on, so an inspection that had queued behind the calibration
  // could not get through its timed steps before the check.
  finish();
  await calibration;
  expect(inspected).toHaveBeenCalledWith({ success: true });
});

test('a garment plate is not lifted against the head, even if the sensor sees nothing on it', async () => {
  const { nozzle, orders, peripherals } = createInspection();
  peripherals.pallet = 3;
  await run(nozzle.run({ head: 1, plate: 'dtg' }));
  expect(orders).toContainEqual(expect.stringMatching('scanStart .*"z":80,'));
});

/**
 * Title, options laid over `both`, a change to the printer before the run, and the fields expected
 * besides `success: false`.
 */
type Situation = [string, Partial<NozzleInspectionOptions>, (printer: MovingPrinter) => void, object];

// Each refusal has to come before the first order. The results are compared with `toEqual`, so a
// further field such as `cancelled` would fail the row too.
test.each<Situation>([
  ['on a roll', { plate: 'roll' }, () => {}, { reason: 'device.pv220.not_supported' }],
  [
    'with an open lid',
    {},
    ({ peripherals }) => Object.assign(peripherals, { lid: true }),
    { reason: 'device.pv220.close_lid_before_nozzle' },
  ],
  [
    'while it is cleaned',
    {},
    ({ ext }) => ext.updateDeviceInfo({ currentDeviceMode: 'Clean' }),
    { reason: 'device.pv220.cleaning_2' },
  ],
  [
    'of a head that is not there',
    { head: 2 },
    ({ ext }) => ext.updateDeviceInfo({ sku: 0 }),
    { reason: 'device.pv220.nozzle_inspection_failed' },
  ],
  [
    'with hot heads',
    {},
    () => {
      isHot = true;
    },
    { reason: '', blockedBy: 'headTempHigh' },
  ],
  ['on another plate', { plate: 'small' }, () => {}, { reason: 'device.pv220.plate_small_not_installed' }],
  [
    'on the plate of a print that has just begun',
    { plate: 'small' },
    ({ ext }) =>
      Object.assign((ext as unknown as InspectedPrinter).services.headTemp, {
        // Changes the mode while the temperature is being checked and returns undefined, which
        // counts as not hot. The refusal can therefore only come from a mode that is read after
        // this check, and it has to win over the missing small plate.
        async isOverheatedNow() {
          ext.updateDeviceInfo({ currentDeviceMode: 'WorkPlay' });
        },
      }),
    { reason: 'device.pv220.processing' },
  ],
])('nothing moves %s', async (_, options, arrange, expected) => {
  const printer = createInspection();
  arrange(printer);
  const result = await run(printer.nozzle.run({ ...both, ...options }));
  expect(result).toEqual({ success: false, ...expected });
  expect(printer.orders).toEqual([]);
});

test('a printer out of reach is a failure of the call', async () => {
  const { nozzle, ext } = createInspection();
  ext.connected = false;
  // `describe` turns only cancellations, refusals and calibration failures into a result. Other
  // errors are thrown on, so the caller gets a rejection here.
  await expect(nozzle.run(both)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
});

// Each row holds a title, the event that ends the run, the expected result and the exact orders
// sent from that event on. `cancel` goes on to `stopByMode`, while `abortByFirmware` merely aborts
// the run, hence no `stopMotion` in the second row.
test.each<[string, (printer: ReturnType<typeof createInspection>) => unknown, object, string[]]>([
  [
    'a cancel',
    ({ nozzle }) => nozzle.cancel(),
    { cancelled: true, reason: 'device.pv220.cancel_success' },
    ['cancelCalibration', 'stopMotion', 'cancelCalibration'],
  ],
  [
    'the printer itself',
    ({ nozzle }) => nozzle.abortByFirmware(),
    { cancelled: true, reason: 'device.pv220.cancel_success' },
    ['cancelCalibration'],
  ],
  [
    'an opened lid',
    ({ push }) => push('PERIPHERAL_LID', { state: true }),
    { reason: 'device.pv220.close_lid_before_nozzle' },
    ['cancelCalibration', 'cancelCalibration'],
  ],
  [
    'a lost link',
    ({ ext }) => ext.updateDeviceInfo({ localConnected: false }),
    { reason: 'device.pv220.onboarding.link_lost' },
    ['cancelCalibration', 'cancelCalibration'],
  ],
])('%s ends a running inspection and its calibration mode', async (_, end, expected, last) => {
  const printer = createInspection();
  const { nozzle, orders, ext } = printer;
  const result = nozzle.run(both);
  await vi.advanceTimersByTimeAsync(500);
  ext.updateDeviceInfo({ currentDeviceMode: 'Motion' });
  // A second run is refused while the first holds the tag, and must not disturb it. The orders are
  // counted only afterwards, so that the slice below begins with the ending itself.
  expect(await nozzle.run(both)).toMatchObject({ reason: 'device.pv220.nozzle_inspecting' });
  const count = orders.length;
  void end(printer);
  expect(await run(result)).toEqual({ success: false, ...expected });
  expect(orders.slice(count)).toEqual(last);
  // Both have to be cleared, or the next `run` would be refused as still inspecting.
  expect([nozzle.isRunning(), ext.inCalibrationSession]).toEqual([false, false]);
});

test('a cancel that the printer has not received fails, also if the pattern is reported as a print', async () => {
  const cancelCalibration = () => Promise.reject(new Error('timeout'));
  const { nozzle, ext } = createInspection({ cancelCalibration });
  // The handler is attached at once because the run rejects while the clock is being advanced,
  // before anybody awaits it. Otherwise that would count as an unhandled rejection. The error then
  // arrives as an ordinary value.
  const result = nozzle.run(both).catch((error) => error);
  await vi.advanceTimersByTimeAsync(500);
  ext.updateDeviceInfo({ currentDeviceMode: 'WorkPlay' });
  void nozzle.cancel();
  expect(await run(result)).toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
});

test('a pattern that begins just after its cancel is cancelled again, also if it is reported as a print', async () => {
  const { nozzle, orders, ext } = createInspection();
  const result = nozzle.run(both);
  await vi.advanceTimersByTimeAsync(500);
  void nozzle.cancel();
  // The mode changes only after the cancel has been called, so the first cancel order can't have
  // ended this pattern and a second one is expected.
  ext.updateDeviceInfo({ currentDeviceMode: 'WorkPlay' });
  expect(await run(result)).toMatchObject({ cancelled: true });
  expect(orders.slice(-2)).toEqual(['cancelCalibration', 'cancelCalibration']);
});

test('an inspection that is cancelled during its first check does not begin', async () => {
  const { nozzle, orders } = createInspection();
  const result = nozzle.run(both);
  // No time has passed, so `run` is still in its plate check and `isRunning` is false. The cancel
  // works nevertheless, because `run` starts watching for it before that check and `cancel` calls
  // `cancelRun` before it returns early.
  await nozzle.cancel();
  expect(await run(result)).toMatchObject({ success: false, cancelled: true });
  expect(orders).toEqual([]);
});

test('after a failed pattern no other one is printed', async () => {
  const { nozzle, orders, faults } = createInspection();
  faults.startPrintCalibration = { code: 3 };
  const result = await run(nozzle.run(both));
  expect(result).toEqual({ success: false, reason: 'device.pv220.nozzle_inspection_failed' });
  // With head 0 a second pattern would follow. The cancel comes directly after the first failed
  // print instead, and the `{}` shows that a missing `printNum` is left out of the order.
  expect(orders.slice(-2)).toEqual(['startPrintCalibration {}', 'cancelCalibration']);
});
