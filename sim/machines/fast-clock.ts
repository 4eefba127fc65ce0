import { vi } from 'vitest';

export { sleepPhone } from '@/common/fake-sleep';

/** Real milliseconds between two steps of the clock. */
const STEP = 2;

/**
 * For tests: app and machine live so many times as fast; files and sockets don't. A busy computer makes all of them
 * slower alike. The result ends it, and with it all timers that wait: machines may stay in the middle of something.
 */
export function startFastClock(speed = 50): () => void {
  const clock = setInterval(() => vi.advanceTimersByTime(STEP * speed), STEP);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  return () => {
    vi.useRealTimers();
    clearInterval(clock);
  };
}
