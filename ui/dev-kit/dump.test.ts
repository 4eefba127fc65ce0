/*
 * Checks the text that `dump` gives for nested objects, functions, repeated references and plain
 * values.
 */
import { expect, test } from 'vitest';
import { dump } from './dump';

test('a dump shows everything but what it has shown already', () => {
  const part = { name: 'part', run() {} };
  // Taken from an array, the arrow function gets no name from its key, so `dump` has to use its
  // fallback.
  const whole = { part, again: part, anonymous: [() => {}][0], missing: null };
  expect(JSON.parse(dump(whole))).toEqual({
    part: { name: 'part', run: '[Function run]' },
    again: '[Circular]',
    anonymous: '[Function anonymous]',
    missing: null,
  });
  expect(['text', 7, null, undefined].map(dump)).toEqual(['text', '7', 'null', 'undefined']);
});
