/** The failure of a call that was not waited for any longer. */
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
  readonly isTimeout = true;
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

/** Also when somebody has set the clock since then: it no longer tells. */
export const hasPassed = (ms: number, since: number, now = Date.now()): boolean =>
  Math.abs(now - since) >= ms;

/** How much of `ms` is left that began at `since`. Nothing when somebody has set the clock by more, as with `hasPassed`. */
export const timeLeft = (ms: number, since: number): number => Math.max(ms - Math.abs(Date.now() - since), 0);

/** A timer that is so late may have slept with the phone. */
const LATE_MS = 100;
/** What has happened during a sleep is heard within this, the answers that wait included. */
export const HEARD_MS = 1000;

/**
 * Calls back when the time is over, unless it is stopped before. After a sleep all timers run at once, ahead of the
 * answers that wait: these come first. In a hidden page every timer is late, so they are waited for only once.
 */
export function startLimit(ms: number, onEnd: () => void): () => void {
  const due = Date.now() + ms;
  let timer = setTimeout(() => {
    if (Date.now() - due > LATE_MS) timer = setTimeout(onEnd, HEARD_MS);
    else onEnd();
  }, ms);
  return () => clearTimeout(timer);
}

/** Between two orders to a machine: behind a sleep of the phone what has happened meanwhile is heard first. */
export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => startLimit(ms, resolve));
}

/**
 * Settles as the task does, or fails with `error` after `ms`. The task itself is not cancelled, only
 * no longer waited for.
 */
export function withTimeout<T>(
  task: Promise<T> | (() => Promise<T> | T),
  ms = 60_000,
  error: unknown = new TimeoutError('function did not complete within allowed time'),
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const stopLimit = startLimit(ms, () => reject(error));
    const running = typeof task === 'function' ? Promise.resolve().then(task) : task;
    running.then(resolve, reject).finally(stopLimit);
  });
}

/**
 * For a question that must not fail, or leave an old value in place, because one answer got lost. Each caller decides for
 * itself, as a second try also takes time: it may use up the limit of who waits, or hold up a connection.
 */
export const askTwice = <T>(ask: () => Promise<T>): Promise<T> => ask().catch(() => ask());

/** The same where an empty answer counts as a lost one. */
export const askUntilTold = <T>(ask: () => Promise<T | null | undefined>): Promise<T> =>
  askTwice(async () => {
    const answer = await ask();
    if (answer === undefined || answer === null) throw new Error('the answer is empty');
    return answer;
  });

/** The same where an empty answer may be true: one alone doesn't say that there is nothing. */
export const askAgainIfEmpty = async <T>(ask: () => Promise<T>): Promise<T> => (await askTwice(ask)) ?? ask();

/** For who needs neither the result nor the reason of a failure. */
export const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

export interface RestartableTimeout {
  /** Arms the timer; with `restart` exactly true an armed timer is stopped first. */
  start(restart?: boolean): void;
  stop(): void;
}

export function createRestartableTimeout(callback?: () => void, delayMs = 3000): RestartableTimeout {
  let stop = () => {};
  return {
    start(restart = false) {
      if (restart === true) stop();
      stop = startLimit(delayMs, () => callback?.());
    },
    stop: () => stop(),
  };
}

/** Runs `trigger` every `intervalMs` between `start` and `stop`. */
export class IntervalTimer {
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly intervalMs: number,
    private readonly trigger: () => void,
  ) {}

  start(): void {
    this.stop();
    this.timer = setInterval(this.trigger, this.intervalMs);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }
}

export interface BackoffOptions {
  base: number;
  cap: number;
}

/** Delay before the attempt that follows `failures` failed ones (1 or more). */
export function backoff(failures: number, { base, cap }: BackoffOptions): number {
  return Math.min(base * 2 ** Math.max(0, failures - 1), cap);
}

const PATIENT_TRIES = 5;
const PATIENT_PAUSES = { base: 1000, cap: 8000 };

/** For what nothing else tells: a phone that has just woken, or changed its network, loses answers for a while. */
export async function askPatiently<T>(ask: () => Promise<T>, isWanted = () => true): Promise<T> {
  for (let failures = 1; ; failures++) {
    try {
      return await ask();
    } catch (error) {
      if (failures === PATIENT_TRIES) throw error;
      await sleep(backoff(failures, PATIENT_PAUSES));
      if (!isWanted()) throw error;
    }
  }
}

/**
 * Runs at once, and then once in each interval for all calls that came meanwhile. Nobody waits for longer when somebody has
 * set the clock back, nor in a hidden page, whose timers are late.
 */
export function throttle(run: () => unknown, intervalMs: number): () => Promise<void> {
  let ranAt = Number.NEGATIVE_INFINITY;
  let next: Promise<void> | undefined;
  const runNow = async () => {
    next = undefined;
    ranAt = Date.now();
    await run();
  };
  return () => {
    if (hasPassed(intervalMs, ranAt)) return runNow();
    next ??= sleep(timeLeft(intervalMs, ranAt)).then(runNow);
    return next;
  };
}

/** Callers that come while a run is under way share its outcome. */
export function singleFlight<A extends unknown[], T>(
  run: (...args: A) => Promise<T>,
): (...args: A) => Promise<T> {
  let running: Promise<T> | undefined;
  return (...args) => {
    running ??= run(...args).finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** As `singleFlight`, with a run of its own for each first argument. */
export function singleFlightByKey<A extends unknown[], T>(
  run: (key: string, ...args: A) => Promise<T>,
): (key: string, ...args: A) => Promise<T> {
  const running = new Map<string, Promise<T>>();
  return (key, ...args) => {
    const shared = running.get(key) ?? run(key, ...args).finally(() => running.delete(key));
    running.set(key, shared);
    return shared;
  };
}
