let last = 0;

/**
 * The current time in milliseconds, but never the same number twice. Transfers and temporary files are named by it, and must
 * not be mixed up.
 */
export function uniqueTime(): number {
  last = Math.max(Date.now(), last + 1);
  return last;
}
