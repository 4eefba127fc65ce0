/*
 * Drives `askForMachine` with fake timers and a reactive `isBusy`, and reads from the signal
 * handed to the dialog whether the question was closed.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { shallowRef } from 'vue';
import type { DeviceExtBase } from '../base/device-ext-base';
import { askForMachine } from './machine-question';

test('a question stays open between two steps of the work, closes after the last one, and can be asked again', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const isBusy = shallowRef(true);
  const warning = vi.fn();
  const ext = { appContext: { dialog: { warning } }, on() {}, off() {} } as unknown as DeviceExtBase;
  const ask = () => askForMachine(ext, { act: async () => {}, failure: '', isDue: () => isBusy.value });
  const isGone = () => warning.mock.lastCall![0].signal.aborted;
  ask();
  isBusy.value = false;
  vi.advanceTimersByTime(10_000);
  // Being due again ends the countdown begun 10 seconds earlier, so the next 60 seconds must not
  // close the question.
  isBusy.value = true;
  vi.advanceTimersByTime(60_000);
  expect(isGone()).toBe(false);
  isBusy.value = false;
  vi.advanceTimersByTime(60_000);
  expect(isGone()).toBe(true);
  // Closing has freed the `failure` key. Otherwise this call would return early and `lastCall`
  // would still hold the aborted signal.
  ask();
  expect(isGone()).toBe(false);
});
