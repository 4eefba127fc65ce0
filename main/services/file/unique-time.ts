let last = 0;

/**
 * The current time in milliseconds, but never the same one twice: transfers and temporary files are named by
 * it, and two of one name would mix.
 */
export function uniqueTime(): number {
  last = Math.max(Date.now(), last + 1);
  return last;
}
