/*
 * Makes the page's own timers five seconds late and checks that waits still end on time while it
 * counts as hidden.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep, startLimit } from './timing';

test('in a hidden page, whose own timers are late, pauses and limits end on time', async () => {
  const wait = globalThis.setTimeout;
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms: number) =>
    wait(run, ms + 5000)) as typeof setTimeout);
  onTestFinished(() => void vi.restoreAllMocks());
  const onStopped = vi.fn();
  const start = performance.now();
  const begunBefore = sleep(50);
  isHidden.mockReturnValue(true);
  // Has to bubble, as the timers listen on the global object.
  document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  await begunBefore;
  // Stopped at once; the next pause outlasts its 20 ms.
  startLimit(20, onStopped)();
  await sleep(50);
  await new Promise<void>((resolve) => startLimit(50, resolve));
  // One wait on the page's own timer would already take over 5000 ms.
  expect(performance.now() - start).toBeLessThan(4000);
  expect(onStopped).not.toHaveBeenCalled();
});
