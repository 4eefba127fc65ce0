/*
 * Checks limits, decimals, sorting and empty values; 12.345 becomes '10.00' because the limit of
 * 10 applies before the decimals are written.
 */
import { expect, it } from 'vitest';
import { normaliseNumber } from './normalise-number';

it.each([
  [12.345, { precision: 2, max: 10 }, '10.00'],
  [[5, 2], { precision: 2 }, ['2.00', '5.00']],
  [[10, 9], {}, [9, 10]],
  [undefined, { allowEmpty: false }, 0],
  [null, {}, null],
  [-3, { min: 0 }, 0],
])('brings %j by %o to %j', (value, options, expected) => {
  expect(normaliseNumber(value, options)).toEqual(expected);
});
