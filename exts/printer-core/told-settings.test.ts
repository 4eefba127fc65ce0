import { expect, it } from 'vitest';
import { withTold } from './told-settings';

it.each([
  [2, 2],
  ['0.5', 0.5],
  ['0,5', 0.5],
  // Some phones take the 1 for a flag, and write it as true.
  [true, 1],
  [false, 0],
  ['', 0.75],
  [null, 0.75],
  ['much', 0.75],
])('an ink volume that is reported as %j is %d', (ink, expected) => {
  expect(withTold({ ink: 0.75, profile: 'default' }, { ink, profile: '' })).toEqual({
    ink: expected,
    profile: '',
  });
});
