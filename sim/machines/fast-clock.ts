import { vi } from 'vitest';

/** App and machine live fifty times as fast; files and sockets don't. */
const FAST = { fake: 100, real: 2 };

/** For tests. The result ends it. */
export function startFastClock(): () => void {
  const clock = setInterval(() => vi.advanceTimersByTime(FAST.fake), FAST.real);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  return () => {
    vi.useRealTimers();
    clearInterval(clock);
  };
}

/**
 * The phone sleeps. When it wakes, all timers that are due run at once, each of them once, ahead of the answers that
 * wait.
 */
export function sleepPhone(seconds: number): void {
  const { clock } = setTimeout as unknown as { clock: { jump(ms: number): void } };
  clock.jump(seconds * 1000);
}
