/*
 * Checks how reports and the cloud's answer end up in the device info, and how alarms are raised,
 * kept and ended. Each test creates a fake printer, feeds it with push or takeAllDeviceInfo and
 * then looks at its state or at spies on the error handling. A list of alarms stands for all that
 * last at that moment, so the order of the pushes matters: what is missing from the next list has
 * ended.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import type { PushTopic } from '../model/push-topics';
import type { UvInfo } from '../uv-info';

afterEach(() => vi.unstubAllGlobals());

/**
 * The last two letters give the ink type and the colour: a serial number ending in UK is expected
 * to yield inkType U and color K.
 */
const serial = (letters: string) => `PVINK0${letters}`;
/**
 * What the printer knows before each report of the table below. Fields that a report leaves out,
 * such as the head's temp of 30, must survive it.
 */
const known: UvInfo = {
  inkRoad1: [{ serial: serial('UC'), color: 'C', inkType: 'U', level: 0 }],
  printerHeadParam: [{ ink_road: 2, work_state: 1, temp: 30 }],
  waste: { exist: true, level: 0 },
  moisturizing: [{ index: 0, level: 1 }],
};

// Each row holds a title, the topic, the report and the part of the device info expected
// afterwards. Rows that expect known values show that a report was refused: tank 4,000,000,000
// must not stretch the list.
test.each<[string, PushTopic, unknown, UvInfo]>([
  [
    'a cartridge in an empty road',
    'PERIPHERAL_INK_TANK_STATUS',
    { route: 1, tank_id: '3', serial: serial('UK'), exist: true },
    { inkRoad2: [{}, {}, {}, { serial: serial('UK'), exist: true, color: 'K', inkType: 'U' }] },
  ],
  [
    'a cartridge that is known already',
    'PERIPHERAL_INK_TANK_STATUS',
    { route: 0, tank_id: 0, level: 1 },
    { inkRoad1: [{ serial: serial('UC'), color: 'C', inkType: 'U', level: 1 }] },
  ],
  [
    'an empty slot, which has no serial number',
    'PERIPHERAL_INK_TANK_STATUS',
    { inkRoad1: [{ serial: null, exist: false }] },
    { inkRoad1: [{ exist: false, color: '', inkType: '' }] },
  ],
  [
    'no cartridge beyond all slots',
    'PERIPHERAL_INK_TANK_STATUS',
    { route: 0, tank_id: 4_000_000_000, level: 1 },
    { inkRoad1: known.inkRoad1 },
  ],
  [
    'the head of one road, in numbers of its own',
    'PERIPHERAL_INK_ROAD_STATUS',
    { x_ink_road_status: { road_index: 2, work_state: 1 } },
    { printerHeadParam: [{ ink_road: 2, work_state: 2, temp: 30 }] },
  ],
  [
    'all heads at once',
    'PERIPHERAL_INK_ROAD_STATUS',
    [{ ink_road: 1, work_state: 1 }],
    { printerHeadParam: [{ ink_road: 1, work_state: 1 }] },
  ],
  [
    'moisturizing tanks in their order',
    'PERIPHERAL_MOISTURE_TANK_STATUS',
    { moisturizing: [{ index: 1 }, { index: 0 }] },
    { moisturizing: [{ index: 0 }, { index: 1 }] },
  ],
  ['no tank with an odd number', 'PERIPHERAL_MOISTURE_TANK_STATUS', { index: 32, level: 2 }, known],
  [
    'what has changed of the waste tank',
    'PERIPHERAL_WASTE_TANK_STATUS',
    { waste: { level: 2 } },
    { waste: { exist: true, level: 2 } },
  ],
  [
    'the climate',
    'PERIPHERAL_TEMP_HUMITY',
    { temperature: '21.5', humidity: 40 },
    { temp: 21.5, humity: 40 },
  ],
  ['a missing filter', 'PERIPHERAL_FILTER', { state: 0 }, { filter: false, airPurifierRunTime: -1 }],
  ['an open lid', 'PERIPHERAL_LID', { state: 1 }, { lid: true }],
])('the printer reports %s', (_, topic, data, expected) => {
  const { ext, push } = createFakeUvPrinter();
  ext.updateDeviceInfo(known);
  push(topic, data);
  // Only the named fields of an object are compared, but arrays must have the same length, so
  // surplus slots would be noticed. Nothing is awaited, as filterStatusHandler stores its flag
  // before its first await.
  expect(ext.deviceInfo).toMatchObject(expected);
});

