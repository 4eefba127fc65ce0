const TICK_MS = 1000;

/** After a longer sleep nobody stands where he stood when he ordered something. */
const LONG_SLEEP_MS = 10_000;

/**
 * Calls back when the phone wakes from a longer sleep, in which the page stood still: no other sign of it is sure. The
 * result ends the watch.
 */
export function watchForSleep(onWake: () => void, ms = LONG_SLEEP_MS): () => void {
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    const isLate = now - last > ms + TICK_MS;
    last = now;
    if (isLate) onWake();
  }, TICK_MS);
  return () => clearInterval(timer);
}
