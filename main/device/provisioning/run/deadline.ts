import { measureAwake } from '@/common/sleep-watch';

/** A time limit for one wait at a time. Time during which the phone sleeps doesn't count. */
export class Deadline {
  /** Stops the running limit. */
  stop: () => void = () => {};

  /** Replaces the running limit. */
  start(ms: number, onEnd: () => void): void {
    this.stop();
    this.stop = measureAwake(ms, onEnd).end;
  }
}
