/*
 * Drives moves, height measurements, lifts, hand moves and stops against a simulated printer on a
 * fake clock. A test builds the printer, sets what goes wrong through `faults`, overridden
 * requests or pushed reports, and then checks both the outcome and `orders`, the list of what the
 * printer was told. Tests about a single outcome hand the task to `ended`, which moves the clock
 * until the time limits have run out. Tests about something that happens midway start the task
 * without awaiting it, move the clock a little, and only then cancel, push a report or open the
 * lid.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { uploadPrxFileAndStartPrint } from '../calibration/calibration-print';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { createMovingPrinter } from '../fake-moving-printer';
import { createFakeUvPrinter } from '../fake-printer';
import type { UvTask } from '../queue/uv-task';
import type { UvInfo } from '../uv-info';
import type { UvRequest } from '../uv-printer';
import { absoluteMoveAndWait, type MoveTarget } from './absolute-move';
import { type Halt, haltHead } from './halt-head';
import { getLiftHeightData, printZAxisLiftHeight, scanZAxisLiftHeight } from './lift-height';

// The clock has to be fake before a printer is created, or timers that it starts would run in real
// time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Ten minutes on the fake clock, so that a task with several limits in a row, such as the 8 s for
 * an answer and the 8 s for coming to rest, has settled.
 */
const LONGEST_MS = 600_000;

/** The outcome of a task, after the time that the printer takes for it. */
async function ended<T>(task: Promise<T>, ms = LONGEST_MS): Promise<T | Error> {
  // The handler is attached before the clock moves. A task that fails during the advance would
  // otherwise count as an unhandled rejection and fail the run. The error becomes a plain value
  // that a test can match.
  const outcome = task.catch((error: Error) => error);
  // The async variant lets promise callbacks run between timers, which a chain of orders and
  // reports needs. A task that is still open after `ms` keeps the caller waiting, as nothing moves
  // the clock any more.
  await vi.advanceTimersByTimeAsync(ms);
  return outcome;
}
/**
 * An order with data is noted as its name, a space and JSON without spaces: `motionAbsoluteMove
 * {"coor":{"z":46}}` gives `{ z: 46 }`. Orders such as `stopMotion` don't begin with "motion" and
 * add nothing.
 */
const coordinatesOf = (orders: string[]) =>
  orders.flatMap((order) => (order.startsWith('motion') ? JSON.parse(order.split(' ')[1]!).coor : []));

// A larger z brings the plate nearer to the head. So it is lowered before the sideways ways (60 to
// 0, then x) and raised after them (x and y, then 20 to 80). From an unknown height it goes down
// to 0 first, even if the target is 10.
test.each<[MoveTarget, number | undefined, object[]]>([
  [{ x: 5, z: 0 }, 60, [{ z: 0 }, { x: 5 }]],
  [{ z: 10, y: 6 }, undefined, [{ z: 0 }, { y: 6 }, { z: 10 }]],
  [{ z: 80, x: 5, y: 6 }, 20, [{ x: 5 }, { y: 6 }, { z: 80 }]],
  [{ z: 10, y: 6 }, 20, [{ z: 10 }, { y: 6 }]],
])('on its way to %o from height %i the head never hits what lies on the plate', async (target, z, ways) => {
  const { ext, orders } = createMovingPrinter({ getAxisPosition: () => ({ z }) });
  expect(await ended(absoluteMoveAndWait(ext, target))).toBeUndefined();
  expect(coordinatesOf(orders)).toEqual(ways);
});

test.each<[object | 'lost', string, string]>([
  [{ code: 3 }, 'MOVE_RESULT_FAILED', 'code=3'],
  [{ code: 3, msg: 'axis blocked' }, 'MOVE_RESULT_FAILED', 'axis blocked'],
  ['lost', 'MOVE_NO_RESULT', 'timeout'],
])('after a move that ends with %o the next axis does not move', async (fault, code, text) => {
  const { ext, orders, faults } = createMovingPrinter();
  faults.motionAbsoluteMove = fault;
  // x goes before y, so a single order shows that y was held back. Going on from an unknown or
  // failed place could bring the head somewhere unexpected.
  const error = await ended(absoluteMoveAndWait(ext, { x: 5, y: 6 }));
  expect(error).toMatchObject({ code, axis: 'x', message: expect.stringContaining(text) });
  expect(orders).toHaveLength(1);
});

