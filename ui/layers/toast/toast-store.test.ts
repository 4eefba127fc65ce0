import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addToast, allowMultipleToast, closeToast, openToasts } from './toast-store';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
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

  addToast({ uniqueId: 'link' });
  expect(messages()).toEqual(['old', 'kept']);
  addToast({ message: 'new' });
  expect(messages()).toEqual(['new']);
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('a toast closes by itself, except with a duration of 0, and only once', () => {
  const onClose = vi.fn();
  addToast({ message: 'short', duration: undefined, onClose });
  addToast({ message: 'stays', duration: 0 });
  vi.advanceTimersByTime(2999);
  expect(messages()).toEqual(['short', 'stays']);
  vi.advanceTimersByTime(60_000);
  expect(messages()).toEqual(['stays']);
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('an open toast shows what its owner writes into it', () => {
  const toast = addToast({ message: '10 %' });
  toast.message = '20 %';
  expect(messages()).toEqual(['20 %']);
});
