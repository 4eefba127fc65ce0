const MAX_DIGITS = 6;

/** Moves the decimal point in the text of the number. Otherwise 1.005 could become 1.00499. */
function shiftPoint(value: number, places: number): number {
  const [mantissa, exponent = '0'] = String(value).split('e');
  return Number(`${mantissa}e${Number(exponent) + places}`);
}

function toDigits(value: number, digits: number, round: (value: number) => number): number {
  if (!Number.isFinite(value)) return value;
  const places = Math.min(MAX_DIGITS, Math.trunc(Math.abs(digits)));
  return shiftPoint(round(shiftPoint(value, places)), -places);
}

/** Rounds to this number of decimals, at most six. Half is rounded up. */
export function roundToDigits(value: number, digits: number): number {
  return toDigits(value, digits, Math.round);
}

export interface NumberRules {
  fractionDigits?: number;
  min?: number;
  max?: number;
}

/** Limits with too many decimals are rounded inwards, so that the result is always between them. */
export function clampNumber(value: number, { fractionDigits, min, max }: NumberRules = {}): number {
  if (Number.isNaN(value)) return value;
  const hasDigits = fractionDigits !== undefined && fractionDigits >= 0;
  const limit = (bound: number, round: (value: number) => number) =>
    hasDigits ? toDigits(bound, fractionDigits, round) : bound;

  let result = hasDigits ? roundToDigits(value, fractionDigits) : value;
  if (Number.isFinite(min) && result < limit(min!, Math.ceil)) result = min!;
  if (Number.isFinite(max)) result = Math.min(result, limit(max!, Math.floor));
  return result === 0 ? 0 : result;
}

/** Whether a text can still become a number: "-", "1." and the empty text can. */
export function isNumberText(text: string, fractionDigits?: number): boolean {
  if (!/^-?\d*(\.\d*)?(e[-+]?\d*)?$/i.test(text)) return false;
  if (fractionDigits === undefined) return true;
  const [, decimals = '', exponent] = text.split(/\.|e\+?/i);
  return decimals.length <= fractionDigits || exponent !== undefined;
}

/** The number for a text that is still being typed, and the text to show for it. */
export function parseNumberText(text: string, rules: NumberRules = {}): { number: number; text: string } {
  if (text === '.') return { number: 0, text: '0.' };
  const typed = Number.parseFloat(text);
  const number = clampNumber(typed, rules);
  return { number, text: number === typed || Number.isNaN(number) ? text : String(number) };
}

/**
 * The final text when the user has finished typing. From an incomplete text such as "12e", only the number before it is
 * kept.
 */
export function finishNumberText(text: string, rules: NumberRules = {}): string {
  const typed = Number.parseFloat(text);
  const number = clampNumber(typed, rules);
  if (!Number.isFinite(number)) return '';
  const isFinished = /\d$/.test(text) && Number(text) === number;
  return isFinished ? text : String(number);
}

function convert<T extends number | null | undefined>(
  value: T,
  change: (value: number) => number,
  fractionDigits?: number,
): T {
  if (value === null || value === undefined || Number.isNaN(value)) return value;
  const result = change(value);
  return (fractionDigits === undefined ? result : roundToDigits(result, fractionDigits)) as T;
}

/** From the stored number to the displayed one. A missing value stays missing. */
export function toDisplayValue<T extends number | null | undefined>(
  value: T,
  scale = 1,
  fractionDigits?: number,
): T {
  return convert(value, (stored) => stored * scale, fractionDigits);
}

/** From the displayed number to the stored one. */
export function fromDisplayValue<T extends number | null | undefined>(
  value: T,
  scale = 1,
  fractionDigits?: number,
): T {
  return convert(value, (shown) => shown / scale, fractionDigits);
}

/** The nearest value that a control with steps allows. Both ends are always allowed. */
export function snapToStep(value: number, { min, max, step }: { min: number; max: number; step: number }) {
  if (value >= max) return max;
  const decimals = Math.max(...[min, step].map((number) => String(number).split('.')[1]?.length ?? 0));
  return clampNumber(roundToDigits(min + Math.round((value - min) / step) * step, decimals), { min, max });
}

export interface Selection {
  start: number;
  end: number;
}

/** Replaces the selection by `inserted`. An empty text works as a backspace. */
export function insertText(
  text: string,
  { start, end }: Selection,
  inserted: string,
): { text: string; caret: number } {
  const from = inserted === '' && start === end && start > 0 ? start - 1 : start;
  return { text: text.slice(0, from) + inserted + text.slice(end), caret: from + inserted.length };
}
