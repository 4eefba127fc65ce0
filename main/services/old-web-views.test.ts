/*
 * Takes AbortSignal.timeout away, loads the replacement and checks that its signal ends with a
 * TimeoutError.
 */
import { expect, onTestFinished, test } from 'vitest';

test('a web view that can not limit a request by itself learns it', async () => {
  const { timeout } = AbortSignal;
  onTestFinished(() => void Object.assign(AbortSignal, { timeout }));
  Object.assign(AbortSignal, { timeout: undefined });
  // Imported only now, as the module checks for the method once, while it loads.
  await import('./old-web-views');
  const signal = AbortSignal.timeout(1);
  expect(signal.aborted).toBe(false);
  await expect.poll(() => signal.reason).toMatchObject({ name: 'TimeoutError' });
});
