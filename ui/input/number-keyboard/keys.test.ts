/*
 * Checks which keys follow the nine digits for a theme and its extra keys, and how a pressed key
 * changes the text.
 */
import { expect, it } from 'vitest';
import { DIGITS, keyLayout, typeKey } from './keys';

/**
 * Skips the nine digit keys. An empty result therefore means that nothing follows them, as with
 * three extra keys.
 */
const lastKeys = (theme: string, extraKey: string | string[]) =>
  keyLayout({ theme, extraKey, digits: DIGITS })
    .slice(9)
    .map(({ text, wider }) => (wider ? `wide ${text}` : text));

it.each([
  ['default', '.', ['0']],
  ['custom', '', ['wide 0']],
  ['custom', [], ['wide 0']],
  ['custom', '.', ['wide 0', '.']],
  ['custom', '-', ['-', 'wide 0']],
  ['custom', ['-', '.'], ['-', '0', '.']],
  ['custom', ['a', 'b', 'c'], []],
])('lays out "%s" with the extra key %j', (theme, extraKey, expected) => {
  expect(lastKeys(theme, extraKey)).toEqual(expected);
});

it.each([
  ['12', '3', '123'],
  ['12', '-', '-12'],
  ['-12', '-', '-12'],
  ['1', '.', '1.'],
  ['1.5', '.', '1.5'],
  ['', '.', ''],
  ['-', '.', '-'],
])('turns %j by the key %j into %j', (text, key, expected) => {
  expect(typeKey(text, key)).toBe(expected);
});
