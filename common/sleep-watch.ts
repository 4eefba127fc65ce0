import { HEARD_MS, sleep } from './timing';

const TICK_MS = 1000;

/** After a sleep of this length somebody may have a hand in the machine that the user has told to move. */
const LONG_SLEEP_MS = 10_000;

/**
 * Browsers let the timers of a page that has been hidden for 10 s run only once a minute. A watch only looks at its ticks: at
 * the last one before that, it may know of only 7 s.
 */
const THROTTLED_AFTER_MS = 7000;
const THROTTLED_TICK_MS = 60_000;

interface Step {
  /** Milliseconds. */
  passed: number;
  hasSlept: boolean;
}

/** Returns a function that tells what has passed since its last call, and whether the phone has slept in that time. */
function watchSteps(longSleepMs = LONG_SLEEP_MS): () => Step {
  const isHidden = () => globalThis.document?.hidden === true;
  let last = Date.now();
  let lastRun = performance.now();
  let hiddenSince = isHidden() ? Number.NEGATIVE_INFINITY : undefined;
  return () => {
    const now = Date.now();
    // Somebody may have set the phone's clock back.
    const passed = Math.max(now - last, 0);
    // `performance.now()` stands still while the phone sleeps, but goes on in a hidden page whose timers are late.
    const run = performance.now();
    const stoodStill = passed - (run - lastRun);
    const isThrottled = hiddenSince !== undefined && lastRun - hiddenSince >= THROTTLED_AFTER_MS;
    const tick = isThrottled ? THROTTLED_TICK_MS : TICK_MS;
    last = now;
    lastRun = run;
    hiddenSince = isHidden() ? (hiddenSince ?? run) : undefined;
    return { passed, hasSlept: passed > tick + longSleepMs || stoodStill > longSleepMs + TICK_MS };
  };
}

export interface SleepWatch {
  /** The phone has slept since the watch began. */
  readonly hasSlept: boolean;
  /**
   * To be called right before anything that must not happen after a sleep: what wakes the page may run before the next tick.
   */
  check(): void;
  end(): void;
}

const watching = new Set<() => void>();
let wokenAt = Number.NEGATIVE_INFINITY;

/** Has every watch look for a sleep now: an answer that wakes the page may arrive before the next tick. */
export function noticeSleep(): void {
  for (const check of watching) check();
}

/**
 * Right after a sleep it settles when the reports that have waited, such as of an opened lid, have been read. At other times
 * there is nothing to wait for.
 */
export function hearWhatWaits(): Promise<void> | undefined {
  noticeSleep();
  const left = wokenAt + HEARD_MS - Date.now();
  return left > 0 && left <= HEARD_MS ? sleep(left) : undefined;
}

/**
 * Calls back when the phone wakes from a longer sleep in which the page stood still. Browsers have no reliable event for
 * that.
 */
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

/** For tests that share this module: a watch of an earlier test no longer ticks, and would take each look for a waking. */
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
  // Equal steps, so that the last one ends exactly at `ms`.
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
