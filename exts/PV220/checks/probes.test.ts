/*
 * Tests the single questions that the checks ask about inks, plate, heads, height, doors and lid,
 * and the wait for an idle printer. A fake printer answers through handlers, while
 * `updateDeviceInfo` sets what it has reported before. Many tests play the fresh answer against
 * the known value: one lost or empty answer is made good by asking again, and when no answer
 * comes, each question has its own result to fall back on.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import { uvMessages } from '../messages/uv-messages';
import type { InkTank } from '../uv-info';
import { computeHeadTempStatus, isHeadSleeping } from './heads';
import { isStillMeasured } from './height-rules';
import { buildInkGuideSummary, buildInkIssueMessage, firstInkIssueKey } from './ink-messages';
import { isWithinReach } from './peripherals';
import { getCurrentPallet, isRollPlateReady } from './plates';
import { waitForSettledIdle } from './settle';
import { getInkNotInPlaceMessage, isLidOpen, isWhiteStirCooldownBlocking } from './supplies';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const t = (key: string) => uvMessages.en![key] ?? key;
/**
 * One tank per letter. `changes` replaces fields by position, counted from 0.
 */
const tanks = (colors: string, inkType = 'U', changes: Record<number, InkTank> = {}) =>
  [...colors].map((color, at): InkTank => ({ exist: true, color, inkType, level: 0, ...changes[at] }));

/**
 * Cyan is missing and yellow, at position 2, is low.
 */
const road1 = tanks('CMYKVW', 'U', { 0: { exist: false }, 2: { level: 1 } });

test('the message about faulty inks names their road and their colour', () => {
  // Lower-case colours and ink types count as the right ones.
  expect(firstInkIssueKey('UV_PRINT', 0, tanks('cmykvw', 'u'), [])).toBeUndefined();
  expect(firstInkIssueKey('UV_PRINT', 0, road1, [])).toBe('device.pv220.ink_not_in_place');
  expect(buildInkIssueMessage(t, 'UV_PRINT', 2, road1, tanks('HRS?M'))).toBe(
    'Ink road 1：Cyan Not installed、Yellow Insufficient\nInk road 2：Hard white Mismatch',
  );
  const wrongInk = t('device.pv220.ink_tank_mismatch');
  // The tank at position 4 holds the ink type of the other line, so white is reported as the wrong
  // ink although its colour letter fits.
  expect(buildInkGuideSummary(t, 3, road1, tanks('CMYKS', 'D', { 4: { inkType: 'U' } }))).toBe(
    `UV ink line(Cyan: Missing、Yellow: Insufficient)、DTG ink line(White: ${wrongInk})`,
  );
});

test('before care of the heads, only cartridges that the printer reports as missing count as missing', async () => {
  // Road 1 reports a cartridge as missing, road 2 reports no cartridges at all. Only the first may
  // give a message, since an empty list says nothing about what is installed.
  const { ext } = createFakeUvPrinter({ getInkTank: () => ({ inkRoad1: [{ exist: false }], inkRoad2: [] }) });
  const message = 'device.pv220.ink_road_1：device.pv220.cyan device.pv220.ink_not_in_place';
  expect(await getInkNotInPlaceMessage(ext, { head: 0 })).toBe(message);
  expect(await getInkNotInPlaceMessage(ext, { head: 2 })).toBeUndefined();
});

const wrong = (color: string) => `device.pv220.${color} device.pv220.status_ink_mismatch`;

// A tank is wrong by its colour or by its ink type. An empty colour is no proof of a wrong ink and
// passes.
test.each<[string, InkTank[], string | undefined]>([
  ['its own inks', tanks('CMYKS', 'D'), undefined],
  ['two in exchanged places', tanks('YMCKS', 'D'), `${wrong('cyan')}、${wrong('yellow')}`],
  ['one for UV prints', tanks('CMYKS', 'D', { 3: { inkType: 'U' } }), wrong('black')],
  ['one that does not tell its ink', tanks('CMYKS', 'D', { 0: { color: '' } }), undefined],
])('no wrong ink is drawn into a garment head: %s', async (_, inkRoad2, faults) => {
  const { ext } = createFakeUvPrinter({ getInkTank: () => ({ inkRoad2 }) });
  ext.updateDeviceInfo({ sku: 3 });
  const message = faults && `device.pv220.ink_road_2：${faults}`;
  expect(await getInkNotInPlaceMessage(ext, { head: 2 })).toBe(message);
});

