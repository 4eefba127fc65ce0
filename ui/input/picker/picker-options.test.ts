/*
 * Checks which enabled row a picker column stops at. In the shared options only rows 1 and 4 are
 * enabled.
 */
import { expect, it } from 'vitest';
import { nearestEnabled, selectedRows, toColumns } from './picker-options';

const options = [true, false, true, true, false].map((disabled, value) => ({
  text: String(value),
  value,
  disabled,
}));

it.each([
  [0, 1, 1],
  [2, 1, 1],
  [3, 1, 4],
  [2, -1, 1],
  [9, 1, 4],
])('stops near row %d, going by %d, at row %d', (index, direction, expected) => {
  expect(nearestEnabled(options, index, direction)).toBe(expected);
});

// No option has the value 7, so the search starts at row 0, and row 1 is the nearest enabled one.
it('selects the given values, else what comes first', () => {
  expect(selectedRows(toColumns(options), [4])).toEqual([4]);
  expect(selectedRows([options, options], [7, 4])).toEqual([1, 4]);
});