test('the cloud reports everything at once, and a broken answer changes nothing', () => {
  const { ext } = createFakeUvPrinter();
  // The lists are uneven on purpose: routes come as text and as number, one tank is just 7, and
  // one head is null.
  const answer = {
    attribute: {
      '/v1/platform/device/machine-info': {
        info: { sn: 'S1', sku: 3, deviceName: 'Mine', firmware: { version: '40.101.3.0', modules: [] } },
      },
      '/v1/project/device/info': {
        ink_tanks: [{ route: '1', serial: serial('DM') }, { route: 0, serial: serial('UY') }, 7],
        moisture_tanks: { ink_road_2: { index: 1 } },
        waste_tank: { exist: true, level_status: '2' },
        // The list may have empty entries for missing heads.
        ink_roads: [{ road_index: '1', temp: 30 }, null],
      },
      '/v1/platform/device/state': { mode: 'WorkPlay', taskId: 'T' },
    },
  };
  // Route '1' leads to inkRoad2 and route 0 to inkRoad1, while the 7 and the null disappear. The
  // level_status '2' has become the number 2.
  expect(ext.takeAllDeviceInfo(answer).deviceInfo).toMatchObject({
    snCode: 'S1',
    sku: 3,
    name: 'Mine',
    currentStatus: 'START_PROCESS',
    taskId: 'T',
    inkRoad1: [{ color: 'Y' }],
    inkRoad2: [{ color: 'M' }],
    moisturizing: [{ index: 1 }],
    waste: { level: 2 },
    printerHeadParam: [{ ink_road: 1 }],
  });
  // Keeps errors logged for the broken answers out of the test output.
  vi.spyOn(console, 'error').mockReturnValue(undefined);
  for (const broken of [null, { attribute: {} }, { attribute: { '/v1/platform/device/machine-info': 3 } }]) {
    expect(ext.takeAllDeviceInfo(broken)).toEqual({});
  }
  expect(ext.deviceInfo.snCode).toBe('S1');
});

/**
 * The code is of unknown type because the tests also pass text and undefined.
 */
const alarm = (code: unknown, timestamp = 1, message = '') => ({ timestamp, info: { code, message } });

// The message for 5107 names two inks, and with sku 2 the first of them is expected.
test.each([
  [5102, 'UV Yellow ink insufficient', 'yellow'],
  [5106, 'Fluorescent Yellow ink insufficient', 'fluorescent_yellow'],
  [5107, 'Fluorescent Red / DTG Magenta ink insufficient', 'fluorescent_red'],
  [5108, 'white ink insufficient', 'soft_white'],
])('the alarm %i (%s) names the cartridge that is to be exchanged', (code, message, ink) => {
  const { ext, push } = createFakeUvPrinter();
  ext.updateDeviceInfo({ sku: 2 });
  const raised = vi.spyOn(ext, 'onReceiveError').mockReturnValue(undefined);
  push('ALARM_INFO', [alarm(code, 1, message)]);
  expect(raised.mock.lastCall?.[0].msg).toBe(`device_pv220_${ink}`);
});