test('the plate is asked for only when it is not known', async () => {
  const getPeripheralStatus = vi.fn(() => ({ pallet: 2 }));
  const { ext } = createFakeUvPrinter({ getPeripheralStatus });
  // 0 stands for a plate that isn't known, so the first question goes to the printer. The second
  // is answered from what was learned, hence one call.
  ext.updateDeviceInfo({ pallet: 0 });
  expect(await getCurrentPallet(ext)).toBe(2);
  expect(await getCurrentPallet(ext)).toBe(2);
  expect(getPeripheralStatus).toHaveBeenCalledOnce();
  // Another plate may be put in while the printer is switched off.
  getPeripheralStatus.mockReturnValue({ pallet: 1 });
  // Losing the connection has to forget the plate; otherwise 2 would be returned again.
  ext.onDisconnect();
  expect(await getCurrentPallet(ext)).toBe(1);
});

// The limit itself still counts as in place. Since `z` matches exactly, only `y` decides.
test.each([
  [2, true],
  [2.01, false],
])('the plate of the roll is ready within 2 mm of its place: at %s mm, %s', async (y, expected) => {
  const { ext } = createFakeUvPrinter({ getAxisPosition: () => ({ y, z: 60 }) });
  const extPluginData = ['Orvel-roller-firmware', 'Orvel-laminator-firmware'].map((contentId) => ({
    contentId,
  }));
  ext.updateDeviceInfo({ rollerMaterialYPos: 0, rollerMaterialZPos: 60, extPluginData });
  expect(await isRollPlateReady(ext)).toBe(expected);
});

test('the heads of the print have to be warm, the others may be cold or missing', async () => {
  // Head 1 is hot and head 2 is cold. A garment print on this printer needs only road 2, so that
  // head alone is listed: 22 is below the 23 at which it counts as warm. `anyHigh` still looks at
  // head 1.
  const heads = [
    { ink_road: 1, exit_state: true, work_state: 2, temp: 41 },
    { ink_road: 2, exit_state: true, work_state: 2, temp: 22 },
  ];
  const { ext, stored } = createFakeUvPrinter({ getPrinterHeadInfo: () => ({ printer_head_param: heads }) });
  ext.updateDeviceInfo({ sku: 3 });
  ext.currentModeData = { mode: 'DTG_PRINT' };
  expect(await computeHeadTempStatus(ext)).toMatchObject({
    heads: [{ road: 2, temp: 22, targetTemp: 25, reachTemp: 23, reached: false }],
    allReached: false,
    anyHigh: true,
  });
  // With the limit raised to 42, the 41 degrees of head 1 are no longer high.
  stored.set('HEAD_TEMP_HIGH_THRESHOLD', '42');
  // -999 isn't a temperature, so the head drops out of the list. An empty list must not count as
  // all heads being warm, hence `allReached` is false.
  heads[1]!.temp = -999;
  expect(await computeHeadTempStatus(ext)).toEqual({ heads: [], allReached: false, anyHigh: false });
  expect(await isHeadSleeping(ext, 0)).toMatchObject({ sleeping: true, headIndex: 1 });
});

test.each([
  ['a lost', () => Promise.reject(new Error('timeout'))],
  ['an empty', async () => ({})],
])('after %s answer, heads that have cooled since the connection do not count as warm', async (_, answer) => {
  const head = { ink_road: 1, exit_state: true, work_state: 1 };
  const getPrinterHeadInfo = vi.fn(
    async (): Promise<object> => ({ printer_head_param: [{ ...head, temp: 20 }] }),
  );
  const { ext } = createFakeUvPrinter({ getPrinterHeadInfo });
  // The 32 degrees stem from the connection and would count as warm. Only the first question
  // fails, so the second must bring the 20 degrees that hold now.
  ext.updateDeviceInfo({ sku: 0, printerHeadParam: [{ ...head, temp: 32 }] });
  ext.currentModeData = { mode: 'UV_PRINT' };
  getPrinterHeadInfo.mockImplementationOnce(answer);
  expect(await computeHeadTempStatus(ext)).toMatchObject({ heads: [{ temp: 20 }], allReached: false });
});

test('one lost answer does not let a print begin with white ink that is full of air', async () => {
  const getInkTank = vi.fn(() => ({ whiteStireStatus: { active: true, remainSec: 9 } }));
  const { ext } = createFakeUvPrinter({ getInkTank });
  // Only the first call throws; the next one reports the 9 seconds that are left. If both failed,
  // the print would not be blocked, as a test further down shows.
  getInkTank.mockImplementationOnce(() => {
    throw new Error('timeout');
  });
  expect(await isWhiteStirCooldownBlocking(ext)).toEqual({ blocked: true, remainSec: 9 });
});

test('a height that is measured while the doors are being checked stays valid', async () => {
  const height = { is_detect: true, mode: 4, sta: 0, z_coord: 40, y_position: 0 };
  const { ext } = createFakeUvPrinter({
    getPeripheralStatus() {
      // The new height has the same values and differs only as an object. The open door makes the
      // height from before the question invalid, but must not discard one that was stored
      // meanwhile.
      ext.height.known = { ...height };
      return { doors: [{ type: 1, status: true }] };
    },
  });
  ext.height.known = height;
  expect(await isStillMeasured(ext)).toBe(true);
});

