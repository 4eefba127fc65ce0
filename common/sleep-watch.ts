import { HEARD_MS, sleep } from './timing';

const TICK_MS = 1000;

/** After a longer sleep nobody stands where he stood when he ordered something. */
const LONG_SLEEP_MS = 10_000;

/** Browsers let the timers of a page that has been hidden for so long run only once a minute. */
const THROTTLED_AFTER_MS = 10_000;
const THROTTLED_TICK_MS = 60_000;

interface Step {
  /** Milliseconds. */
  passed: number;
  hasSlept: boolean;
}

/** The result tells at each look what has passed since the last one. */
function watchSteps(longSleepMs = LONG_SLEEP_MS): () => Step {
  const isHidden = () => globalThis.document?.hidden === true;
  let last = Date.now();
  let lastRun = performance.now();
  let hiddenSince = isHidden() ? Number.NEGATIVE_INFINITY : undefined;
  return () => {
    const now = Date.now();
    // Somebody may have set the phone's clock back.
    const passed = Math.max(now - last, 0);
    // The clock of running time stands still with a sleeping phone, and goes on in a page that only waits for its timers.
    const run = performance.now();
    const stoodStill = passed - (run - lastRun);
    const isThrottled = hiddenSince !== undefined && lastRun - hiddenSince >= THROTTLED_AFTER_MS;
    const longest = isThrottled ? Math.max(longSleepMs, THROTTLED_TICK_MS) : longSleepMs;
    last = now;
    lastRun = run;
    hiddenSince = isHidden() ? (hiddenSince ?? run) : undefined;
    return { passed, hasSlept: passed > longest + TICK_MS || stoodStill > longSleepMs + TICK_MS };
  };
}

export interface SleepWatch {
  /** Since it was begun. */
  readonly hasSlept: boolean;
  /** Belongs ahead of what must not happen after a sleep: what wakes the page may come before the next tick. */
  check(): void;
  end(): void;
}

const watching = new Set<() => void>();
let wokenAt = Number.NEGATIVE_INFINITY;

/** The answer to a question may wake the page, ahead of all ticks: lets everybody hear of the sleep before more is done. */
export function noticeSleep(): void {
  for (const check of watching) check();
}

/** Right behind a sleep it settles once what has happened meanwhile is heard, such as an opened lid; else there is none. */
export function hearWhatWaits(): Promise<void> | undefined {
  noticeSleep();
  const left = wokenAt + HEARD_MS - Date.now();
  return left > 0 && left <= HEARD_MS ? sleep(left) : undefined;
}

/** Calls back when the phone wakes from a longer sleep, in which the page stood still: no other sign of it is sure. */
export function watchForSleep(onWake = () => {}, ms = LONG_SLEEP_MS): SleepWatch {
  const look = watchSteps(ms);
  let hasSlept = false;
  const check = () => {
    if (!look().hasSlept) return;
    hasSlept = true;
    wokenAt = Date.now();
    onWake();
  };
  const timer = setInterval(check, TICK_MS);
  watching.add(check);
  const end = () => {
    clearInterval(timer);
    watching.delete(check);
  };
  return {
    get hasSlept() {
      check();
      return hasSlept;
    },
    check,
    end,
  };
}

/** Tests that share this module leave each other no watch: one that no longer ticks would take every look for a waking. */
export function forgetSleep(): void {
  watching.clear();
  wokenAt = Number.NEGATIVE_INFINITY;
}

export interface AwakeTime {
  /** Milliseconds. */
  readonly elapsed: number;
  end(): void;
}

/** Measures for at most `ms` how long the page has run, without the time in which the phone slept. */
export function measureAwake(ms: number, onEnd = () => {}): AwakeTime {
  const look = watchSteps();
  let elapsed = 0;
  const read = () => {
    const { passed, hasSlept } = look();
    elapsed += hasSlept ? TICK_MS : passed;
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
