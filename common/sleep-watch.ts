const TICK_MS = 1000;

/** After a longer sleep nobody stands where he stood when he ordered something. */
const LONG_SLEEP_MS = 10_000;

export interface SleepWatch {
  /** Belongs ahead of what must not happen after a sleep: what wakes the page may come before the next tick. */
  check(): void;
  end(): void;
}

/** Calls back when the phone wakes from a longer sleep, in which the page stood still: no other sign of it is sure. */
export function watchForSleep(onWake: () => void, ms = LONG_SLEEP_MS): SleepWatch {
  let last = Date.now();
  const check = () => {
    const now = Date.now();
    const isLate = now - last > ms + TICK_MS;
    last = now;
    if (isLate) onWake();
  };
  const timer = setInterval(check, TICK_MS);
  return { check, end: () => clearInterval(timer) };
}

export interface AwakeTime {
  /** Milliseconds. */
  readonly elapsed: number;
  end(): void;
}

/** Measures for at most `ms` how long the page has run, without the time in which the phone slept. */
export function measureAwake(ms: number, onEnd = () => {}): AwakeTime {
  let elapsed = 0;
  let last = Date.now();
  const read = () => {
    const now = Date.now();
    const delta = Math.max(now - last, 0);
    last = now;
    elapsed += delta > LONG_SLEEP_MS ? TICK_MS : delta;
    return elapsed;
  };
  // Equal steps, of which the last one meets the end.
  const step = ms / Math.ceil(ms / TICK_MS);
  const timer = setInterval(() => {
    if (ms - read() > 1) return;
    clearInterval(timer);
    onEnd();
  }, step);
  return {
    get elapsed() {
      return read();
    },
    end: () => clearInterval(timer),
  };
}
