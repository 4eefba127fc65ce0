import { onTestFinished } from 'vitest';
import { LATE_MS, tapClock } from './late-taps';

/** Stops the clock for taps during one test. So even on a slow computer, a tap is only late when the test says so. */
export function holdTapClock() {
  const { now } = tapClock;
  // A whole number, as WebKit's times (409.00000000000006) plus LATE_MS may be rounded to less.
  let time = Math.ceil(now());
  tapClock.now = () => time;
  onTestFinished(() => {
    tapClock.now = now;
  });
  return {
    /**
     * Lets enough time pass for the user to read the buttons. Waits for some frames first, as the time only counts from when
     * the buttons are visible.
     */
    async read(ms = LATE_MS) {
      if ('requestAnimationFrame' in globalThis)
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      time += ms;
    },
  };
}

/** Clicks like a finger, or as `more` says. */
export function touch(element: Element, more: PointerEventInit = {}): void {
  const event = { detail: 1, pointerType: 'touch', bubbles: true, cancelable: true, ...more };
  element.dispatchEvent(new PointerEvent('click', event));
}
