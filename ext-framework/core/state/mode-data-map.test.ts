/*
 * Pins down how `ModeDataMap` finds values, by mode and literal key or by path, and what remains
 * after a deletion.
 */
import { expect, test } from 'vitest';
import { ModeDataMap } from './mode-data-map';

test('keys of a mode may hold dots, paths lead into records', () => {
  const map = new ModeDataMap();
  map.setModeData('LASER_PLANE', 'a.b', 1);
  expect(map.getModeData('LASER_PLANE', 'a.b')).toBe(1);
  // The path looks for `b` inside `a`, so it misses the single key `a.b`.
  expect(map.getData('LASER_PLANE.a.b')).toBeUndefined();
  map.deleteModeData('LASER_PLANE', 'a.b');
  // Nothing was stored for this mode, and deleting must not throw.
  map.deleteModeData('FREE_PLANE', 'a.b');
  expect(map.getModeData('LASER_PLANE', 'a.b')).toBeUndefined();
});

test('a deleted path reads as empty and keeps its value', () => {
  const map = new ModeDataMap();
  map.setData('c1.showCoord', false);
  expect(map.getData('c1.showCoord')).toBe(false);
  map.deleteData('c1.showCoord');
  expect(map.getData('c1.showCoord')).toBeNull();
  // The array form still reaches the stored false, although the dotted text now gives null.
  expect(map.getData(['c1', 'showCoord'])).toBe(false);
  map.clear();
  expect(map.getData('c1')).toBeUndefined();
});
