/*
 * Pins down how old records are recognised and brought up to date, with small hand-made records
 * that the migrations change in place.
 */
import { expect, test } from 'vitest';
import {
  compareRecordVersions,
  defaultLayerColorOf,
  isOlderRecord,
  migrateLayerDataColor,
  stripSingleMemberGroupTags,
} from './record-migration';

test.each([
  ['2.0.77-beta', '2.0.77', false, 0],
  ['1.10', '1.9', false, 1],
  ['2.0.5', '2.0.9', true, 0],
  ['', '2.0.0', false, 0],
] as const)('version %s beside %s', (a, b, majorMinorOnly, expected) => {
  expect(compareRecordVersions(a, b, majorMinorOnly)).toBe(expected);
});

test('a record without a real version is never too old', () => {
  expect(['1.2.9', '2.0.0', '0.0.0.0', undefined].map((version) => isOlderRecord(version, '2.0.0'))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('groups of one lose their mark, layers and colours become those of today', () => {
  const record = {
    displays: [{ groupTag: 'g-1' }, { groupTag: 'g-2' }, { groupTag: 'g-2' }],
    layerData: { '#444444': { order: 1, visible: true } },
  };
  stripSingleMemberGroupTags(record);
  migrateLayerDataColor(record);
  // Only `g-1` has a single member, so it alone loses its prefix; `g-2` occurs twice and stays.
  expect(record.displays.map(({ groupTag }) => groupTag)).toEqual(['1', 'g-2', 'g-2']);
  expect(Object.keys(record.layerData)).toEqual(['#000000']);
  expect(defaultLayerColorOf({ lineColor: 0x9926ff })).toBe('#fe0002');
  expect(defaultLayerColorOf({ type: 'BITMAP', lineColor: 0x9926ff })).toBe('#2366ff');
});
