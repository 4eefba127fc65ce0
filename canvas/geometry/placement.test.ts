/*
 * Pins size fitting, alignment offsets and a rotated box to fixed numbers, by calling the real
 * functions directly.
 */
import { expect, test } from 'vitest';
import { getAlignOffset, getSizeByFitType } from './fit-types';
import { OrientedBounds } from './oriented-bounds';

const sourceSize = { width: 200, height: 100 };

test.each([
  ['fill', { width: 50, height: 400 }],
  ['fit', { width: 50, height: 25 }],
  ['fitWidth', { width: 50, height: 25 }],
  ['fitHeight', { width: 800, height: 400 }],
  ['other', { width: 0, height: 0 }],
])('a size by the fit type "%s"', (fitType, expected) => {
  expect(getSizeByFitType({ sourceSize, targetSize: { width: 50, height: 400 }, fitType })).toEqual(expected);
});

test.each([
  ['center', -50, -75],
  ['bottom', 0, -150],
  ['right', -100, 0],
  ['top', 0, 0],
])('the offset that aligns to "%s"', (align, offsetX, offsetY) => {
  const targetSize = { width: 200, height: 200 };
  // The offset is the source size minus the target size, halved for the centre: (100 - 200) / 2 =
  // -50 and (50 - 200) / 2 = -75.
  const offset = getAlignOffset({ sourceSize: { width: 100, height: 50 }, targetSize, align });
  expect(offset).toEqual({ offsetX, offsetY });
});

test('an oriented box turns about its centre', () => {
  const box = new OrientedBounds({ x: 0, y: 0, width: 20, height: 10 }, Math.PI / 2);
  expect(box.topLeft.x).toBeCloseTo(15);
  expect(box.topLeft.y).toBeCloseTo(-5);
  // Turned about (10, 5), the box spans 5 to 15 in x and -5 to 15 in y, so (19, 5) has left it.
  expect(box.contains({ x: 10, y: 14 })).toBe(true);
  expect(box.contains({ x: 19, y: 5 })).toBe(false);
  box.center = { x: 0, y: 0 };
  expect(box.innerBounds).toEqual({ x: -10, y: -5, width: 20, height: 10 });
});
