import { vi } from 'vitest';

export { sleepPhone } from '@/common/fake-sleep';

/** Real milliseconds between two steps of the clock. */
const STEP = 2;

/**
 * For tests: time passes `speed` times as fast for app and machine, but not for files and sockets. A busy computer slows all
 * of them down alike. Calling the result ends this, and with it all timers that still wait: machines may be left in the
 * middle of something.
 */
export function startFastClock(speed = 50): () => void {
  const clock = setInterval(() => vi.advanceTimersByTime(STEP * speed), STEP);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  return () => {
    vi.useRealTimers();
    clearInterval(clock);
  };
}
