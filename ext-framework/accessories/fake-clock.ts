import type { Clock } from './clock';

export interface FakeClock extends Clock {
  /** Runs whenever a pause has ended, with the time since the start. */
  onTick: (now: number) => unknown;
}

/** For tests: every pause is over at once, and the time has passed. */
export function createFakeClock(): FakeClock {
  let time = 0;
  return {
    onTick: () => undefined,
    now: () => time,
    async sleep(ms) {
      time += ms;
      await this.onTick(time);
    },
  };
}
