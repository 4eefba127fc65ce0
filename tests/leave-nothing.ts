import { afterAll, vi } from 'vitest';
import { forgetQueues } from '@/common/page-state';
import { forgetSleep } from '@/common/sleep-watch';

/*
 * Test files share their modules, so none may leave anything for the next one: no mock, no false clock, no timer that would
 * fire during other tests, and no queue that waits for one of these.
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