test('a move whose report got lost has ended when the printer stands at its end', async () => {
  // Only x is known to the printer here. The lost report of x can be made good by asking for the
  // place, so y is ordered too; y can't be confirmed that way, and the error names it.
  const position = { x: 5 };
  const { ext, orders, faults } = createMovingPrinter({ getAxisPosition: () => position });
  faults.motionAbsoluteMove = 'lost';
  expect(await ended(absoluteMoveAndWait(ext, { x: 5, y: 6 }))).toMatchObject({ axis: 'y' });
  expect(orders).toHaveLength(2);
});

test('a cancel and a lost link end a way at once', async () => {
  const { ext, orders, faults } = createMovingPrinter();
  faults.motionAbsoluteMove = 'lost';
  const abort = new AbortController();
  const cancelled = absoluteMoveAndWait(ext, { x: 5, y: 6 }, abort.signal).catch((error) => error);
  // By now the order is out and the way waits for a report that won't come, so only the abort can
  // end it before its time limit.
  await vi.advanceTimersByTimeAsync(2000);
  abort.abort();
  expect(await cancelled).toMatchObject({ isDeviceCancellation: true });
  const lost = absoluteMoveAndWait(ext, { x: 5, y: 6 }).catch((error) => error);
  await vi.advanceTimersByTimeAsync(10);
  ext.emit('disconnect');
  expect(await lost).toMatchObject({ code: 'MOVE_NO_RESULT' });
  // One order for x from each of the two ways: neither went on to y after it was ended.
  expect(orders).toHaveLength(2);

  // Also when the cloud is still connected: the last report may have been lost with the LAN.
  const lostWithLan = absoluteMoveAndWait(ext, { x: 5 }).catch((error) => error);
  await vi.advanceTimersByTimeAsync(10);
  ext.onConnectStatusChange(false, true);
  expect(await lostWithLan).toMatchObject({ code: 'MOVE_NO_RESULT' });
});

test('a cancel ends a measurement at once, though the printer’s settings are still awaited', async () => {
  // Settings that never arrive. A measurement asks for them before it moves anything, so a signal
  // that was only looked at between the steps would leave it hanging here.
  const { ext, orders } = createMovingPrinter({ baseConfig: () => new Promise(() => {}) });
  const abort = new AbortController();
  const end = vi.fn();
  scanZAxisLiftHeight(ext, { signal: abort.signal }).catch(end);
  abort.abort();
  await vi.advanceTimersByTimeAsync(10);
  expect(end).toHaveBeenCalledWith(expect.objectContaining({ isDeviceCancellation: true }));
  expect(orders).toEqual([]);
});

// The first row also has the `sta` of a polluted light path, but a missing detection is checked
// first. A null height is read as 0 and so falls below the minimum of 10. The last column tells
// whether the height of 40 from the first measurement survives: it does when nothing was detected,
// also for 255, which lies above the highest lift, and is forgotten after the other faults.
test.each<[object, string, object | undefined, boolean]>([
  [{ is_detect: false, sta: 2 }, 'SCAN_NO_DETECT', undefined, true],
  [{ detect_code: 2 }, 'SCAN_LIGHT_PATH_POLLUTION', { code: 2 }, false],
  [{ sta: 1, z_coord: 12.3 }, 'SCAN_OBSTRUCTION_OR_OVERFLOW', { code: 1, z: '12.30' }, false],
  [{ z_coord: 4 }, 'SCAN_Z_BELOW_MINIMUM', { z_min: 10, z: '4.00' }, false],
  [{ z_coord: null }, 'SCAN_Z_BELOW_MINIMUM', { z_min: 10, z: '0.00' }, false],
  [{ z_coord: 255 }, 'SCAN_NO_DETECT', undefined, true],
])('a height of %o is refused as %s', async (info, code, args, isKeptBefore) => {
  const { ext, faults } = createMovingPrinter();
  await ended(scanZAxisLiftHeight(ext));
  expect(getLiftHeightData(ext)).toMatchObject({ z_coord: 40 });
  faults.scanStart = info;
  expect(await ended(scanZAxisLiftHeight(ext))).toMatchObject({ code, args });
  expect(getLiftHeightData(ext) !== undefined).toBe(isKeptBefore);
});