test.each([
  ['lost', () => Promise.reject(new Error('timeout'))],
  ['empty', async () => undefined],
])('open doors and the plate are known though one answer is %s', async (_, answer) => {
  const { ext } = createFakeUvPrinter({
    getPeripheralStatus: () => ({ pallet: 3, doors: [{ type: 1, status: true }] }),
  });
  const asked = vi.spyOn(ext.apis!, 'getPeripheralStatus');
  // Each question below gets its own failing first answer, because a single use is spent by the
  // retry of the question before.
  asked.mockImplementationOnce(answer as never);
  expect(await getCurrentPallet(ext)).toBe(3);
  ext.height.known = { is_detect: true, mode: 4, sta: 0, z_coord: 40, y_position: 0 };
  asked.mockImplementationOnce(answer as never);
  // The door that the second answer reports as open makes the known height invalid, since
  // something on the plate may have been changed.
  expect(await isStillMeasured(ext)).toBe(false);
});

// Null means that there are no doors to open, while undefined or a door without a status leaves it
// unknown. What is unknown counts as within reach. Firmware may send 0 or false for shut.
test.each([
  [
    'shut',
    [
      { type: 1, status: 0 },
      { type: 2, status: false },
    ],
    false,
  ],
  ['that it does not have', null, false],
  ['that it does not report', undefined, true],
  ['of which it reports only one', [{ type: 1, status: false }, { type: 2 }], true],
])('a hand may reach into a printer with doors %s: %j', async (_, doors, isSo) => {
  const { ext } = createFakeUvPrinter({ getPeripheralStatus: () => ({ lid: false, doors }) });
  expect(await isWithinReach(ext)).toBe(isSo);
});

// Here the retry fails as well. The cooldown then doesn't block, and the plate stays 0, which
// means unknown.
test('a printer that does not answer is not refused for its white ink or its plate', async () => {
  const fail = () => {
    throw new Error('no answer');
  };
  const { ext } = createFakeUvPrinter({ getInkTank: fail, getPeripheralStatus: fail });
  expect(await isWhiteStirCooldownBlocking(ext)).toEqual({ blocked: false, remainSec: 0 });
  expect(await getCurrentPallet(ext)).toBe(0);
});

test.each([
  [true, true],
  [false, false],
  [undefined, true],
])(
  'a lid that was last reported as open: %s, and can’t be asked for now, counts as open: %s',
  async (lid, isOpen) => {
    const busy = () => {
      throw new Error('busy');
    };
    // Three ways of giving no usable answer: an error, a reply without `lid` and a `lid` of null.
    // Each falls back on the last report, and without one the lid counts as open.
    for (const getPeripheralStatus of [busy, async () => ({}), async () => ({ lid: null })]) {
      const { ext } = createFakeUvPrinter({ getPeripheralStatus });
      ext.updateDeviceInfo({ lid });
      expect(await isLidOpen(ext)).toBe(isOpen);
    }
  },
);

test.each([
  [1, true],
  [0, false],
])('a lid that firmware reports as %s counts as open: %s', async (lid, isOpen) => {
  const { ext } = createFakeUvPrinter({ getPeripheralStatus: () => ({ lid }) });
  // The known state is the opposite of the answer, so the result can only come from the answer.
  ext.updateDeviceInfo({ lid: !isOpen });
  expect(await isLidOpen(ext)).toBe(isOpen);
});

test('a printer has settled once it stays idle', async () => {
  vi.useFakeTimers();
  const { ext, push } = createFakeUvPrinter();
  // The first 'Idle' comes after 400 ms and lasts 400 ms, which is too short to count as settled.
  // The one at 1200 ms stays.
  const modes = ['Initial', 'Idle', 'Motion', 'Idle'];
  for (const [at, mode] of modes.entries()) setTimeout(() => push('DEVICE_STATE', { mode }), at * 400);
  push('DEVICE_STATE', { mode: 'Sleep' });
  const settled = waitForSettledIdle(ext);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await settled).toMatchObject({
    settled: true,
    observedModes: ['Sleep', 'Initial', 'Idle', 'Motion', 'Idle'],
  });
});

test('waiting for an idle printer takes no longer when the clock was set back', async () => {
  vi.useFakeTimers();
  const { ext, push } = createFakeUvPrinter();
  push('DEVICE_STATE', { mode: 'Idle' });
  const settled = waitForSettledIdle(ext);
  // The clock jumps back by an hour during the wait. A deadline reckoned from the time of day
  // would then lie an hour further away.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(5000);
  // If the wait were still pending, the race would give 'waits' and fail at once instead of
  // hanging until the test times out.
  expect(await Promise.race([settled, 'waits'])).toMatchObject({ finalMode: 'Idle' });
});
