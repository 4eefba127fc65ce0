/*
 * Checks the calendar texts of three locales against words written out by hand.
 */
import { expect, test } from 'vitest';
import { itIT } from './it-IT';
import { zhCN } from './zh-CN';
import { zhTW } from './zh-TW';

test.each([
  [itIT, 'Domenica', 'Dom', 'Gennaio', 'Dic'],
  [zhCN, '周日', '日', '一月', '12月'],
  [zhTW, '週日', '日', '一月', '12月'],
])('a calendar’s days and months, case %#', ({ ovdCalendar }, day, shortDay, month, shortMonth) => {
  const { weekdays, weekdaysShort, monthsLong, monthsShort } = ovdCalendar;
  // Index 0 is Sunday in both weekday lists; index 11 is December.
  expect([weekdays[0], weekdaysShort[0], monthsLong[0], monthsShort[11]]).toEqual([
    day,
    shortDay,
    month,
    shortMonth,
  ]);
  // Guards against missing or surplus entries.
  expect([weekdays.length, monthsLong.length]).toEqual([7, 12]);
});
