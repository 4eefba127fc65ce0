import type { PlainRecord } from '@/common/records';

/**
 * Phones may write a number as text, and 0 and 1 as flags. Answers nothing for what is no number, such as an emptied field.
 */
export function readNumber(told: unknown): number | undefined {
  const value = typeof told === 'string' ? told.trim().replace(',', '.') : told;
  const isReadable = ['number', 'boolean', 'string'].includes(typeof value) && value !== '';
  const number = isReadable ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/**
 * The project's settings on top of the defaults. Null is ignored, and so is anything but a number where the default is one.
 */
export function withTold<D extends object>(defaults: D, told: object): D & PlainRecord {
  const isNumber = (name: string) => typeof (defaults as PlainRecord)[name] === 'number';
  const values = Object.entries(told).map(([name, value]) => [
    name,
    isNumber(name) ? readNumber(value) : value,
  ]);
  const known = values.filter(([, value]) => value !== undefined && value !== null);
  return { ...defaults, ...Object.fromEntries(known) };
}
