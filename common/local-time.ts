/** The local time by a pattern of YYYY, MM, DD, HH, mm, ss and SSS, for example "YYYY-MM-DD HH:mm". */
export function formatTime(time: Date, pattern: string): string {
  const parts: Record<string, number> = {
    YYYY: time.getFullYear(),
    MM: time.getMonth() + 1,
    DD: time.getDate(),
    HH: time.getHours(),
    mm: time.getMinutes(),
    ss: time.getSeconds(),
    SSS: time.getMilliseconds(),
  };
  return pattern.replace(/YYYY|MM|DD|HH|mm|SSS|ss/g, (name) =>
    String(parts[name]).padStart(name.length, '0'),
  );
}
