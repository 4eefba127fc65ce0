/*
 * Gives the fields of a template item their proper types once its placeholders are filled.
 * Top-level fields are recognised by fixed lists of names, those of the style by the type of their
 * default value. Everything is written into the given item, so the caller's object changes.
 */
import { isRecord } from '@/common/records';
import { defaultTextStyle } from '../vocab/defaults';
import type { TemplateItem } from './component-record';

const NUMBERS = new Set([
  ...['x', 'y', 'offsetX', 'offsetY', 'width', 'height', 'angle', 'zOrder'],
  ...['radius', 'count', 'starInnerScale', 'oWidth', 'oHeight', 'originWidth', 'originHeight'],
]);
const SWITCHES = new Set(['isFill', 'enableFill', 'visible', 'lockRatio']);

/** Filled placeholders are texts, but a display needs numbers and switches. Converts them in the item itself. */
export function settleTypes<T extends TemplateItem>(item: T): T {
  const record: Record<string, unknown> = item;
  for (const [key, value] of Object.entries(record)) {
    if (typeof value === 'string') {
      // Any other text counts as true, even "0".
      if (SWITCHES.has(key)) record[key] = value !== '' && value !== 'false';
      else if (NUMBERS.has(key)) record[key] = numberOr(value);
    } else if (key === 'scale' && isRecord(value)) {
      // A part that is missing or unreadable becomes 1, which leaves the size as it is.
      record[key] = { x: numberOr(value.x) ?? 1, y: numberOr(value.y) ?? 1 };
    } else if (key === 'style' && isRecord(value)) settleStyle(value);
  }
  return item;
}

function settleStyle(style: Record<string, unknown>): void {
  for (const [key, value] of Object.entries(defaultTextStyle)) {
    if (typeof style[key] !== 'string' || typeof value === 'string') continue;
    // An unreadable number falls back to the default. Unlike the switches above, only "true" is
    // true here.
    style[key] = typeof value === 'number' ? (numberOr(style[key]) ?? value) : style[key] === 'true';
  }
}

const numberOr = (value: unknown): number | undefined =>
  value !== '' && Number.isFinite(Number(value)) ? Number(value) : undefined;
