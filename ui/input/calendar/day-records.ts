/*
 * Builds the day records of one calendar month, preceded by days of the previous month so that the
 * 1st stands under its weekday. monthDays works out how many records there are and passes each
 * date to dayRecord, which adds the selection flags and the texts. The records are computed afresh
 * from the MonthContext on each call, and no state is kept in between.
 */
import {
  type AllowedDates,
  type DateLimits,
  dateOf,
  datesOf,
  isAfter,
  isBefore,
  isDateDisabled,
  isSameDay,
  type SelectionMode,
  type SelectionValue,
} from './calendar-dates';

export interface CalendarDay {
  date: Date;
  text: string;
  isToday: boolean;
  isSelected: boolean;
  isRangeStart: boolean;
  isRangeEnd: boolean;
  isInRange: boolean;
  isDisabled: boolean;
  isFocusable: boolean;
  /** A day of the previous month that fills the first week. */
  isPlaceholder: boolean;
  topInfo?: string;
  bottomInfo?: string;
  className?: string;
}

export type DayInfoFormatter = (
  date: Date,
  value: SelectionValue,
  mode: SelectionMode,
) => string | undefined | null;

export interface MonthContext extends DateLimits {
  today: Date;
  value: SelectionValue;
  mode: SelectionMode;
  allowedDates?: AllowedDates;
  topInfo?: DayInfoFormatter;
  bottomInfo?: DayInfoFormatter;
  startText: string;
  endText: string;
}

const UNSELECTED = { isSelected: false, isRangeStart: false, isRangeEnd: false, isInRange: false };

function selectionOf(date: Date, { value, mode }: MonthContext): typeof UNSELECTED {
  const dates = datesOf(value);
  if (mode !== 'range') {
    // In single mode a value that is an array marks no day.
    const candidates = mode === 'single' && Array.isArray(value) ? [] : dates;
    return { ...UNSELECTED, isSelected: candidates.some((chosen) => isSameDay(chosen, date)) };
  }
  // A range with only one date so far counts as ending on that day, which then is both its start
  // and its end.
  const [first, second = first] = dates;
  // The ends may come in either order. Without the swap, a range given as the 9th and then the 3rd
  // would have no day between its ends.
  const [start, end] = isAfter(first, second) ? [second, first] : [first, second];
  const isRangeStart = isSameDay(date, start);
  const isRangeEnd = isSameDay(date, end);
  return {
    isSelected: isRangeStart || isRangeEnd,
    isRangeStart,
    isRangeEnd,
    isInRange: isAfter(date, start) && isBefore(date, end),
  };
}

/** "Start" and "End" for the ends of a range, or "S/E" if both are the same day. */
function rangeLabel(date: Date, { value, mode, startText, endText }: MonthContext): string | undefined {
  const [start, end] = datesOf(value);
  if (mode !== 'range' || !start || !end) return undefined;
  if (isSameDay(start, end) && isSameDay(date, start)) return `${startText.charAt(0)}/${endText.charAt(0)}`;
  if (isSameDay(date, start)) return startText;
  return isSameDay(date, end) ? endText : undefined;
}

function dayRecord(date: Date, isPlaceholder: boolean, context: MonthContext): CalendarDay {
  const { value, mode, today } = context;
  // A disabled day skips selectionOf, so it has isInRange false even in the middle of a chosen
  // range.
  const isDisabled = isPlaceholder || isDateDisabled(date, context);
  return {
    date,
    text: String(date.getDate()),
    isToday: !isPlaceholder && isSameDay(date, today),
    ...(isDisabled ? UNSELECTED : selectionOf(date, context)),
    isDisabled,
    isFocusable: !isDisabled,
    isPlaceholder,
    topInfo: context.topInfo?.(date, value, mode) ?? (isPlaceholder ? undefined : rangeLabel(date, context)),
    bottomInfo: context.bottomInfo?.(date, value, mode) ?? undefined,
  };
}

/** How many days of the previous month are in the first week. */
export function leadingDays(monthDate: Date, firstDayOfWeek: number): number {
  // Adding 7 keeps the remainder from being negative: if the month starts on a Sunday (0) and the
  // week on Monday (1), (0 - 1 + 7) % 7 is 6.
  return (dateOf(monthDate.getFullYear(), monthDate.getMonth()).getDay() - firstDayOfWeek + 7) % 7;
}

export function monthDays(monthDate: Date, firstDayOfWeek: number, context: MonthContext): CalendarDay[] {
  const [year, month] = [monthDate.getFullYear(), monthDate.getMonth()];
  const leading = leadingDays(monthDate, firstDayOfWeek);
  // Day 0 of the next month is the last day of this one, so its date is the length of the month.
  const count = dateOf(year, month + 1, 0).getDate();
  // With 6 leading days, index 0 asks for day -5, which lies in the previous month, and index 6
  // for day 1.
  return Array.from({ length: leading + count }, (_, at) =>
    dayRecord(dateOf(year, month, at - leading + 1), at < leading, context),
  );
}
