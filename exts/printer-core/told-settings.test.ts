import { expect, it } from 'vitest';
import { withTold } from './told-settings';

it.each([
  [2, 2],
  ['0.5', 0.5],
  ['0,5', 0.5],
  // As a phone writes 1 that takes it for a flag.
  [true, 1],
  [false, 0],
  ['', 0.75],
  [null, 0.75],
  ['much', 0.75],
])('an ink volume that is told as %j is %d', (ink, expected) => {
  expect(withTold({ ink: 0.75, profile: 'default' }, { ink, profile: '' })).toEqual({
    ink: expected,
    profile: '',
  });
});
