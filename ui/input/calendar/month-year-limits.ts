/*
 * Decides which months and years can be chosen within the date limits, and which span of years to
 * offer.
 */
import { type DateLimits, dateOf, endOfMonth, isAfter, isBefore, isSameMonth } from './calendar-dates';

const YEARS_AROUND = 100;

/**
 * The month that contains a limit stays enabled, even if only some of its days are allowed.
 */
export function isMonthDisabled(year: number, month: number, { minDate, maxDate }: DateLimits): boolean {
  const first = dateOf(year, month);
  return (
    (isBefore(endOfMonth(first), minDate) && !isSameMonth(first, minDate)) ||
    (isAfter(first, maxDate) && !isSameMonth(first, maxDate))
  );
}

/** A year is disabled if all of its months are. */
export function isYearDisabled(year: number, limits: DateLimits): boolean {
  return Array.from({ length: 12 }, (_, month) => month).every((month) =>
    isMonthDisabled(year, month, limits),
  );
}

export function yearSpan(
  initialDate: Date,
  { minDate, maxDate }: DateLimits,
): { first: number; count: number } {
  const year = initialDate.getFullYear();
  const first = minDate?.getFullYear() ?? year - YEARS_AROUND;
  const last = maxDate?.getFullYear() ?? year + YEARS_AROUND;
  // The count is at least 1, even if the last year is before the first. Without limits, 2024 gives
  // 1924 and 201 years.
  return { first, count: Math.max(1, last - first + 1) };
}
