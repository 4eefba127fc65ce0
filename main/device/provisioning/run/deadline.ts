import { measureAwake } from '@/common/sleep-watch';

/** A limit to one wait at a time, which a sleep of the phone does not use up. */
export class Deadline {
  /** Ends the limit that runs. */
  stop: () => void = () => {};

  /** Takes the place of the limit before. */
  start(ms: number, onEnd: () => void): void {
    this.stop();
    this.stop = measureAwake(ms, onEnd).end;
  }
}
