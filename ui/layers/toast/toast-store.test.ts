/*
 * Checks the toast store through its exported functions alone, reading the shared `openToasts`
 * array after each step. Time is simulated, so durations are passed by advancing the clock. The
 * store keeps its toasts and its "multiple" switch for the whole module, so each test has to leave
 * both as it found them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addToast, allowMultipleToast, closeToast, openToasts } from './toast-store';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // Runs before the real timers return, so that the pending timeouts are cleared on the fake clock
  // that made them.
  closeToast();
  allowMultipleToast();
  vi.useRealTimers();
});

const messages = () => openToasts.map((toast) => toast.message);

test('a unique id is open once, and the duplicate’s handle closes nothing', () => {
  const first = addToast({ message: 'first', uniqueId: 'link' });
  addToast({ message: 'second', uniqueId: 'link' }).close();
  expect(messages()).toEqual(['first']);

  first.close();
  addToast({ message: 'third', uniqueId: 'link' });
  expect(messages()).toEqual(['third']);
});

test('with several toasts switched off a new one closes the others, a duplicate does not', () => {
  const onClose = vi.fn();
  addToast({ message: 'old', onClose });
  addToast({ message: 'kept', uniqueId: 'link', onClose });
  allowMultipleToast(false);

  // The duplicate is turned away before the others would be closed.
  addToast({ uniqueId: 'link' });
  expect(messages()).toEqual(['old', 'kept']);
  addToast({ message: 'new' });
  expect(messages()).toEqual(['new']);
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('a toast closes by itself, except with a duration of 0, and only once', () => {
  const onClose = vi.fn();
  // An explicit `undefined` overwrites the default in the spread, yet 3000 ms still apply.
  addToast({ message: 'short', duration: undefined, onClose });
  addToast({ message: 'stays', duration: 0 });
  vi.advanceTimersByTime(2999);
  expect(messages()).toEqual(['short', 'stays']);
  vi.advanceTimersByTime(60_000);
  expect(messages()).toEqual(['stays']);
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('an important toast that appears while the page is covered is still there for the user, unless it is too old', () => {
  const page = Object.assign(new EventTarget(), { hidden: true });
  const cover = (hidden: boolean) => {
    page.hidden = hidden;
    page.dispatchEvent(new Event('visibilitychange'));
  };
  vi.stubGlobal('document', page);
  // Both last 20 000 ms, so the second replaces the first. The next two have the default duration:
  // they replace nothing and are gone after 3000 ms.
  for (const message of ['not stopped', 'not stopped']) addToast({ message, duration: 20_000 });
  for (const message of ['not stopped', 'saved']) addToast({ message });
  vi.advanceTimersByTime(120_000);
  expect(messages()).toEqual(['not stopped']);
  cover(false);
  vi.advanceTimersByTime(19_999);
  expect(messages()).toEqual(['not stopped']);
  vi.advanceTimersByTime(1);
  expect(messages()).toEqual([]);

  addToast({ message: 'old', duration: 20_000 });
  cover(true);
  // The phone was asleep: the page becomes visible again before any timer runs.
  vi.setSystemTime(Date.now() + 3_600_000);
  // One hour exceeds the 600 000 ms for unseen toasts, so it closes without another 20 seconds.
  cover(false);
  expect(messages()).toEqual([]);
  vi.unstubAllGlobals();
});

test('an open toast shows what its owner writes into it', () => {
  const toast = addToast({ message: '10 %' });
  toast.message = '20 %';
  expect(messages()).toEqual(['20 %']);
});
