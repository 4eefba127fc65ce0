import { expect, test } from 'vitest';
import { withWidth } from './bare-lines';

test.each([
  ['a corner, there and back', 'M0 0L10 0L10 9L10 0Z', 2],
  ['two lines', 'M0 0L10 0M0 5L10 5', 2],
  ['an arc, there and back', 'M0 0C3 5 7 5 10 0C7 5 3 5 0 0Z', 12],
  ['an eight', 'M0 0L10 10L10 0L0 10Z', 0],
  ['a lens', 'M0 0Q5 5 10 0Q5 -5 0 0Z', 0],
])('only what has no area gets a width: %s', (_, path, bands) => {
  const widened = withWidth(path, 0.5);
  expect(widened === path ? 0 : widened.split('Z').length - 1).toBe(bands);
});

test('a bare letter gets a width beside a round one, too', () => {
  const [bare, round] = ['M0 0L0 9Z', 'M5 0L9 0L9 9L5 9Z'];
  const letters = [{ dPath: 'M1 0L1 5Z' }, { dPath: 'M0 0L3 0L3 5L0 5Z' }];
  expect(withWidth(bare + round, 0.5, letters)).toBe(withWidth(bare, 0.5) + round);
});
