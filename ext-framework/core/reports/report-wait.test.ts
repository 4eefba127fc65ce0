/*
 * Checks which event ends a wait for a machine report, first for a single wait and then for
 * several waits kept by topic. The clock is faked, so limits and questions fall due when a test
 * advances the time. Reports are handed in through `take` or `serve`, and the promise of the wait
 * then shows what came first.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ReportWait } from './report-wait';
import { TopicWaits } from './topic-waits';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('ignores reports that do not fit, and ends once', async () => {
  const onOver = vi.fn();
  const wait = new ReportWait<number>({ limit: 1000, condition: (height) => height > 5 });
  wait.onOver(onOver);
  // 5 fails the condition, 6 ends the wait, and 7 fits but comes too late. `take` can be passed
  // without its object because it is an arrow function.
  expect([5, 6, 7].map(wait.take)).toEqual([false, true, false]);
  wait.fail(new Error('late'));
  expect(await wait.outcome).toBe(6);
  // No timer is left, as ending the wait also stops its limit.
  expect([onOver.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
});

it.each<[string, (string | undefined)[], string]>([
  ['a report that got lost', ['arrived'], 'arrived at 100'],
  ['a machine that is not there yet', [undefined, 'arrived'], 'arrived at 200'],
  ['a machine that never gets there', [undefined, undefined], 'given up at 500'],
])('the machine is asked meanwhile: %s', async (_, answers, expected) => {
  const start = Date.now();
  // An empty list gives undefined too, which lets the wait go on.
  const ask = async () => answers.shift();
  const wait = new ReportWait<string>({
    limit: 500,
    atLimit: async () => 'given up',
    question: { at: [100, 200], ask },
  });
  // Attached before the clock moves, so that it notes the time of the result and not the 1000 ms
  // reached afterwards.
  const outcome = wait.outcome.then((result) => `${result} at ${Date.now() - start}`);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await outcome).toBe(expected);
});

it('a machine that does not answer may still report, also while it is asked for the last time', async () => {
  const ask = () => Promise.reject(new Error('no answer'));
  const atLimit = () => new Promise<string>((resolve) => setTimeout(resolve, 100, 'asked'));
  const wait = new ReportWait<string>({ limit: 50, atLimit, question: { at: [10], ask } });
  // The question fails at 10 and the limit passes at 50. The last question would be answered at
  // 150, so the report at 60 wins.
  await vi.advanceTimersByTimeAsync(60);
  expect(wait.take('reported')).toBe(true);
  expect(await wait.outcome).toBe('reported');
});

it('an aborted wait fails at once and takes no report from the next one', async () => {
  const waits = new TopicWaits<'MOVED' | 'CLEANED', number>();
  const user = new AbortController();
  const left = waits.waitForSocketEvent('MOVED', 1000, user.signal);
  const moved = waits.waitForSocketEvent('MOVED', 1000);
  user.abort();
  const aborted = { message: 'waitForSocketEvent aborted: MOVED', isDeviceCancellation: true };
  await expect(left).rejects.toMatchObject(aborted);
  // The signal is already aborted here, so this wait is over before it is listed and can't take
  // the report meant for `moved`.
  await expect(waits.waitForSocketEvent('MOVED', 1000, user.signal)).rejects.toMatchObject(aborted);
  expect(waits.serve('MOVED', 1)).toBe(true);
  expect(await moved).toBe(1);
  expect(waits.serve('MOVED', 2)).toBe(false);
});

it('a lost link ends all waits except those for a report that comes another way', async () => {
  const waits = new TopicWaits<'MOVED' | 'CLEANED', number>();
  const [moved, cleaned] = (['MOVED', 'CLEANED'] as const).map((topic) =>
    waits.waitForSocketEvent(topic, 1000),
  );
  waits.failAll('the link is lost', ['CLEANED']);
  await expect(moved).rejects.toThrow('the link is lost');
  waits.serve('CLEANED', 3);
  expect(await cleaned).toBe(3);
});