test('of two swapped cartridges both are told, though their alarms have one code', () => {
  const { ext, push } = createFakeUvPrinter();
  const { deviceErrorManager: errors } = ext;
  // Inserting the error for real fills the list of shown errors, which is counted below.
  const raised = vi
    .spyOn(ext, 'onReceiveError')
    .mockImplementation((error) => errors.insertDeviceError(error));
  // Code and timestamp are the same for both alarms, so only the message can tell them apart.
  const swapped = ['cyan', 'magenta'].map((ink) => alarm(5009, 1, `${ink} ink mismatch`));
  for (const _ of ['reported', 'repeated']) push('ALARM_INFO', swapped);
  // Two calls after two pushes of two alarms mean that the repeated list raised nothing new.
  expect(raised.mock.calls.map(([{ msg }]) => msg)).toEqual(['device_pv220_cyan', 'device_pv220_magenta']);
  expect(errors.errorModalList).toHaveLength(2);
  push('ALARM_INFO', []);
  expect(errors.errorModalList).toEqual([]);
});

test('an alarm is shown once as long as it lasts, and an overheated head is not shown as an alarm', () => {
  const { ext, push } = createFakeUvPrinter();
  const raised = vi.spyOn(ext, 'onReceiveError').mockReturnValue(undefined);
  const { headTemp } = ext.services;
  const hot = vi.spyOn(headTemp, 'onOverheatAlarm').mockReturnValue(undefined);
  const cleared = vi.spyOn(headTemp, 'onOverheatCleared').mockReturnValue(undefined);
  // Reads the calls anew each time, so the result holds all alarms raised so far, in their order.
  const codes = () => raised.mock.calls.map(([{ code }]) => code);

  const overheat = alarm(5054, 1, 'head 1 temp 46.5 threshold 45');
  push('ALARM_INFO', [overheat, overheat, alarm(5100), alarm('5101')]);
  push('ALARM_INFO', [overheat, alarm(5100)]);
  // The overheated head appears twice in the first list and once in the second, yet the service is
  // told once for each push.
  expect(hot.mock.calls).toEqual([[{ head: 1, temp: 46.5, threshold: 45 }], [expect.anything()]]);
  expect(cleared).not.toHaveBeenCalled();
  expect(codes()).toEqual(['5100']);
  expect(raised.mock.lastCall?.[0]).toMatchObject({
    title: 'device_pv220_ink_insufficient_title',
    msg: 'device_pv220_cyan',
    canBeIgnored: true,
  });

  // A single alarm may come without a list around it. Since 5054 is no longer reported, the
  // overheating counts as over, and the message is trimmed before it is added to the content.
  push('ALARM_INFO', alarm(5005, 2, ' axis Y '));
  expect(cleared).toHaveBeenCalledOnce();
  expect(raised.mock.lastCall?.[0]).toMatchObject({
    title: 'device_pv220_5005',
    content: 'device_pv220_5005_content\naxis Y',
    canBeIgnored: false,
  });
  // The empty list ends whatever still lasted, so 5100 is new again and is raised a second time.
  push('ALARM_INFO', []);
  push('ALARM_INFO', [alarm(5100)]);
  expect(codes()).toEqual(['5100', '5005', '5100']);
});

test('of several alarms only the ended one disappears, and it is shown again when it comes back', () => {
  const { ext, push } = createFakeUvPrinter();
  vi.spyOn(ext, 'onReceiveError').mockImplementation((error) =>
    ext.deviceErrorManager.insertDeviceError(error),
  );
  const shown = () => ext.deviceErrorManager.errorModalList.map(({ code }) => code);
  push('ALARM_INFO', [alarm(5100), alarm(5005)]);
  push('ALARM_INFO', [alarm(5100)]);
  expect(shown()).toEqual(['5100']);
  // Here 5005 comes back and -1 is new. The expected order has the error inserted last at the
  // front.
  push('ALARM_INFO', [alarm(5100), alarm(5005), alarm(-1)]);
  expect(shown()).toEqual(['-1', '5005', '5100']);
  // An alarm without a code neither adds an error nor ends the others, unlike the empty list that
  // follows.
  push('ALARM_INFO', [alarm(undefined)]);
  expect(shown()).toEqual(['-1', '5005', '5100']);
  push('ALARM_INFO', []);
  expect(shown()).toEqual([]);
});
