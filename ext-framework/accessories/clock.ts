import { sleep } from '@/common/timing';

/** Time, as far as accessories need it: a test brings its own. */
export interface Clock {
  now(): number;
  sleep(ms: number): Promise<void>;
}

export const systemClock: Clock = { now: () => Date.now(), sleep };
