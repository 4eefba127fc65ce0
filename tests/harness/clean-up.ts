import { afterAll, onTestFinished } from 'vitest';

// When a run is ended from outside, its workers only notice this event. Their servers would keep them alive.
process.once('disconnect', () => process.exit());

/** Ends something with the test that made it, or with the test file when it was made outside of a test. */
export function cleanUp(end: () => Promise<void>): void {
  try {
    onTestFinished(end);
  } catch {
    afterAll(end);
  }
}
