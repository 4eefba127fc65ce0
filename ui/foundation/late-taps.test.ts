import { expect, test, vi } from 'vitest';
import { watchLateTaps } from './late-taps';
import { holdTapClock } from './tap-clock-for-test';

test('what a button has come to say while the page was covered is unread when the user is back', async () => {
  const page = Object.assign(new EventTarget(), { hidden: true });
  vi.stubGlobal('document', page);
  const { read } = holdTapClock();
  const taps = watchLateTaps();
  taps.renew();
  await read();
  page.hidden = false;
  page.dispatchEvent(new Event('visibilitychange'));
  expect(taps.isLate()).toBe(true);
  await read();
  expect(taps.isLate()).toBe(false);
  vi.unstubAllGlobals();
});
