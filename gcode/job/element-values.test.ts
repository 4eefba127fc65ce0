/*
 * Checks the pure calculations behind a job with fixed numbers: pixel counts, unit conversion,
 * over-scan, backlash, working types and accessory commands. Each test calls one function
 * directly, so no parser or platform takes part.
 */
import { expect, test } from 'vitest';
import { accessoryGcode } from './accessories';
import { pixelCount } from './density';
import { manifestPower, manifestSpeed } from './element-fields';
import { interpolateBacklash, overScanDistance, workingTypeOf } from './element-values';

// 10 mm at 10.2 dots per cm are 10.2 pixels, so the rest of 0.2 makes an eleventh. At 10.1 the
// rest does not exceed 0.1 and is dropped.
test.each([
  [20, 100, 200],
  [10, 10.2, 11],
  [10, 10.1, 10],
  [12.34, 100, 124],
  [0, 100, 1],
])('%d mm at %d dots per cm are %d pixels', (length, density, pixels) => {
  expect(pixelCount(length, density)).toBe(pixels);
});

test('powers and speeds are printed without a binary rest', () => {
  expect(`S${manifestPower(9.399999999999999)}F${manifestSpeed(2.3)}`).toBe('S94F138');
});

// 100² / 2000 / 2 gives the 2.5 mm needed. At x 95 the element already ends 5 mm beyond the area,
// and the negative room becomes 0. Vertically, 50 - 10 - 39 leaves 1 mm.
test('the head overruns an element only within the area', () => {
  const area = { width: 100, height: 50 };
  const motion = { speed: 100, accel: 2000, isVertical: false };
  expect(overScanDistance(motion, { x: 20, y: 0, width: 10, height: 5 }, area)).toBe(2.5);
  expect(overScanDistance(motion, { x: 1, y: 0, width: 10, height: 5 }, area)).toBe(1);
  expect(overScanDistance(motion, { x: 95, y: 0, width: 10, height: 5 }, area)).toBe(0);
  const vertical = { ...motion, isVertical: true };
  expect(overScanDistance(vertical, { x: 0, y: 10, width: 10, height: 39 }, area)).toBe(1);
});

// At 15 mm/s the first row gives 1.5, doubled to 3. The rows meet at 20, where the first one wins.
// The last row has no length, so its starting value counts instead of a division by zero.
test.each([
  [5, 0],
  [10, 2],
  [15, 3],
  [20, 4],
  [30, 10],
])('the play of the drive at %d mm/s is %d', (speed, backlash) => {
  const rows = [[10, 20, 1, 2] as const, [20, 25, 7, 8] as const, [30, 30, 5, 6] as const];
  expect(interpolateBacklash(rows, speed)).toBe(backlash);
});

// Types with a count of 0 are ignored. A single type without an entry in the table, such as
// RELIEF, gives undefined.
test.each([
  [{ VECTOR_CUTTING: 2, VECTOR_ENGRAVING: 0 }, 2],
  [{ VECTOR_CUTTING: 2, BITMAP_ENGRAVING: 1 }, 4],
  [{ RELIEF: 1 }, undefined],
  [{ VECTOR_CUTTING: 0 }, undefined],
])('the working type of %o is %s', (tally, type) => {
  expect(workingTypeOf(tally as Record<string, number>)).toBe(type);
});

test.each([
  [{}, null, 'M9064 B3\nM9039 C2'],
  [{ FAN_INFO_KEY: { fanWrokMode: 1 } }, '4', 'M9064 B2\nM9039 C4'],
  [{ FAN_INFO_KEY: { fanWrokMode: 1 }, defaultFanGear: 1 }, '0', 'M9064 B1\nM9039 C0'],
])('accessories of %o with the remembered gear %s', (deviceInfo, gear, head) => {
  expect(accessoryGcode(deviceInfo, { getItem: () => gear }).head).toBe(head);
});
