type Style = 'long' | 'short' | 'narrow';

/** Languages with other forms: their short day names would be too long, or their long ones are unusual in calendars. */
const DAY_STYLES: Record<string, [Style, Style]> = {
  pt: ['long', 'narrow'],
  th: ['long', 'narrow'],
  zh: ['short', 'narrow'],
};

const SUNDAY_TO_SATURDAY = Array.from({ length: 7 }, (_, index) => Date.UTC(2023, 0, 1 + index));
const JANUARY_TO_DECEMBER = Array.from({ length: 12 }, (_, index) => Date.UTC(2023, index));

function lazyNames(code: string, dates: number[], options: Intl.DateTimeFormatOptions): () => string[] {
  let names: string[] | undefined;
  return () => {
    if (names) return names;
    const format = new Intl.DateTimeFormat(code, { ...options, timeZone: 'UTC' });
    names = dates.map((date) => {
      const name = format.format(date).replace(/\.$/, '');
      return name.charAt(0).toLocaleUpperCase(code) + name.slice(1);
    });
    return names;
  };
}

/** The texts of a language for the calendar. The names of days and months are created when they are first needed. */
export function calendarTexts<T extends object>(code: string, texts: T) {
  const [dayStyle, shortDayStyle] = DAY_STYLES[code.slice(0, 2)] ?? ['long', 'short'];
  // Both Chinese languages use the long names of months, which the browser only has for the simplified one.
  const monthCode = code === 'zh-TW' ? 'zh-CN' : code;
  const weekdays = lazyNames(code, SUNDAY_TO_SATURDAY, { weekday: dayStyle });
  const weekdaysShort = lazyNames(code, SUNDAY_TO_SATURDAY, { weekday: shortDayStyle });
  const monthsLong = lazyNames(monthCode, JANUARY_TO_DECEMBER, { month: 'long' });
  const monthsShort = lazyNames(monthCode, JANUARY_TO_DECEMBER, { month: 'short' });
  const names = {
    get weekdays() {
      return weekdays();
    },
    get weekdaysShort() {
      return weekdaysShort();
    },
    get monthsLong() {
      return monthsLong();
    },
    get monthsShort() {
      return monthsShort();
    },
  };
  return Object.assign(names, texts);
}
