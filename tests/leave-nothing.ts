import { afterAll, vi } from 'vitest';
import { forgetQueues } from '@/common/page-state';
import { forgetSleep } from '@/common/sleep-watch';

/*
 * Files that share their modules leave nothing behind for the next one: no mock, no false clock, no timer whose end would
 * find itself among other tests, and no queue that waits for one of these.
 */
const { setTimeout, setInterval } = globalThis;
const armed = new Set<NodeJS.Timeout>();

const follow = <F extends (...args: never[]) => NodeJS.Timeout>(arm: F): F => {
  const followed = (...args: Parameters<F>) => {
    const timer = arm(...args);
    armed.add(timer);
    return timer;
  };
  return Object.assign(followed, arm) as unknown as F;
};

Object.assign(globalThis, { setTimeout: follow(setTimeout), setInterval: follow(setInterval) });

afterAll(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  for (const timer of armed) clearTimeout(timer);
  forgetSleep();
  forgetQueues();
  Object.assign(globalThis, { setTimeout, setInterval });
});
