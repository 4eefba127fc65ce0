import { afterAll, onTestFinished } from 'vitest';

/** Ends something with the test that made it, or with the test file when it was made outside of a test. */
export function cleanUp(end: () => Promise<void>): void {
  try {
    onTestFinished(end);
  } catch {
    afterAll(end);
  }
}
