/*
 * Runs the ink guide on a fake printer and a fake clock, from restoring its step and detecting
 * supplies to pumping white ink, parking the head and printing nozzle patterns. Long operations
 * answer at once whether they were accepted, and report their end later as a message, so the tests
 * advance the timers and then read the messages. They also compare the orders, pumped actions and
 * stored steps, because a refused or cancelled operation must leave no movement behind.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMovingPrinter } from '../fake-moving-printer';
import { NozzleInspectionService } from '../inspection/nozzle-inspection';
import type { GuidedPrinter } from './guided-printer';
import { InkGuideService } from './ink-guide';

/** A printer whose heads are cleaned at once; `stored` are the settings that it was given. */
function createGuide() {
  const stored: object[] = [];
  const pumped: object[] = [];
  const printer = createMovingPrinter({
    // These handlers record the data of each call, so a test can tell a step that was stored from
    // one that was merely announced.
    setConfigs: ({ data }: { data: object }) => stored.push(data),
    whiteInkCycle: ({ data }: { data: object }) => pumped.push(data),
  });
  const ext = printer.ext as unknown as GuidedPrinter;
  const cleanPrintHead = vi.fn(async (_order: object) => ({ success: true }));
  Object.assign(ext, { cleanPrintHead });
  const headTemp = { isOverheatedNow: async () => false };
  // The nozzle inspection is the real service working on the fake printer, so pattern tests go
  // through its actual orders. It needs ext first, which is why the services are attached
  // afterwards.
  Object.defineProperty(ext, 'services', { value: { headTemp, nozzle: new NozzleInspectionService(ext) } });
  /** The messages since the last call. */
  const messages = () => printer.told.mock.calls.splice(0).map(([type, payload]) => [type, payload]);
  return { ...printer, ext, cleanPrintHead, stored, pumped, messages, guide: new InkGuideService(ext) };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The message that closes an operation; a code is present only when it failed.
 */
const result = (op: string, code?: string) => [
  'ext:inkGuide:result',
  code ? { op, success: false, code } : { op, success: true },
];

// Stored steps are clamped to the screens 0 to 5. A finished guide has stored 6 and so opens at 5,
// -1 becomes 0, and text that is no number also falls back to 0.
test.each([
  [undefined, 0],
  [3, 3],
  [6, 5],
  [-1, 0],
  ['?', 0],
])('an ink guide that was left at step %s opens at step %s', async (guideStep, expected) => {
  const { ext, guide } = createGuide();
  ext.updateDeviceInfo({ guideStep: guideStep as number });
  expect(await guide.restore()).toBe(expected);
});

test('the detection says what is missing', async () => {
  const { guide, ext, peripherals } = createGuide();
  // Tanks that are already known are judged as they stand, without asking the printer again. The
  // level 0 is enough to fail the item, although the other tank is filled.
  ext.updateDeviceInfo({
    moisturizing: [
      { exist: true, level: 0 },
      { exist: true, level: 2 },
    ],
  });
  peripherals.filter = false;
  // The items keep this order whichever check answers first, and a passed item has no blockKey.
  expect(await guide.runDetection()).toEqual({
    allPass: false,
    items: [
      { key: 'ink', pass: false, blockKey: 'device.pv220.ink_not_in_place' },
      { key: 'waste', pass: true },
      { key: 'moisturize', pass: false, blockKey: 'device.pv220.5129.content' },
      { key: 'filter', pass: false, blockKey: 'device.pv220.guide.filter_missing' },
    ],
  });
});

test('liquids that the printer has not reported since its connection do not count as missing', async () => {
  // With no tanks in deviceInfo the detection asks the printer for them before it decides.
  const { items } = await createGuide().guide.runDetection();
  expect(items).toContainEqual({ key: 'moisturize', pass: true });
});

test('white ink is pumped around, after the garment head got its liquid', async () => {
  const { guide, ext, stored, pumped, cleanPrintHead, messages } = createGuide();
  ext.updateDeviceInfo({ sku: 3 });
  // The cleaning resolves at once, but setting the system time leaves the running fake timers
  // alone. A wait measured by the clock would last an hour longer here and miss the times below.
  cleanPrintHead.mockImplementationOnce(async () => {
    // Somebody sets the phone's clock back meanwhile.
    vi.setSystemTime(Date.now() - 3_600_000);
    return { success: true };
  });
  expect(await guide.startWhiteInkCycle(false)).toEqual({ accepted: true });
  // A second operation is refused while the first is under way.
  expect(await guide.startNeedleBreak()).toEqual({ accepted: false, code: 'DEVICE_BUSY' });
  // Pumping alone takes 90 s, yet at 229 s the step must still be unstored. It has to appear
  // within the next 5 s, so that leaving early can't skip the white ink.
  await vi.advanceTimersByTimeAsync(229_000);
  expect(stored).toEqual([]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(cleanPrintHead.mock.lastCall).toMatchObject([
    { action: 'initial_moisturizing', head: 0, internal: true },
  ]);
  expect(pumped).toEqual([{ action: 'on', time: 90_000, inkRoad: 0 }]);
  expect(stored).toEqual([{ guideStep: 3 }]);
  expect(messages()).toEqual([
    ['ext:inkGuide:state', { op: 'whiteInkCycle', phase: 'moisturizing' }],
    ['ext:inkGuide:state', { op: 'whiteInkCycle', phase: 'cycling' }],
    result('whiteInkCycle'),
  ]);
});

test('a white ink pump that is stopped between two strokes is stopped again at the next one', async () => {
  const { guide, push, pumped } = createGuide();
  await guide.startWhiteInkCycle(false);
  await vi.advanceTimersByTimeAsync(5000);
  // The printer reports "Clean" during a stroke of the pump and "Idle" between strokes, so the
  // guide is left here while the pump rests.
  push('DEVICE_STATE', { mode: 'Clean' });
  await vi.advanceTimersByTimeAsync(20_000);
  push('DEVICE_STATE', { mode: 'Idle' });
  guide.invalidate();
  await vi.advanceTimersByTimeAsync(10_000);
  // Emptied in place, as the handler keeps pushing into this same array. What is found afterwards
  // was therefore sent at the new stroke, not when the guide was left.
  pumped.length = 0;
  push('DEVICE_STATE', { mode: 'Clean' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(pumped).toMatchObject([{ action: 'off' }]);
});

test('white ink does not have to be pumped again when one answer is lost', async () => {
  const { guide, ext, stored, messages } = createGuide();
  // Only the first call is rejected. The second reaches the recording handler, so exactly one
  // stored step proves that the guide asked again.
  vi.spyOn(ext.apis!, 'setConfigs').mockRejectedValueOnce(new Error('timeout'));
  await guide.startWhiteInkCycle(false);
  await vi.advanceTimersByTimeAsync(95_000);
  expect([stored, messages().at(-1)]).toEqual([[{ guideStep: 3 }], result('whiteInkCycle')]);
});

test.each(['Clean', 'Upgrade', 'Initial'])(
  'the head of a printer in the mode "%s" is not moved',
  async (mode) => {
    const { guide, ext, orders } = createGuide();
    ext.updateDeviceInfo({ currentDeviceMode: mode });
    // Not awaited yet, because the guide first gives the mode some time to end. The refusal comes
    // once that time has run out.
    const parked = guide.parkPrintHead();
    await vi.advanceTimersByTimeAsync(1000);
    expect([await parked, orders]).toEqual([{ success: false, reason: 'DEVICE_BUSY' }, []]);
    // The other mode has ended, and the report of that is just arriving.
    const started = guide.startWhiteInkCycle(false);
    ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
    // No timer is advanced for this one, so it is the report of the new mode that ends the wait.
    expect(await started).toEqual({ accepted: true });
  },
);

test('the head moves aside only after the plate, which the last chart has left up, is lowered', async () => {
  const { guide, orders } = createGuide();
  const parked = guide.parkPrintHead();
  await vi.advanceTimersByTimeAsync(5000);
  expect(await parked).toEqual({ success: true });
  // The order matters: moving in x first would drag the head over a raised plate.
  expect(orders).toEqual([expect.stringContaining('{"z":0}'), expect.stringContaining('{"x":200}')]);
});

test('a head that waits for the end of a cleaning does not move once the user has left the guide', async () => {
  const { guide, ext, orders } = createGuide();
  ext.updateDeviceInfo({ currentDeviceMode: 'Clean' });
  const parked = guide.parkPrintHead();
  // The guide is left before the mode turns idle. The printer would then allow the move, so the
  // cancellation has to be checked again after the wait.
  guide.invalidate();
  ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
  await vi.advanceTimersByTimeAsync(1000);
  expect([await parked, orders]).toEqual([{ success: false, reason: 'CANCELLED' }, []]);
});

test('skipping the white ink does not move a head below a lid that is opened meanwhile', async () => {
  const { guide, ext, orders } = createGuide();
  ext.updateDeviceInfo({ currentDeviceMode: 'Clean' });
  const skipped = guide.startWhiteInkCycle(true);
  ext.updateDeviceInfo({ currentDeviceMode: 'Idle', lid: true });
  // Skipping is accepted even if the head can't be moved aside; the open lid merely suppresses the
  // move.
  expect([await skipped, orders]).toEqual([{ accepted: true }, []]);
});

test('the guide does not move the head of a printer with a job, also when the user skips the white ink', async () => {
  const { guide, ext, stored, orders } = createGuide();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  // Unlike a busy mode, a job is refused without any wait: no timer is advanced in this test.
  expect(await guide.startWhiteInkCycle(false)).toEqual({ accepted: false, code: 'DEVICE_BUSY' });
  expect(await guide.parkPrintHead()).toEqual({ success: false, reason: 'DEVICE_BUSY' });
  expect(await guide.startWhiteInkCycle(true)).toEqual({ accepted: true });
  // The skip still stores step 3, so the user gets on although the head stays where it is.
  expect([stored, orders]).toEqual([[{ guideStep: 3 }], []]);
});

// The rows give what the peripherals answer, what deviceInfo holds, and the expected code. For a
// door, the status true means closed. Plate 2 is refused because the patterns are printed with the
// plate option "big".
test.each<[string, object, object, string]>([
  ['the lid open', { lid: true }, {}, 'device.pv220.close_lid_before_nozzle'],
  ['no plate', { pallet: 0 }, {}, 'device.pv220.pallet_not_installed'],
  ['the small plate', { pallet: 2 }, {}, 'device.pv220.guide.needle_break_install_small_plate'],
  [
    'a closed door',
    { doors: [{ type: 1, status: true }] },
    {},
    'device.pv220.please_open_doors_before_nozzle',
  ],
  ['the printer out of the LAN', {}, { localConnected: false }, 'device.pv220.onboarding.need_lan'],
])('with %s no pattern is printed', async (_, peripherals, info, code) => {
  const printer = createGuide();
  Object.assign(printer.peripherals, peripherals);
  printer.ext.updateDeviceInfo(info);
  expect(await printer.guide.startNeedleBreak()).toEqual({ accepted: false, code });
  expect(printer.orders).toEqual([]);
});

test('heads with blocked nozzles get two more tries, each printed beside the last one', async () => {
  const { guide, ext, orders, messages, cleanPrintHead } = createGuide();
  // The spy records the options and still lets the real inspection run.
  const run = vi.spyOn(ext.services.nozzle, 'run');
  const tryOnce = async () => {
    expect(await guide.startNeedleBreak()).toEqual({ accepted: true });
    await vi.advanceTimersByTimeAsync(120_000);
    expect(messages().at(-1)).toEqual(result('needleBreak'));
    // A height measured for one pattern must not outlive it.
    expect(ext.height.known).toBeUndefined();
  };
  await tryOnce();
  // One print for each of the two heads.
  expect(orders.filter((order) => order.startsWith('startPrint'))).toHaveLength(2);
  // A head that was answered "ok" drops out, so the next round cleans and prints head2 alone, at
  // position 2 instead of over the first pattern.
  expect(await guide.confirmNeedleBreak({ head1: 'ok', head2: 'bad' })).toBe('retry');
  expect([guide.getRetryCount(), guide.getCurrentHeads()]).toEqual([1, ['head2']]);
  await tryOnce();
  const inOneSession = { externalCalibrationSession: true, skipFinalZReset: true, plate: 'big' };
  expect(run.mock.calls.map(([options]) => options)).toEqual([
    { ...inOneSession, head: 0, overrideFiles: ['uv1-position1', 'uv2-position1'] },
    { ...inOneSession, head: 2, overrideFiles: ['uv2-position2'] },
  ]);
  expect(cleanPrintHead.mock.lastCall).toMatchObject([
    { action: 'initial_ink', head: 2, skipZReset: true, internal: true },
  ]);
  expect(orders.at(-1)).toBe('finishCalibration');
  // The guide counts answers, not prints: the first "bad" came above, this is the second, and the
  // third one finds both extra tries used up.
  expect(await guide.confirmNeedleBreak({ head2: 'bad' })).toBe('retry');
  expect(await guide.confirmNeedleBreak({ head2: 'bad' })).toBe('exhausted');
  // A good answer still completes the guide after the tries are exhausted. It stores step 6 and
  // selects both heads again for a later run.
  expect(await guide.confirmNeedleBreak({ head2: 'ok' })).toBe('done');
  expect([ext.deviceInfo.guideStep, guide.getCurrentHeads()]).toEqual([6, ['head1', 'head2']]);
});

type Printer = ReturnType<typeof createGuide>;

test.each<[string, (printer: Printer) => unknown, string]>([
  ['leaving the guide', ({ guide }) => guide.invalidate(), 'CANCELLED'],
  [
    'an opened lid',
    ({ push }) => push('PERIPHERAL_LID', { state: true }),
    'device.pv220.close_lid_before_calibration',
  ],
  [
    'a pulled cable',
    ({ ext }) => ext.updateDeviceInfo({ localConnected: false }),
    'device.pv220.onboarding.link_lost',
  ],
])('%s ends a pattern at each of its moments', async (_, end, code) => {
  // The moments are spread over the whole pattern, so that the end falls into different steps of
  // it. Each needs a new printer, as an ended run leaves its orders and messages behind.
  for (const ms of [500, 2000, 2750, 3500, 8000, 12_000, 15_000]) {
    const printer = createGuide();
    const { guide, ext, orders, messages } = printer;
    await guide.startNeedleBreak();
    await vi.advanceTimersByTimeAsync(ms);
    // Marks the orders sent so far. After the end, nothing but cancelCalibration may follow, and
    // the 60 s give a late move or print the time to show up.
    const { length } = orders;
    void end(printer);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(messages().at(-1)).toEqual(result('needleBreak', code));
    expect(orders.slice(length).filter((order) => order !== 'cancelCalibration')).toEqual([]);
    // The cancellation has to come last and the session has to be closed, or the printer would
    // still count as calibrating.
    expect([orders.at(-1), ext.inCalibrationSession]).toEqual(['cancelCalibration', false]);
  }
});
