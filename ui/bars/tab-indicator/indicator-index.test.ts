/*
 * Checks the index arithmetic at its edges: targets past either end, an empty list, and lengths
 * outside the limits.
 */
import { expect, test } from 'vitest';
import { clampedSize, normaliseIndex, numberText } from './indicator-index';

test('an index ends at the last item, or goes round', () => {
  const go = (target: number, loop: boolean) => normaliseIndex(target, { total: 5, loop });
  expect([go(5, false), go(-1, false), go(5, true), go(-1, true)]).toEqual([4, 0, 0, 4]);
  expect(normaliseIndex(3, { total: 0, loop: true })).toBe(0);
});

test('the number never exceeds the total', () => {
  expect([numberText(2, 10), numberText(12, 10), numberText(0, 0)]).toEqual(['3/10', '10/10', '1/1']);
});

test('the length holds the longest text within the bounds', () => {
  // With 64 added, 120 gives 184 and rises to 265, 300 gives 364, and 420 gives 484 and drops to
  // 456.
  expect([120, 300, 420].map((length) => clampedSize(length))).toEqual([265, 364, 456]);
});
