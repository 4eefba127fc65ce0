/*
 * Checks the crop geometry with plain numbers, mostly against one frame that spans x 100 to 300
 * and y 100 to 200.
 */
import { expect, test } from 'vitest';
import type { Rect } from '../../geometry/types';
import { cornerToSnap, coverFactor, keepInFrame, snappedTo } from './crop-frame';
import { cropSize } from './crop-sizes';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const frame = rect(100, 100, 200, 100);

// In the first case x may lie between 100 - (400 - 200) = -100 and 100, so 150 becomes 100. The
// smaller picture has the range 100 to 200 instead, which raises 50 to 100.
test.each([
  ['a picture that covers the frame never leaves a part of it empty', [150, -300, 400, 300], [100, -100]],
  ['a smaller one stays inside', [50, 300, 100, 50], [100, 150]],
  ['one that lies well stays', [0, 50, 400, 300], [0, 50]],
])('%s', (_, [x, y, width, height], expected) => {
  const place = keepInFrame(rect(x!, y!, width!, height!), frame);
  expect([place.x, place.y]).toEqual(expected);
});

test('a picture that is zoomed out stops where it just covers the frame', () => {
  expect(coverFactor(rect(0, 0, 100, 100), frame)).toBe(2);
  expect(coverFactor(rect(0, 0, 400, 400), frame)).toBeLessThan(1);
});

test.each([
  ['exactly 1 away', 1, undefined],
  ['near', 19, 'topLeft'],
  ['exactly 20 away', 20, undefined],
])('a corner snaps when it is near, and not on its place: %s', (_, distance, corner) => {
  // Shifted only along x, so the top left corners are exactly `distance` apart, while the other
  // corners are hundreds of pixels away. Both limits of the snap range are exclusive.
  const picture = rect(100 - distance, 100, 500, 400);
  expect(cornerToSnap(picture, frame)).toBe(corner);
  expect(snappedTo('bottomRight', picture, frame)).toEqual({ x: -200, y: -200 });
});

test.each([
  ['1:1', 200, 100, [100, 100]],
  ['16:9', 100, 100, [100, 56.25]],
  ['9:16', 100, 100, [56.25, 100]],
  ['primary', 200, 100, [200, 100]],
  ['1:0', 200, 100, []],
  ['wide', 200, 100, []],
])('a crop of %s in %i x %i', (ratio, width, height, expected) => {
  expect(Object.values(cropSize(ratio, { width, height }) ?? {})).toEqual(expected);
});