// The measured top is 40. Without any offset from the printer the default of 6 gives 46. A scan
// without an offset of its own takes that of the print, 40 + 5 = 45. With its own, 40 + 8.004 is
// rounded to hundredths, which gives 48.
test.each<[UvInfo, boolean, number]>([
  [{}, true, 46],
  [{ zValueOffset: 5 }, false, 45],
  [{ zValueOffset: 5, scanHeightOffset: 8.004 }, false, 48],
])('with %o the head rises above what was measured (for a print: %s)', async (info, isPrint, z) => {
  const { ext, orders } = createMovingPrinter();
  expect(await ended(printZAxisLiftHeight(ext))).toMatchObject({ code: 'NO_LIFT_HEIGHT_DATA' });
  ext.updateDeviceInfo(info);
  await ended(scanZAxisLiftHeight(ext));
  // Emptied in place, as the printer goes on writing to this same array. What is left afterwards
  // are the orders of the lift alone, without those of the measurement.
  orders.length = 0;
  await ended(printZAxisLiftHeight(ext, { isPrint }));
  expect(coordinatesOf(orders)).toEqual([{ z }]);
});

// Both a 1 and a missing flag count as detected. Were the height kept as text, '40' plus the
// offset 6 would become '406' instead of 46.
test.each([1, null])(
  'a height that arrives as text is read as a number (is_detect: %s)',
  async (is_detect) => {
    const { ext, orders, faults } = createMovingPrinter();
    faults.scanStart = { is_detect, z_coord: '40' };
    await ended(scanZAxisLiftHeight(ext));
    orders.length = 0;
    await ended(printZAxisLiftHeight(ext));
    expect(coordinatesOf(orders)).toEqual([{ z: 46 }]);
  },
);

test('the distance from plate to head is asked each time, as another phone may have calibrated it', async () => {
  // Each request for the settings fails unless an answer is queued for it. The measurement puts up
  // with that, but the first lift doesn't, since no offset has arrived yet.
  const baseConfig = vi.fn().mockRejectedValue(new Error('busy'));
  const { ext, orders } = createMovingPrinter({ baseConfig });
  await ended(scanZAxisLiftHeight(ext));
  orders.length = 0;
  expect(await ended(printZAxisLiftHeight(ext))).toMatchObject({ code: 'SCAN_FAILED' });
  expect(orders).toEqual([]);
  for (const zValueOffset of [4, 2]) {
    baseConfig.mockResolvedValueOnce({ zValueOffset });
    await ended(printZAxisLiftHeight(ext));
  }
  // The printer is busy again, so the last distance counts.
  await ended(printZAxisLiftHeight(ext));
  // 40 + 4, then 40 + 2. The third lift gets no answer and uses the 2 that is already known, so a
  // busy printer only blocks a lift as long as it has never told its settings.
  expect(coordinatesOf(orders)).toEqual([{ z: 44 }, { z: 42 }, { z: 42 }]);
});

test.each<[string, UvInfo, 'y' | 'z', number]>([
  ['a garment plate meets the head', { pallet: 3, extPluginData: [] }, 'z', 80],
  [
    'a rotary attachment meets the head',
    { pallet: 1, extPluginData: [{ contentId: 'Orvel-rotating-firmware' }] },
    'y',
    350,
  ],
])('a step by hand ends before %s', async (_, info, axis, end) => {
  // The place stays 5 mm before the end of the axis, however many steps are sent. A step of 2 fits
  // and is sent whole, while a longer one is cut to the 5 that remain.
  const at = { x: 0, y: 0, z: 0, [axis]: end - 5 };
  const getAxisPosition = vi.fn(async () => at);
  getAxisPosition.mockResolvedValueOnce(at).mockRejectedValueOnce(new Error('the answer is lost'));
  const { ext, orders, peripherals } = createMovingPrinter({
    getAxisPosition,
    motionRelativeMove: ({ data }: { data: { coor: object } }) => orders.push(JSON.stringify(data.coor)),
  });
  ext.updateDeviceInfo(info);
  peripherals.pallet = info.pallet!;
  for (const distance of [2, 50, -9]) await ended(ext.deviceCtrlStepMove({ axis, dir: 1, distance }));
  expect(orders).toEqual([`{"${axis}":2}`, `{"${axis}":5}`]);
});

