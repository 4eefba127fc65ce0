/*
 * Checks with one table per function how extension ids are resolved and how device keys are built,
 * split and compared.
 */
import { expect, test } from 'vitest';
import { buildInstanceId, canonicalExtId, matchInstanceId, splitInstanceId } from './instance-id';

// "constructor" must come back unchanged, where a plain lookup would find the inherited member.
test.each([
  ['LR320', 'SabloMax'],
  ['FennowMax', 'HN690'],
  ['PV210', 'PV210'],
  ['constructor', 'constructor'],
  [undefined, ''],
])('%s is served by %s', (id, extId) => {
  expect(canonicalExtId(id)).toBe(extId);
});

test.each([
  ['LR390', 'ABC', 'LR390:ABC'],
  ['LR390', '', 'LR390'],
  ['', 'ABC', ''],
  [undefined, 'ABC', undefined],
])('%s with serial %s has the key %s', (extId, snCode, key) => {
  expect(buildInstanceId(extId, snCode)).toBe(key);
});

// Parts after the second are dropped, so "C" is lost.
test.each([
  ['LR390:ABC', 'LR390', 'ABC'],
  ['LR390', 'LR390', ''],
  ['A:B:C', 'A', 'B'],
  ['', '', ''],
  [undefined, '', ''],
])('the key %s splits into %s and %s', (key, extId, snCode) => {
  expect(splitInstanceId(key)).toEqual({ extId, snCode });
});

// Serial numbers are compared case-sensitively, and aliases aren't resolved before comparing.
test.each([
  ['LR390:ABC', 'LR390', true],
  ['LR390', 'LR390:XYZ', true],
  ['LR390:ABC', 'LR390:abc', false],
  ['LR390-CLASS-1:ABC', 'LR390:ABC', false],
  ['', '', false],
])('%s and %s name one device: %s', (a, b, same) => {
  expect(matchInstanceId(a, b)).toBe(same);
});
