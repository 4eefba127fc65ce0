import type { Clock } from './clock';

export interface FakeClock extends Clock {
  /** Called when a pause has ended, with the time since the start. */
  onTick: (now: number) => unknown;
  nap(ms: number): void;
}

/** For tests: every pause ends at once, and the clock moves on by its length. `nap` lets the phone sleep. */
export function createFakeClock(): FakeClock {
  let time = 0;
  let slept = 0;
  const awake = () => time - slept;
  return {
    onTick: () => undefined,
    now: () => time,
    nap(ms) {
      time += ms;
      slept += ms;
    },
    measureAwake() {
      const start = awake();
      return {
        get elapsed() {
          return awake() - start;
        },
        end() {},
      };
    },
    async sleep(ms) {
      time += ms;
      await this.onTick(time);
    },
  };
}
