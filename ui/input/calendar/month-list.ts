import { type DateLimits, dateOf } from './calendar-dates';
import { leadingDays } from './day-records';

/* In pixels, for a root font of 16 pixels. */
const TITLE_HEIGHT = 40;
const WEEK_HEIGHT = 44;
const WEEK_GAP = 7;
const YEARS_AROUND = 100;

function monthHeight(weeks: number): number {
  return TITLE_HEIGHT + weeks * WEEK_HEIGHT + (weeks - 1) * WEEK_GAP;
}

export function estimateMonthHeight(monthDate: Date, firstDayOfWeek: number): number {
  const days = dateOf(monthDate.getFullYear(), monthDate.getMonth() + 1, 0).getDate();
  return monthHeight(Math.ceil((leadingDays(monthDate, firstDayOfWeek) + days) / 7));
}

const monthNumber = (date: Date) => date.getFullYear() * 12 + date.getMonth();
const daysInMonth = (month: number) =>
  new Date(Date.UTC(2000 + (Math.floor(month / 12) % 400), (month % 12) + 1, 0)).getUTCDate();

export interface MonthList {
  count: number;
  /** The positions of all months, and at the end that of the end of the list. */
  offsets: Float64Array;
  monthAt(index: number): Date;
  /** -1 for a month that is not in the list. */
  indexOf(date: Date): number;
}

/** The months from `minDate` to `maxDate`, or a hundred years around the initial date. */
export function monthList(
  initialDate: Date,
  { minDate, maxDate, firstDayOfWeek }: DateLimits & { firstDayOfWeek: number },
): MonthList {
  const year = initialDate.getFullYear();
  const first = monthNumber(minDate ?? dateOf(year - YEARS_AROUND, 0));
  const last = monthNumber(maxDate ?? dateOf(year + YEARS_AROUND, 11));
  const count = Math.max(1, last - first + 1);
  const monthAt = (index: number) => dateOf(Math.floor((first + index) / 12), (first + index) % 12);

  const offsets = new Float64Array(count + 1);
  let leading = leadingDays(monthAt(0), firstDayOfWeek);
  for (let index = 0; index < count; index++) {
    const filled = leading + daysInMonth(first + index);
    offsets[index + 1] = offsets[index]! + monthHeight(Math.ceil(filled / 7));
    leading = filled % 7;
  }
  return {
    count,
    offsets,
    monthAt,
    indexOf(date) {
      const index = monthNumber(date) - first;
      return index >= 0 && index < count ? index : -1;
    },
  };
}
