import type { Numeric } from '../../foundation/units';
import { clampNumber, roundToDigits } from '../numbers';

export type InputNumberValue = Numeric | Numeric[] | null | undefined;

interface Options {
  min?: number;
  max?: number;
  /** If set, the result is a text with exactly this number of decimals. */
  precision?: number;
  allowEmpty?: boolean;
}

/** Limits a number. For a pair, both are limited and sorted in ascending order. */
export function normaliseNumber(value: InputNumberValue, options: Options): InputNumberValue {
  const { precision, allowEmpty = true } = options;
  const format = (item: Numeric) => {
    const number = clampNumber(Number(item), options);
    return precision === undefined ? number : roundToDigits(number, precision).toFixed(precision);
  };

  if (value === undefined || value === null || value === '') return allowEmpty ? value : format(0);
  if (!Array.isArray(value)) return format(value);
  return value
    .map(Number)
    .sort((a, b) => a - b)
    .map(format);
}
