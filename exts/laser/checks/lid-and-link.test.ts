/*
 * Shows that opening the lid calls back once while its check is on, told as true or 1, without
 * waiting a tick.
 */
import { expect, test, vi } from 'vitest';
import { reactive } from 'vue';
import { whenOpenedOrLost } from './lid-and-link';

test.each([
  [true, 1],
  [1, 1],
  [false, 0],
])('an opened lid whose check is %o ends %i runs', (gapCheck, count) => {
  const deviceInfo = reactive({ gapCheck, gapClose: true });
  const end = vi.fn();
  whenOpenedOrLost({ deviceInfo } as never, end);
  deviceInfo.gapClose = false;
  expect(end).toHaveBeenCalledTimes(count);
});
