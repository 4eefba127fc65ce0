/*
 * Checks how the line with a laser's type and power is put together, and which firmware versions
 * count as having a flame alarm.
 */
import { expect, test } from 'vitest';
import { lr360Definition } from '@/exts/LR360/definition';
import { sabloMaxDefinition } from '../definition/sablo-max-definition';
import { hasFlameAlarm, modelLine } from './shown-info';

// A single power of 0 drops the whole line, as do missing powers or types.
test.each([
  [sabloMaxDefinition, [20, 2], ['RED', 'BLUE'], '455-20W / 1064-2W'],
  [lr360Definition, [20, 2], ['RED', 'BLUE'], '455-2W / 1064-20W'],
  [sabloMaxDefinition, [20, 0], ['RED', 'BLUE'], undefined],
  [sabloMaxDefinition, [], ['RED'], undefined],
  [sabloMaxDefinition, [20], undefined, undefined],
])('$name with %j watts of %j is %s', (config, power, laserType, line) => {
  expect(modelLine({ deviceInfo: { power, laserType }, config })).toBe(line);
});

// Only a plain number below 16 counts as too old. A dotted, empty or absent version becomes NaN,
// which is below nothing.
test.each([
  ['40.52.018.00.ht0', true],
  ['15', false],
  [undefined, true],
  ['', true],
])('firmware %s has a flame alarm: %s', (version, expected) => {
  expect(hasFlameAlarm({ version })).toBe(expected);
});
