import { onTestFinished } from 'vitest';
import { LATE_MS, tapClock } from './late-taps';

/** Holds the clock of the taps for one test: on a slow computer, too, a tap is late only when the test says so. */
export function holdTapClock() {
  const { now } = tapClock;
  let time = now();
  tapClock.now = () => time;
  onTestFinished(() => {
    tapClock.now = now;
  });
  return {
    /** The user has read what the buttons say by now. */
    read() {
      time += LATE_MS;
    },
  };
}
