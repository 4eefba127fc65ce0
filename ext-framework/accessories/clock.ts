import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { sleep } from '@/common/timing';

/** The time functions that accessories need. Tests pass their own. */
export interface Clock {
  now(): number;
  sleep(ms: number): Promise<void>;
  /** Measures only the time while the phone is awake: what happens while it sleeps can't be followed. */
  measureAwake(ms: number): AwakeTime;
}

export const systemClock: Clock = { now: () => Date.now(), sleep, measureAwake };
