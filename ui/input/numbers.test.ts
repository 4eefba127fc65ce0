/*
 * Checks the number helpers with tables of inputs and results, mostly at the edges: halves,
 * exponents, limits with too many decimals, and texts that are still being typed.
 */
import { describe, expect, it } from 'vitest';
import {
  clampNumber,
  finishNumberText,
  fromDisplayValue,
  insertText,
  isNumberText,
  parseNumberText,
  roundToDigits,
  snapToStep,
  toDisplayValue,
} from './numbers';

describe('numbers', () => {
  // The point is moved in the text, so 1.005 becomes exactly 100.5, then 101, then 1.01.
  // Multiplying by 100 would give slightly less than 100.5 and round down.
  it.each([
    [1.005, 2, 1.01],
    [1.23456789, 9, 1.234568],
    [9e-7, 6, 0.000001],
    [-2.5, 0, -2],
    [1e21, 2, 1e21],
  ])('rounds %d to %d digits', (value, digits, expected) => {
    expect(roundToDigits(value, digits)).toBe(expected);
  });

  // The limit 9.87 is rounded down to 9.8, because 9.9 would lie above it. NaN passes through, and
  // -0 becomes 0.
  it.each([
    [-5, { min: 0 }, 0],
    [12, { max: 10 }, 10],
    [2.34567, { fractionDigits: 2 }, 2.35],
    [-0, {}, 0],
    [Number.NaN, { min: 0, max: 1 }, Number.NaN],
    [9.9, { max: 9.87, fractionDigits: 1 }, 9.8],
    [Number.POSITIVE_INFINITY, { max: 10, fractionDigits: 1 }, 10],
    [1.1, { min: 1.1, fractionDigits: 1 }, 1.1],
  ])('clamps %d by %o', (value, rules, expected) => {
    expect(clampNumber(value, rules)).toBe(expected);
  });

  // Decimals aren't counted once there is an exponent, so "1.2e5" passes even with 0 decimals.
  it.each([
    ['1.23', 2, true],
    ['-', 2, true],
    ['', 2, true],
    ['1.', 0, true],
    ['1.234', 2, false],
    ['1-', 2, false],
    ['1.2e5', 0, true],
    ['1,5', undefined, false],
  ])('takes %j with %s decimals: %s', (text, digits, expected) => {
    expect(isNumberText(text, digits)).toBe(expected);
  });

  it.each([
    ['.', {}, { number: 0, text: '0.' }],
    ['1.0', { fractionDigits: 2 }, { number: 1, text: '1.0' }],
    ['-0', {}, { number: 0, text: '-0' }],
    ['120', { max: 100 }, { number: 100, text: '100' }],
    ['-', {}, { number: Number.NaN, text: '-' }],
  ])('reads %j', (text, rules, expected) => {
    expect(parseNumberText(text, rules)).toEqual(expected);
  });

  // "1.50" keeps its last zero because the text already equals the number. "2e2" is 200, which the
  // limit turns into "100".
  it.each([
    ['12e', '12'],
    ['-', ''],
    ['1.', '1'],
    ['1.50', '1.50'],
    ['2e2', '100'],
    ['1e999', '100'],
  ])('leaves %j as %j', (text, expected) => {
    expect(finishNumberText(text, { max: 100 })).toBe(expected);
  });

  it('converts between stored and shown numbers', () => {
    expect(toDisplayValue(1.005, 1, 2)).toBe(1.01);
    expect(toDisplayValue(null, 10, 2)).toBeNull();
    expect(fromDisplayValue(17, 10)).toBe(1.7);
  });

  // 9.6 is 3.2 steps of 3 from the start, so it snaps to 9. The end 10 is on no step but can still
  // be reached.
  it.each([
    [0.34, { min: 0, max: 1, step: 0.1 }, 0.3],
    [9.6, { min: 0, max: 10, step: 3 }, 9],
    [10, { min: 0, max: 10, step: 3 }, 10],
    [-4, { min: 1, max: 10, step: 3 }, 1],
  ])('snaps %d to a step of %o', (value, scale, expected) => {
    expect(snapToStep(value, scale)).toBe(expected);
  });

  // Without a selection, an empty text deletes the character before the caret, and at the start
  // nothing.
  it.each([
    ['12', { start: 1, end: 1 }, '5', { text: '152', caret: 2 }],
    ['1234', { start: 1, end: 3 }, '.', { text: '1.4', caret: 2 }],
    ['123', { start: 2, end: 2 }, '', { text: '13', caret: 1 }],
    ['123', { start: 0, end: 2 }, '', { text: '3', caret: 0 }],
    ['123', { start: 0, end: 0 }, '', { text: '123', caret: 0 }],
  ])('types into %j at %o the text %j', (text, selection, inserted, expected) => {
    expect(insertText(text, selection, inserted)).toEqual(expected);
  });
});
