/** The failure of a call that was not waited for any longer. */
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
  readonly isTimeout = true;
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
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
    const timer = setTimeout(() => reject(error), ms);
    const running = typeof task === 'function' ? Promise.resolve().then(task) : task;
    running.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

export interface RestartableTimeout {
  /** Arms the timer; with `restart` exactly true an armed timer is stopped first. */
  start(restart?: boolean): void;
  stop(): void;
}

export function createRestartableTimeout(callback?: () => void, delayMs = 3000): RestartableTimeout {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stop = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  return {
    start(restart = false) {
      if (restart === true) stop();
      timer = setTimeout(() => {
        timer = undefined;
        callback?.();
      }, delayMs);
    },
    stop,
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
