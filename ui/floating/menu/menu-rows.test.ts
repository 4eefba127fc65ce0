/*
 * Checks which rows get a line or a gap below them.
 */
import { expect, it } from 'vitest';
import { menuRows } from './menu-rows';

// With 3 rows, the third ends a group but is also the last, so it gets neither.
it.each([
  [3, [1, 2], []],
  [4, [1, 2], [3]],
  [6, [1, 2, 4, 5], [3]],
  [7, [1, 2, 4, 5], [3, 6]],
])('groups %d rows', (count, underlined, gaps) => {
  const rows = menuRows(Array.from({ length: count }, (_, index) => index + 1));
  expect(rows.filter((row) => row.hasUnderline).map((row) => row.option)).toEqual(underlined);
  expect(rows.filter((row) => row.hasGapBelow).map((row) => row.option)).toEqual(gaps);
});
