/*
 * Checks that paths without an area are widened into bands, and that strokes drawn there and back
 * are kept once. Paths with an area must come back unchanged.
 */
import { expect, test } from 'vitest';
import { withoutWayBack, withWidth } from './bare-lines';

// The last column counts bands: a straight stroke gives 1, an arc 12. The eight's signed area
// cancels out to 0, yet no stroke of it runs back, so it stays as it is.
test.each([
  ['a corner, there and back', 'M0 0L10 0L10 9L10 0Z', 2],
  ['two lines', 'M0 0L10 0M0 5L10 5', 2],
  ['a line with points and handles on its way', 'M0 0L5 5C6 6 8 8 9 9L10 10', 1],
  ['a slanted line whose points are rounded', 'M0 0L33.33 11.11L100 33.34', 1],
  ['an arc, there and back', 'M0 0C3 5 7 5 10 0C7 5 3 5 0 0Z', 12],
  ['an eight', 'M0 0L10 10L10 0L0 10Z', 0],
  ['a lens', 'M0 0Q5 5 10 0Q5 -5 0 0Z', 0],
  ['a square from point to point', 'm0 0h9v9h-9z', 0],
])('only what has no area gets a width: %s', (_, path, bands) => {
  const widened = withWidth(path, 0.5);
  // Each band ends in Z, so splitting gives one more piece, an empty one.
  if (bands === 0) expect(widened).toBe(path);
  else expect(widened.split('Z')).toHaveLength(bands + 1);
});

test.each([
  ['a line with a branch', 'M0 0L0 9L6 9L0 9L0 0L6 0Z', 'M0,0L0,9L6,9M0,0L6,0'],
  ['a curve', 'M0 0C3 5 7 5 10 0C7 5 3 5 0 0Z', 'M0,0C3,5 7,5 10,0'],
  ['a line with a point on its way', 'M5 0L0 0L9 0Z', 'M0,0L9,0'],
  ['an area', 'M0 0L0 9L6 9Z', 'M0 0L0 9L6 9Z'],
])('what is drawn there and back is burnt once: %s', (_, path, burnt) =>
  expect(withoutWayBack(path)).toBe(burnt),
);

// Letters with two contours in total, like the path, let each contour be judged alone. Without
// letters, the round one's area keeps the whole path unchanged.
test('a bare letter gets a width beside a round one, too, and a bare stem below its dot', () => {
  const [bare, round] = ['M0 0L0 9Z', 'M5 0L9 0L9 9L5 9Z'];
  const [stem, dot] = ['M1 0L1 5Z', 'M0 0L3 0L3 5L0 5Z'];
  const widened = withWidth(bare, 0.5) + round;
  expect(withWidth(bare + round, 0.5, [{ dPath: stem }, { dPath: dot }])).toBe(widened);
  expect(withWidth(bare + round, 0.5, [{ dPath: stem + dot }])).toBe(widened);
  expect(withWidth(bare + round, 0.5)).toBe(bare + round);
});
