/*
 * Runs the sleep watch and the awake-time meter on fake timers, with a plain object in place of
 * `document`. A test sets `page.hidden`, lets time pass, puts a jump of the clock or a sleep in
 * between and compares what the watch reports. The hooks renew the timers but not `page`, so each
 * test sets `hidden` before it creates a watch, which reads it at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from './fake-sleep';
import { measureAwake, watchForSleep } from './sleep-watch';

const page = { hidden: false };

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('document', page);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['a visible page', { shownFor: 5, hiddenFor: 0 }, 10, false],
  ['a visible page', { shownFor: 5, hiddenFor: 0 }, 12, true],
  ['a page that the lock has hidden', { shownFor: 5, hiddenFor: 3 }, 45, true],
  ['a page whose timers have just been slowed down', { shownFor: 5, hiddenFor: 9 }, 60, false],
  ['a page that has long been hidden, on a busy phone', { shownFor: 5, hiddenFor: 20 }, 65, false],
  ['a page that was hidden from the start', { shownFor: 0, hiddenFor: 1 }, 60, false],
  ['a page that has long been hidden', { shownFor: 5, hiddenFor: 20 }, 72, true],
])('%s %o that stands still for %i s has slept: %s', (_, { shownFor, hiddenFor }, seconds, hasSlept) => {
  page.hidden = !shownFor;
  const onWake = vi.fn();
  const watch = watchForSleep(onWake);
  const time = measureAwake(600_000);
  vi.advanceTimersByTime(shownFor * 1000);
  // The watch sees this only at its next tick. Hidden at 5 s for 9 s, it counts from 6 s to its
  // last tick at 14 s: 8 s reach the 7 s limit, so 60 s stay below 60 + 10. Hidden for 3 s, it
  // knows of 2 s, and 45 s exceed 1 + 10.
  page.hidden = hiddenFor > 0;
  vi.advanceTimersByTime(hiddenFor * 1000);
  sleepPhone(seconds);
  page.hidden = false;
  vi.advanceTimersByTime(1000);
  expect(onWake).toHaveBeenCalledTimes(Number(hasSlept));
  // A step with a sleep counts as one tick of 1 s: 5 s shown and 12 s asleep give 5 + 0 + 1 + 1 =
  // 7.
  expect(time.elapsed / 1000).toBeCloseTo(shownFor + hiddenFor + 1 + (hasSlept ? 1 : seconds), 0);
  watch.end();
  time.end();
});

test.each([
  [45, true],
  [10, false],
])(
  'in a page that has long been hidden, a running-time clock that lacks %i s shows a sleep: %s',
  (seconds, hasSlept) => {
    page.hidden = true;
    const watch = watchForSleep();
    vi.advanceTimersByTime(600_000);
    // Moves `Date.now()` but not `performance.now()`. The next step has 46 s passed and 1 s run,
    // so 45 s stood still, more than 11 s, though 46 s alone would be below the 70 s of a hidden
    // page.
    vi.setSystemTime(Date.now() + seconds * 1000);
    vi.advanceTimersByTime(1000);
    expect(watch.hasSlept).toBe(hasSlept);
    watch.end();
  },
);

test('a page whose clock was set back while it was hidden has not slept when its timers run once a minute', () => {
  page.hidden = false;
  const watch = watchForSleep();
  vi.advanceTimersByTime(1000);
  page.hidden = true;
  vi.advanceTimersByTime(600_000);
  // The watch takes the time since hiding from `performance.now()`, so the page still counts as
  // long hidden and 60 s stay below 70 s.
  vi.setSystemTime(Date.now() - 3_600_000);
  vi.advanceTimersByTime(1000);
  sleepPhone(60);
  expect(watch.hasSlept).toBe(false);
  watch.end();
});
