/*
 * Checks with tables of cases how a raw alarm becomes what the user is told, which inks are
 * reported as low or depleted, and what a measured distance means in each mode.
 */
import { expect, test } from 'vitest';
import { mapCm420Alarm } from './alarms';
import { diagnose } from './calibration/measuring';
import { inkLowItems } from './inkjet/printer-info';

/**
 * Expected for a message that is a number, such as "45". With "hot", the line about the
 * temperature is left out.
 */
const TOO_HOT = 'device_cm420_laser_head_overheat_temp\ndevice_cm420_5002_content';

test.each([
  [
    { code: 5002, level: 'WARNING', message: '45' },
    { hostCode: '5002', emitLevel: 'error', content: TOO_HOT },
  ],
  [
    { code: 5002, message: 'hot' },
    { content: 'device_cm420_5002_content', canBeIgnored: true },
  ],
  [{ code: '5021-1' }, { hostCode: '5021', canBeIgnored: false }],
  [
    { code: 5009, message: 'motor' },
    { title: 'device_cm420_alarm_default_title', content: '5009\nmotor' },
  ],
  [
    { code: '1001-2', level: 'fatal' },
    { hostCode: 'FIRE_RECOGNITION', title: 'device_cm420_flame_three_level_title' },
  ],
  [
    { code: 1001, level: 'Warning' },
    { emitLevel: 'warning', title: 'device_cm420_flame_one_level_title' },
  ],
  [
    { code: 1001, level: 'notice' },
    { hostCode: 'FIRE_RISK_NOTICE', canBeIgnored: false },
  ],
])('the alarm %o is told', (alarm, told) => {
  // Fields that a row doesn't name aren't compared, so a row lists just what its case is about.
  expect(mapCm420Alarm(alarm)).toMatchObject({ useNativeI18n: true, ...told });
});

test('other notices are no alarms', () => {
  expect(mapCm420Alarm({ code: 5010, level: 'NOTICE' })).toBeUndefined();
});

// 5 counts as low and 10 doesn't. When all four inks are told and low, one entry stands for them,
// and a single 9 among zeros keeps it from being depleted.
test.each([
  {
    c: 5,
    m: 0,
    y: 50,
    low: [
      ['cyan', false],
      ['magenta', true],
    ],
  },
  { c: 0, m: 0, y: 0, k: 0, low: [['all', true]] },
  { c: 0, m: 9, y: 0, k: 0, low: [['all', false]] },
  { c: 10, low: [] },
])('of the inks $c, $m, $y, $k run out: $low', ({ c, m, y, k, low }) => {
  const ink = { cInkQuantity: c, mInkQuantity: m, yInkQuantity: y, kInkQuantity: k };
  expect(inkLowItems(ink).map(({ color, depleted }) => [color, depleted])).toEqual(low);
});

test.each([
  [0, 'normal', 'nozzle', 100_002],
  [2, 'normal', 'objectTooThick', 100_001],
  [5, 'normal', 'objectTooThick', 100_003],
  [5.1, 'normal', 'ok', 0],
  [2, 'printer', 'zAxisOptic', 100_001],
  [2.1, 'printer', 'ok', 0],
  [Number.NaN, 'normal', 'ok', 0],
] as const)('a distance of %d mm in the mode %s means %s', (distance, mode, variant, code) => {
  expect(diagnose(distance, mode)).toEqual({ variant, code });
});