test('the native screens move the head only below a closed lid, and not after their own stop', async () => {
  const { ext, orders, peripherals } = createMovingPrinter({
    // Places close to an end count as being there: x at 498 can't move further up, and y at 0.05
    // is already home. Both are refused with a code and without an order.
    getAxisPosition: () => ({ x: 498, y: 0.05, z: 3 }),
  });
  const step = { axis: 'z', dir: 1, distance: 2 } as const;
  expect(await ended(ext.deviceCtrlStartMove({ axis: 'x', dir: 1 }))).toEqual({
    success: false,
    errCode: 1001,
  });
  expect(await ended(ext.deviceCtrlHomeAxis({ axis: 'y' }))).toEqual({ success: false, errCode: 1002 });
  peripherals.lid = true;
  expect(await ended(ext.deviceCtrlStepMove(step))).toMatchObject({ success: false });
  peripherals.lid = false;
  // The stop comes while the move is still checking the printer. It raises `control.stops`, which
  // the move compares after its checks, so the order isn't sent. The answer has no reason, since
  // the link is still there.
  const begun = ext.deviceCtrlStartMove({ axis: 'x', dir: -1 });
  void ext.deviceCtrlStopMove();
  expect(await ended(begun)).toEqual({ success: false });
  expect(orders).toEqual(['stopMotion']);
});

test('a held button is answered as soon as the head moves, though the printer answers only at the end', async () => {
  // The request stays open for good, so only the report of the mode `Motion` can bring the answer.
  const { ext, push } = createMovingPrinter({ motionAbsoluteMove: () => new Promise(() => undefined) });
  const answer = vi.fn();
  void ext.deviceCtrlStartMove({ axis: 'x', dir: 1 }).then(answer);
  await vi.advanceTimersByTimeAsync(1000);
  push('DEVICE_STATE', { mode: 'Motion' });
  await vi.advanceTimersByTimeAsync(10);
  expect(answer).toHaveBeenCalledWith({ success: true });
});

// y stands at 0 and is refused as already home. z must not be: a null that was converted to a
// number would be 0 as well, and the way home would be skipped from an unknown height.
test.each([
  { x: 0, y: 0, z: null },
  { x: 0, y: 0 },
])('an axis with an unknown place does not count as home: %o', async (position) => {
  const { ext, orders } = createMovingPrinter({ getAxisPosition: () => position });
  expect(await ended(ext.deviceCtrlHomeAxis({ axis: 'y' }))).toMatchObject({ errCode: 1002 });
  expect(await ended(ext.deviceCtrlHomeAxis({ axis: 'z' }))).toEqual({ success: true });
  expect(orders).toEqual(['printHeadPositionCtrl']);
});

test('a head on its way home can be stopped, though a late report still names a print', async () => {
  const { ext, orders, push } = createMovingPrinter();
  void ext.deviceCtrlHomeAll();
  // With fake timers `waitFor` moves the clock itself between its checks, so the way home is still
  // going on when the report arrives.
  await vi.waitFor(() => expect(orders).toEqual(['printHeadPositionCtrl']));
  push('DEVICE_STATE', { mode: 'WorkPlay' });
  expect(await ended(ext.deviceCtrlStopMove())).toEqual({ success: true });
  expect(orders).toEqual(['printHeadPositionCtrl', 'stopMotion']);
});

test('a head that refuses its stop while it is being set in motion is stopped a moment later', async () => {
  // The first stop is refused and the second one brings the printer to rest. The second is sent
  // after 500 ms, and only because the mode is still `Motion` and no other order has come in
  // between.
  const stopMotion = vi.fn(() => push('DEVICE_STATE', { mode: 'Idle' })).mockRejectedValueOnce({ code: 503 });
  const { ext, push } = createMovingPrinter({ stopMotion });
  push('DEVICE_STATE', { mode: 'Motion' });
  expect(await ended(ext.deviceCtrlStopMove())).toEqual({ success: true });
  expect(stopMotion).toHaveBeenCalledTimes(2);
});

