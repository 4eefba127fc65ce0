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
    /** The user has read what the buttons say by now: a busy page shows it late, which the buttons wait for. */
    async read() {
      if ('requestAnimationFrame' in globalThis)
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      time += LATE_MS;
    },
  };
}

/** Taps it as a finger does. */
export function touch(element: Element): void {
  const event = { detail: 1, pointerType: 'touch', bubbles: true, cancelable: true };
  element.dispatchEvent(new PointerEvent('click', event));
}
