/*
 * These tests check the calendar's calculations without rendering it: heights of months, choice of
 * days, keys, marks and limits. Most are tables of input and expected result, with dates around
 * May 2026, which begins on a Friday.
 */
import { expect, test } from 'vitest';
import { dayByKey, type SelectionMode, type SelectionValue } from './calendar-dates';
import { type MonthContext, monthDays } from './day-records';
import { estimateMonthHeight, monthList } from './month-list';
import { isMonthDisabled, isYearDisabled } from './month-year-limits';
import { selectDay } from './selection';

/**
 * Months count from 0, so 4 is May and 5 is June.
 */
const may = (day: number) => new Date(2026, 4, day);
const june = (day: number) => new Date(2026, 5, day);

test('the list gives every month the height of its weeks', () => {
  // August 2026 begins on a Saturday: six weeks.
  expect(estimateMonthHeight(new Date(2026, 7, 1), 0)).toBe(339);
  const list = monthList(may(1), { minDate: new Date(1999, 10, 5), maxDate: may(1), firstDayOfWeek: 1 });
  for (let index = 0; index < list.count; index++) {
    // There is one offset more than there are months, so the last month has an end too.
    const height = list.offsets[index + 1]! - list.offsets[index]!;
    expect(height).toBe(estimateMonthHeight(list.monthAt(index), 1));
  }
  // Only the month counts here: 31 May is found although the limit is 1 May, while June is outside
  // the list.
  expect([list.indexOf(may(31)), list.indexOf(june(1))]).toEqual([list.count - 1, -1]);
});

// The last column tells whether the choice is complete. A range is so only with its second day,
// which may equal the first, and a third tap starts a new one. Removing the last of multiple days
// leaves null, not an empty list.
test.each<[SelectionMode, SelectionValue, Date, SelectionValue, boolean]>([
  ['single', may(1), may(2), may(2), true],
  ['multiple', [may(4)], may(2), [may(2), may(4)], true],
  ['multiple', [may(4)], may(4), null, true],
  ['range', null, may(4), [may(4)], false],
  ['range', [may(4)], may(2), [may(2), may(4)], true],
  ['range', [may(4)], may(4), [may(4), may(4)], true],
  ['range', [may(2), may(4)], may(9), [may(9)], false],
])('%s choice of a day', (mode, value, day, expected, isComplete) => {
  expect(selectDay(day, { value, mode })).toEqual({ value: expected, isComplete });
});

// Home on Sunday 3 May, in a week from Monday, goes back 6 days to 27 April. In a week from
// Sunday, End goes forward 6 days to 9 May.
test.each([
  ['ArrowRight', may(31), 1, june(1)],
  ['ArrowUp', june(3), 1, may(27)],
  ['Home', may(3), 1, new Date(2026, 3, 27)],
  ['End', may(3), 0, may(9)],
  ['PageDown', may(31), 0, june(30)],
  ['PageUp', new Date(2027, 0, 5), 0, new Date(2026, 11, 5)],
  ['Tab', may(3), 0, undefined],
])('%s leads from a day to another', (key, from, firstDayOfWeek, to) => {
  expect(dayByKey(key, from, firstDayOfWeek)).toEqual(to);
});

const context: MonthContext = {
  today: may(1),
  value: null,
  mode: 'range',
  startText: 'Start',
  endText: 'End',
};
/**
 * Gives one text per marked day, such as "4 start Start": the day, its flags, then its label. Days
 * without marks are left out, so the lists also prove that no other day is marked.
 */
const marks = (more: Partial<MonthContext>) =>
  monthDays(may(1), 1, { ...context, ...more })
    .filter(({ isPlaceholder }) => !isPlaceholder)
    .flatMap((day) => {
      const flags = [day.isRangeStart && 'start', day.isInRange && 'in', day.isRangeEnd && 'end'];
      const said = [...flags, day.topInfo].filter(Boolean).join(' ');
      return said ? [`${day.text} ${said}`] : [];
    });

test('the days of a range are marked, closed ones are not', () => {
  expect(marks({ value: [may(4), may(6)] })).toEqual(['4 start Start', '5 in', '6 end End']);
  expect(marks({ value: [may(4), may(4)] })).toEqual(['4 start end S/E']);
  // The closed 5th loses its mark, and the two ends remain.
  expect(marks({ value: [may(4), may(6)], allowedDates: (date) => date.getDate() !== 5 })).toHaveLength(2);
});

test('the first week is filled with days of the month before', () => {
  // March 2026 begins on a Sunday, the last day of a week from Monday.
  const days = monthDays(new Date(2026, 2, 1), 1, context);
  // No days of April follow, although 31 March is a Tuesday.
  expect(days.filter(({ isPlaceholder }) => isPlaceholder).map(({ text }) => text)).toEqual([
    '23',
    '24',
    '25',
    '26',
    '27',
    '28',
  ]);
});

test('a month is open when any of its days is', () => {
  // Only the last day of May and the first of June are open, so checking just one end of a month
  // would fail for one of them.
  const limits = { minDate: may(31), maxDate: june(1) };
  expect([3, 4, 5, 6].map((month) => isMonthDisabled(2026, month, limits))).toEqual([
    true,
    false,
    false,
    true,
  ]);
  expect([2025, 2026].map((year) => isYearDisabled(year, limits))).toEqual([true, false]);
});
