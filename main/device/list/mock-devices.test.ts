/*
 * Checks that readMockDevices returns the stored entries, and an empty list instead of an
 * exception for cut-off JSON, a stored `null` and a missing key.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { readMockDevices } from './mock-devices';

beforeEach(() => vi.spyOn(console, 'error').mockReturnValue());
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it.each([
  ['[{"id":"a","ip":"10.0.0.1"}]', ['a']],
  ['[{"id":"a"', []],
  ['null', []],
  [null, []],
])('reads the entries of a developer: %s', (stored, expected) => {
  vi.stubGlobal('localStorage', { getItem: () => stored });
  expect(readMockDevices().map(({ id }) => id)).toEqual(expected);
});
