/*
 * Checks how `isSeenToEnd` and `isSeenToPause` judge whether a machine has really obeyed. Each row
 * gives a report that comes by itself, an answer to the question, or both, and runs against both
 * functions with a fresh machine that is at work.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ReportedState } from '../../contract/machine-state';
import { isRefusal } from '../../core/errors/order-failures';
import { createFakeExt } from '../../core/fake-ext';
import { isSeenToEnd, isSeenToPause } from './seen-end';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type FakeExt = ReturnType<typeof createFakeExt>;
const tell = (currentStatus: ReportedState) => (ext: FakeExt) => ext.updateDeviceInfo({ currentStatus });

interface Behind {
  /** A report that comes a second after the answer. */
  news?(ext: FakeExt): void;
  /** What the machine answers when it is asked. */
  ask?(ext: FakeExt): unknown;
}
const never = () => new Promise(() => {});
const refuse = () => Promise.reject({ code: 503 });

// The last column is true when the machine has left its work, false when it goes on, and 'unknown'
// when nobody can tell.
test.each<[string, Behind, boolean | 'unknown']>([
  ['reports its end', { news: tell('IDLE'), ask: never }, true],
  ['has ended, and its report is lost', { ask: tell('IDLE') }, true],
  ['works on', { ask: tell('START_PROCESS') }, false],
  ['warms its laser up', { ask: tell('HEAT_STARTED') }, false],
  ['is back without reporting whether it works', { news: tell('DISCONNECT'), ask: () => {} }, false],
  ['falls silent', { ask: never }, 'unknown'],
  ['refuses the question', { ask: refuse }, 'unknown'],
  ['is lost', { news: (ext) => ext.onConnectStatusChange(false, false) }, 'unknown'],
])(
  'a machine that has answered a stop or a pause has obeyed only if it no longer works: it %s',
  async (_, { news, ask }, expected) => {
    // With false for `hasReported`, only what the machine tells after this call counts as a pause.
    const isSeenToHold = (ext: FakeExt, question: () => Promise<unknown>) =>
      isSeenToPause(ext, false, question);
    for (const isSeen of [isSeenToEnd, isSeenToHold]) {
      const ext = createFakeExt();
      ext.connected = true;
      ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
      // No row expects 'refused'. A failed question must not look as if the machine had refused to
      // stop, which is why it is wrapped in an `UnansweredError`.
      const outcome = isSeen(ext, async () => ask?.(ext)).catch((error) =>
        isRefusal(error) ? 'refused' : 'unknown',
      );
      await vi.advanceTimersByTimeAsync(1000);
      news?.(ext);
      // Together with the second before, this exceeds both limits, 2000 ms for a stop and 10,000
      // for a pause.
      await vi.advanceTimersByTimeAsync(12_000);
      expect(await outcome).toBe(expected);
    }
  },
);
