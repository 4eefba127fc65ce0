/*
 * Checks that a text over the limit loses the characters right before the caret, counted as a
 * reader sees them.
 */
import { expect, it } from 'vitest';
import { limitText } from './text-limit';

it.each([
  ['at the end', 'abcdef', 4, 6, 'abcd'],
  ['in the middle, keeping what was there', 'aXYZbc', 4, 4, 'aXbc'],
  ['by characters as read', '👨‍👩‍👧é👍🏽x', 3, 15, '👨‍👩‍👧é👍🏽'],
  ['not at all when it fits', '👨‍👩‍👧', 1, 0, '👨‍👩‍👧'],
])('shortens %s', (_, text, max, caret, expected) => {
  expect(limitText(text, max, caret)).toBe(expected);
});