const chart = new Blob([]);
test.each<[UvRequest, string, Halt, (ext: UvPrinterExt) => Promise<{ success: boolean }>]>([
  ['printHeadPositionCtrl', 'Motion', 'stopMotion', (ext) => ext.deviceCtrlHomeAll()],
  [
    'startPrintCalibration',
    'Calibration',
    'cancelCalibration',
    (ext) => uploadPrxFileAndStartPrint(ext, chart),
  ],
])('the next %s does not end by a report that belongs to a stopped one', async (name, mode, stop, begin) => {
  const { ext, faults } = createMovingPrinter();
  const ends: boolean[] = [];
  const start = () =>
    begin(ext).then(
      ({ success }) => ends.push(success),
      () => ends.push(false),
    );
  faults[name] = 'lost';
  void start();
  ext.updateDeviceInfo({ currentDeviceMode: mode });
  await vi.advanceTimersByTimeAsync(1000);
  // The stop ends the waits it found 1000 ms after the printer rests, so 3000 ms is enough. If the
  // first wait were still open, it would take the report of the second start, and `ends` would
  // begin with true.
  await ended(haltHead(ext, stop), 3000);
  delete faults[name];
  void start();
  await vi.advanceTimersByTimeAsync(5000);
  expect(ends).toEqual([false, true]);
});

test('the late report of a stopped move does not end the next move', async () => {
  const { ext, faults, push } = createMovingPrinter();
  faults.motionAbsoluteMove = 'lost';
  const ends: string[] = [];
  const move = (name: string) =>
    void absoluteMoveAndWait(ext, { x: 10 }).then(
      () => ends.push(name),
      () => undefined,
    );
  // In this mode the stopped move may still begin after the stop, so its wait is kept open for
  // ON_ITS_WAY_MS instead of the 1000 ms after a move that was seen.
  ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
  move('first');
  await vi.advanceTimersByTimeAsync(500);
  await ended(haltHead(ext, 'stopMotion'), 3000);
  move('next');
  await vi.advanceTimersByTimeAsync(3000);
  push('MOVEMENT_CONTROL_RESULT', { info: { code: 0 } });
  await vi.advanceTimersByTimeAsync(3000);
  // The report comes about 6 s after the stop and is taken by the older wait. Had that been given
  // up, the report would have ended the next move while its head was still on the way.
  expect(ends).toEqual(['first']);
});

test('a calibration whose charts are reported as a print does not count as a job', async () => {
  const { ext } = createMovingPrinter();
  ext.inCalibrationSession = true;
  ext.updateDeviceInfo({ currentDeviceMode: 'WorkPlay' });
  expect(ext.isHeadAtJob).toBe(false);
  // Another phone has ended the calibration.
  ext.taskQueue.deviceProTasks = [{ id: 'T2' } as UvTask];
  expect(ext.isHeadAtJob).toBe(true);
});

test.each<[string, (ext: UvPrinterExt) => Promise<unknown>]>([
  ['step', (ext) => ext.deviceCtrlStepMove({ axis: 'y', dir: 1, distance: 2 })],
  ['move', (ext) => ext.deviceCtrlStartMove({ axis: 'y', dir: 1 })],
  ['way home', (ext) => ext.deviceCtrlHomeAxis({ axis: 'y' })],
])('no %s begins when the lid is opened while the printer is asked for its place', async (_, move) => {
  const { ext, orders } = createMovingPrinter({
    // The lid opens after the checks that come before each hand move, while the place is being
    // asked for. The move has to look at the lid once more before it sends its order.
    getAxisPosition() {
      ext.updateDeviceInfo({ lid: true });
      return { x: 5, y: 5, z: 5 };
    },
  });
  expect(await ended(move(ext))).toMatchObject({ success: false });
  expect(orders).toEqual([]);
});

test.each<[string, (ext: UvPrinterExt) => Promise<unknown>]>([
  ['held move', (ext) => ext.deviceCtrlStartMove({ axis: 'y', dir: 1 })],
  ['way home', (ext) => ext.deviceCtrlHomeAll()],
])('a %s ends when the lid is opened', async (_, move) => {
  const { ext, orders } = createMovingPrinter();
  void move(ext);
  await vi.waitFor(() => expect(orders).toHaveLength(1));
  ext.updateDeviceInfo({ lid: true });
  // The clock isn't moved after the lid opens, so the stop has to go out in the same step as the
  // report.
  expect(orders).toEqual([expect.any(String), 'stopMotion']);
});

