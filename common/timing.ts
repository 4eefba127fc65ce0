import { startTimer } from './punctual-timer';

/** The failure of a call that was not waited for any longer. */
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
  readonly isTimeout = true;
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => void startTimer(resolve, ms));
}

/** Whether `ms` have passed since `since`. Also true when the clock was set by more than that, as nobody can tell then. */
export const hasPassed = (ms: number, since: number, now = Date.now()): boolean =>
  Math.abs(now - since) >= ms;

/** How much of `ms` is left since `since`: nothing when the clock was set by more than `ms`. */
export const timeLeft = (ms: number, since: number): number => Math.max(ms - Math.abs(Date.now() - since), 0);

/** When a timer is later than this, the phone may have slept. */
const LATE_MS = 100;
/** After a sleep of the phone, the answers and reports that have waited arrive within this time. */
export const HEARD_MS = 1000;

/**
 * Calls back after `ms`, unless it is stopped before. When the phone wakes, all due timers run before the answers that have
 * waited for the page. So a late timer waits once more, until these have been read. Only once, as in a hidden page every
 * timer may be late.
 */
export function startLimit(ms: number, onEnd: () => void): () => void {
  const due = Date.now() + ms;
  let stop = startTimer(() => {
    if (Date.now() - due > LATE_MS) stop = startTimer(onEnd, HEARD_MS);
    else onEnd();
  }, ms);
  return () => stop();
}

/** A pause between two orders to a machine. If the phone sleeps in it, the reports that have waited are read first. */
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
 * Asks again when the first question fails, where one lost answer must not leave an old value in place. Not for every
 * question: the second try may use up the caller's time limit, or hold up a connection.
 */
export const askTwice = <T>(ask: () => Promise<T>): Promise<T> => ask().catch(() => ask());

/** As `askTwice`; an empty answer counts as a lost one. */
export const askUntilTold = <T>(ask: () => Promise<T | null | undefined>): Promise<T> =>
  askTwice(async () => {
    const answer = await ask();
    if (answer === undefined || answer === null) throw new Error('the answer is empty');
    return answer;
  });

/** As `askTwice`, and asks once more after an empty answer. If that is empty too, there is nothing. */
export const askAgainIfEmpty = async <T>(ask: () => Promise<T>): Promise<T> => (await askTwice(ask)) ?? ask();

/** As `Promise.all`, but if one fails, it first waits for the others, so that nothing goes on after the failure. */
export async function allEnded(works: readonly Promise<unknown>[]): Promise<void> {
  await Promise.allSettled(works);
  await Promise.all(works);
}

/** For callers that need neither the result nor the reason of a failure. */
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

/**
 * Asks several times, with growing pauses: a phone that has just woken, or changed its network, loses answers for a while.
 */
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
 * Runs at once, then at most once in each interval for all calls that came meanwhile. A clock that was set back, or the late
 * timers of a hidden page, don't hold up later calls.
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
