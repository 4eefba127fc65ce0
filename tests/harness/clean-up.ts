import { afterAll, onTestFinished } from 'vitest';

// A run that is ended from outside tells its workers only so, and their servers would keep them alive.
process.once('disconnect', () => process.exit());

/** Ends something with the test that made it, or with the test file when it was made outside of a test. */
export function cleanUp(end: () => Promise<void>): void {
  try {
    onTestFinished(end);
  } catch {
    afterAll(end);
  }
}
