import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { sleep } from '@/common/timing';

/** Time, as far as accessories need it: a test brings its own. */
export interface Clock {
  now(): number;
  sleep(ms: number): Promise<void>;
  /** For limits of what goes on while the phone sleeps, and can't be followed then. */
  measureAwake(ms: number): AwakeTime;
}

export const systemClock: Clock = { now: () => Date.now(), sleep, measureAwake };
