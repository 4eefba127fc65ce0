import { startLimit } from '@/common/timing';

/** A limit to one wait at a time. */
export class Deadline {
  /** Ends the limit that runs. */
  stop: () => void = () => {};

  /** Takes the place of the limit before. */
  start(ms: number, onEnd: () => void): void {
    this.stop();
    this.stop = startLimit(ms, onEnd);
  }
}
