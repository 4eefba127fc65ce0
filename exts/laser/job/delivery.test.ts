/*
 * Checks in which order a machine hears of jobs and stops when deliveries are cancelled or
 * overtaken. A fake machine notes each command as it is sent, while the test decides when the
 * answer arrives. The clock is faked, so silence can be played through at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Attempts } from '@/ext-framework/processing/upload-attempt';
import { Delivery } from './delivery';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A machine that tells in which order it hears of things. */
function createMachine() {
  const heard: string[] = [];
  const order = (name: string) => {
    // Handed out so that a test can answer the order whenever it likes; until then the order stays
    // open.
    let arrive!: () => void;
    const arrival = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    return {
      arrive,
      send: () => {
        // Noted on sending, so an order without an answer is in the list, too.
        heard.push(name);
        return arrival;
      },
    };
  };
  return { heard, order, stop: async () => void heard.push('stop') };
}

test('a cancelled delivery gives no order', async () => {
  const { heard, order, stop } = createMachine();
  const delivery = new Delivery();
  // Cancelled before anything was sent, so not even a stop is due.
  delivery.cancel();
  await expect(delivery.order(order('job').send, stop)).rejects.toThrow('canceled');
  expect(heard).toEqual([]);
});

// Either the answer comes after the cancel, or 3000 ms pass without one. Both must end in a stop.
test.each([
  ['that arrives later', (arrive: () => void) => arrive()],
  ['of which nothing is heard', () => vi.advanceTimersByTimeAsync(3000)],
])('an order %s than the cancel is followed by a stop', async (_, goOn) => {
  const { heard, order, stop } = createMachine();
  const delivery = new Delivery();
  const job = order('job');
  const sent = expect(delivery.order(job.send, stop)).rejects.toThrow('canceled');
  // Lets the waiting promises run, so that the order is out before the cancel. Otherwise this
  // would repeat the case of a delivery cancelled beforehand.
  await vi.advanceTimersByTimeAsync(0);
  delivery.cancel();
  await goOn(job.arrive);
  await sent;
  expect(heard).toEqual(['job', 'stop']);
});

test('a newer delivery waits until the machine has been stopped', async () => {
  const { heard, order, stop } = createMachine();
  const old = new Delivery();
  const job = order('old');
  const sent = expect(old.order(job.send, stop)).rejects.toThrow('canceled');
  await vi.advanceTimersByTimeAsync(0);
  const newer = order('new');
  // Answered in advance, so only the old delivery can hold the new one back.
  newer.arrive();
  const next = new Delivery(old).order(newer.send, stop);
  await vi.advanceTimersByTimeAsync(0);
  expect(heard).toEqual(['old']);
  job.arrive();
  await Promise.all([sent, next]);
  expect(heard).toEqual(['old', 'stop', 'new']);
});

test('a cancel also waits for the order of the delivery before', async () => {
  const { heard, order, stop } = createMachine();
  // Each new delivery is handed the one before it, and so can wait for its order.
  const jobs = new Attempts((previous?: Delivery) => new Delivery(previous));
  const old = order('old');
  const sent = expect(jobs.announce()().order(old.send, stop)).rejects.toThrow('canceled');
  await vi.advanceTimersByTimeAsync(0);
  // This second delivery sends nothing itself. It still counts as ordered below, because the old
  // order is unanswered.
  jobs.announce()();
  const cancelled = jobs.cancel()!;
  expect(cancelled.isOrdered).toBe(true);
  old.arrive();
  await cancelled.openOutcome;
  expect(heard).toEqual(['old', 'stop']);
  // Once the stop is through, nothing is left to wait for.
  expect(cancelled.openOutcome).toBeUndefined();
  await sent;
});

test('a machine that can not be stopped fails whoever waits for it', async () => {
  const { order } = createMachine();
  const delivery = new Delivery();
  const job = order('job');
  // The error of the stop takes the place of `canceled`, and reaches both the sender and those who
  // wait for the outcome.
  const sent = expect(
    delivery.order(job.send, async () => {
      throw new Error('refused');
    }),
  ).rejects.toThrow('refused');
  await vi.advanceTimersByTimeAsync(0);
  delivery.cancel();
  job.arrive();
  await sent;
  await expect(delivery.outcome).rejects.toThrow('refused');
});