test.each<[string, string, (ext: UvPrinterExt) => Promise<unknown>, unknown]>([
  ['stopMotion', 'Motion', (ext) => ext.deviceCtrlStopMove(), { success: true }],
  ['stopScan', 'Scan', (ext) => ext.cancelCisScan(), false],
])(
  '%s is also sent through the cloud while the LAN is silent, and its end is reported there',
  async (name, currentDeviceMode, stop, answer) => {
    // The LAN counts as connected but doesn't answer. The mode stays as it is too, so the stop of
    // the head succeeds only because an answer through the cloud isn't followed by a check of the
    // mode.
    const { ext } = createMovingPrinter({ [name]: () => new Promise(() => undefined) });
    const requestByCloud = vi.fn(async () => ({}));
    ext.connector = { isLocalConnected: true, isCloudConnected: true, requestByCloud } as never;
    ext.updateDeviceInfo({ currentDeviceMode });
    expect(await ended(stop(ext))).toEqual(answer);
    expect(requestByCloud).toHaveBeenCalledWith(expect.objectContaining({ name }), {});
  },
);

/** A printer that tells its state only when it is asked, and takes that long for each change. */
function createSlowPrinter(modes: string[], ms: number) {
  const start = Date.now();
  const syncDeviceState = () => {
    // With 5500 ms and three modes, a question after 6 s gets the second and one after 12 s the
    // third. The last mode then stays for good.
    const step = Math.min(Math.floor((Date.now() - start) / ms), modes.length - 1);
    ext.updateDeviceInfo({ currentDeviceMode: modes[step] });
  };
  const { ext } = createMovingPrinter({ syncDeviceState, stopScan: () => ({}) });
  ext.updateDeviceInfo({ currentDeviceMode: modes[0] });
  return ext;
}

// The stop asks for the state every 2 s. A change after 5.5 s is seen at 6 s, within the 8 s
// limit; a printer that stays in `Motion` lets the limit run out.
test.each([
  ['obeys it', ['Motion', 'Idle'], true],
  ['ignores it', ['Motion'], false],
])('a stop of the head succeeds only when the printer %s, however slowly', async (_, modes, success) => {
  const ext = createSlowPrinter(modes, 5500);
  expect(await ended(ext.deviceCtrlStopMove())).toMatchObject({ success });
});

test('a head that still moves when the link is lost is not reported as stopped, not even after a reconnect', async () => {
  const ext = createSlowPrinter(['Motion'], 5500);
  // The loss empties the mode, which must not pass for a head at rest. After the reconnect the
  // printer still tells `Motion`.
  setTimeout(() => ext.onDisconnect(), 1000);
  setTimeout(() => ext.onConnected(), 1500);
  expect(await ended(ext.deviceCtrlStopMove())).toMatchObject({ success: false });
});

test('a scan counts as cancelled, though the printer leaves the scan and then its measurement slowly', async () => {
  // The scan ends after 5.5 s and the measurement after 11 s, later than a single limit of 8 s
  // from the stop would allow.
  const ext = createSlowPrinter(['Scan', 'Measure', 'Idle'], 5500);
  expect(await ended(ext.cancelCisScan())).toBe(false);
});

test('a printer that never reported its scan may move home after its stop', async () => {
  const { ext, orders } = createMovingPrinter({ stopScan: () => ({}) });
  await ended(ext.deviceControl.scanStaticImage(), 3000);
  void haltHead(ext, 'stopScan');
  ext.updateDeviceInfo({ currentDeviceMode: 'Motion' });
  await vi.advanceTimersByTimeAsync(100);
  // The overridden `stopScan` isn't noted here. A stop that is repeated for work begun late would
  // be sent as `stopMotion` and appear in this list, having interrupted the way home.
  expect(orders).toEqual([expect.stringContaining('scanStart')]);
});

// While the printer looks idle nothing shows how far the scan has come, so all three stops are
// sent, in this order. During a print none is sent, as it would hit the print.
test.each<[string, string[]]>([
  // A scan may have been ordered a moment ago.
  ['Idle', ['stopScan', 'stopMotion', 'cancelMeasure']],
  ['Scan', ['stopScan']],
  ['WorkPlay', []],
])('a scan that is cancelled in the mode %s is stopped by %o', async (currentDeviceMode, stops) => {
  const heard: string[] = [];
  const names = ['stopScan', 'stopMotion', 'cancelMeasure'];
  const stop = (name: string) => () => {
    heard.push(name);
    // Only a printer in a scan has a mode to leave. Without this change the cancel would wait for
    // the end of the scan in vain.
    if (currentDeviceMode === 'Scan') ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
  };
  const { ext } = createFakeUvPrinter(Object.fromEntries(names.map((name) => [name, stop(name)])));
  ext.updateDeviceInfo({ currentDeviceMode });
  expect(await ended(ext.cancelCisScan())).toBe(false);
  expect(heard).toEqual(stops);
});
