import { expect, test, vi } from 'vitest';
import { watchLateTaps } from './late-taps';
import { holdTapClock } from './tap-clock-for-test';

test('a new text on a button counts as unread when it has changed while the page was covered', async () => {
  const page = Object.assign(new EventTarget(), { hidden: true });
  vi.stubGlobal('document', page);
  const { read } = holdTapClock();
  const taps = watchLateTaps();
  taps.renew();
  await read();
  page.hidden = false;
  page.dispatchEvent(new Event('visibilitychange'));
  // The time that passed under cover doesn't count. This late tap also restarts the wait.
  expect(taps.isLate()).toBe(true);
  await read();
  expect(taps.isLate()).toBe(false);
  vi.unstubAllGlobals();
});
