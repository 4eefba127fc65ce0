import { expect, test } from 'vitest';
import { nearestPosition, roundsOf, stepAfter } from './swipe-position';

test('in an endless row the next item is never far', () => {
  // From the last item of three to the first one it is one step forward, not two back.
  expect(nearestPosition(0, { from: 2, count: 3 })).toBe(3);
  expect(nearestPosition(2, { from: 3, count: 3 })).toBe(2);
  // Half-way from the last item to the first one, the first one is placed after the last.
  expect([0, 1, 2].map((index) => roundsOf(index, { inView: 2.5, count: 3 }))).toEqual([1, 1, 0]);
});

test.each([
  { distance: -60, ms: 100, expected: 1 },
  { distance: 60, ms: 100, expected: -1 },
  { distance: -60, ms: 1000, expected: 0 },
  { distance: -160, ms: 1000, expected: 1 },
  { distance: 5, ms: 1, expected: 0 },
])('$distance px in $ms ms', ({ distance, ms, expected }) => {
  expect(stepAfter({ distance, size: 300, ms }) + 0).toBe(expected);
});
