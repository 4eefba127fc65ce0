/** Dates are compared by their day in local time. The result for a missing date is false. */
type MaybeDate = Date | null | undefined;

/**
 * Orders days but doesn't count them: 12 May 2026 gives 20260412, as months start at 0. Month and
 * day together stay below 10,000, so two days never share a number.
 */
const dayNumber = (date: Date) => date.getFullYear() * 10_000 + date.getMonth() * 100 + date.getDate();

/** Unlike the constructor, this accepts years before 100 as they are. */
export function dateOf(year: number, month: number, day = 1): Date {
  // Starts from a midnight, so the time of day is not that of the call. Months and days out of
  // range roll over: day 0 is the last day of the month before.
  const date = new Date(2000, 0, 1);
  date.setFullYear(year, month, day);
  return date;
}

export const isSameDay = (a: MaybeDate, b: MaybeDate) => Boolean(a && b) && dayNumber(a!) === dayNumber(b!);
export const isSameMonth = (a: MaybeDate, b: MaybeDate) =>
  Boolean(a && b) && a!.getFullYear() === b!.getFullYear() && a!.getMonth() === b!.getMonth();
export const isBefore = (a: MaybeDate, b: MaybeDate) => Boolean(a && b) && dayNumber(a!) < dayNumber(b!);
export const isAfter = (a: MaybeDate, b: MaybeDate) => isBefore(b, a);

export const startOfMonth = (date: Date) => dateOf(date.getFullYear(), date.getMonth());
/**
 * For February 2026 this is day 0 of March, the 28th. In December, month 12 rolls into the next
 * year and back.
 */
export const endOfMonth = (date: Date) => dateOf(date.getFullYear(), date.getMonth() + 1, 0);

/** The day to which a key moves the focus. Undefined for other keys. */
export function dayByKey(key: string, from: Date, firstDayOfWeek: number): Date | undefined {
  const [year, month, day] = [from.getFullYear(), from.getMonth(), from.getDate()];
  // Days since the week began. Adding 7 avoids a negative remainder: a Sunday in a week from
  // Monday gives (0 - 1 + 7) % 7 = 6.
  const weekday = (from.getDay() - firstDayOfWeek + 7) % 7;
  // Keeps to the last day of a shorter month, so 31 May leads to 30 June and not to 1 July.
  const inMonth = (other: number) => dateOf(year, other, Math.min(day, dateOf(year, other + 1, 0).getDate()));
  switch (key) {
    case 'ArrowLeft':
      return dateOf(year, month, day - 1);
    case 'ArrowRight':
      return dateOf(year, month, day + 1);
    case 'ArrowUp':
      return dateOf(year, month, day - 7);
    case 'ArrowDown':
      return dateOf(year, month, day + 7);
    case 'Home':
      return dateOf(year, month, day - weekday);
    case 'End':
      return dateOf(year, month, day - weekday + 6);
    case 'PageUp':
      return inMonth(month - 1);
    case 'PageDown':
      return inMonth(month + 1);
  }
}

export interface DateLimits {
  minDate?: Date;
  maxDate?: Date;
}

/** A date is also allowed if the function answers undefined. */
export type AllowedDates = (date: Date) => boolean | undefined;

export function isDateDisabled(
  date: Date,
  { minDate, maxDate, allowedDates }: DateLimits & { allowedDates?: AllowedDates },
): boolean {
  // Both limits are themselves allowed, whatever their time of day, and a missing limit excludes
  // nothing. The function is only asked about days within the limits.
  return isBefore(date, minDate) || isAfter(date, maxDate) || allowedDates?.(date) === false;
}

export type SelectionMode = 'single' | 'multiple' | 'range';
export type SelectionValue = Date | Date[] | null;

/**
 * Turns a single date, a list or nothing into a list, and drops entries that are no dates.
 */
export const datesOf = (value: SelectionValue | undefined): Date[] =>
  [value ?? []].flat().filter((date) => date instanceof Date);

const formats = new Map<string, Intl.DateTimeFormat>();

/** Formats are cached, as creating one is slow. */
export function formatDate(date: Date, locale: string, options: Intl.DateTimeFormatOptions): string {
  // The same options in another order get an entry of their own.
  const key = `${locale} ${JSON.stringify(options)}`;
  let format = formats.get(key);
  if (!format) {
    format = new Intl.DateTimeFormat(locale === 'default' ? undefined : locale, options);
    formats.set(key, format);
  }
  return format.format(date);
}

export const monthTitle = (date: Date, locale: string) =>
  formatDate(date, locale, { month: 'long', year: 'numeric' });
