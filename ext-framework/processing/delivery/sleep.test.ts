/*
 * Checks what becomes of stops, starts and orders when the phone sleeps in the middle of them. A
 * sleep moves the clock on while no timer runs, so the code can notice it only by comparing times.
 * What the user wanted before the sleep is kept where it ends a job, and dropped where it would
 * begin something that has not yet reached the machine.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { withTimeout } from '@/common/timing';
import { announceOrder, type OrderedRequest } from './announce-order';
import { createMachine, refusal, settled } from './fake-machine';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('after a sleep the phone does not stop another phone’s job in place of the cancelled one', async () => {
  // The refusal leaves the stop undone, so the wish to stop T1 could still be open when the phone
  // wakes up.
  const { delivery, heard, pass, report } = createMachine({ stop: () => Promise.reject(refusal) });
  report('START_PROCESS', 'T1');
  delivery.stopWhenSeen('T1');
  await pass();
  sleepPhone(3600);
  await pass();
  report('START_PROCESS', 'of another phone');
  await pass(5000);
  expect(heard).toEqual(['stop']);
});

describe('a phone that sleeps', () => {
  /** The phone sleeps: no timers run, but the time goes on. */
  const fallAsleep = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

  it.each([
    [70, 'T1'],
    [700, 'T1'],
    [70, ''],
    [700, ''],
  ])('for %i s still stops a job whose cancel got no answer, as task "%s"', async (seconds, taskId) => {
    // Kept in a variable that the machine reads at each call, so that the stops after the sleep
    // can succeed.
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    report('START_PROCESS', taskId);
    // Without an answer nobody knows whether the job has stopped, and the user is told so.
    expect(await settled(delivery.cancel())).toMatch('may still');
    heard.length = 0;
    stop = async () => ({});
    fallAsleep(seconds);
    report('START_PROCESS', taskId);
    await pass(4000);
    expect(heard).toEqual(['stop']);
  });

  it('still stops the late start of an order that was cancelled before', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(3000);
    fallAsleep(70);
    // A timeout leaves open whether the order has arrived, so the machine may begin T1 long after
    // the cancel.
    job.fail(new Error('timeout'));
    expect(await cancelled).toMatch('may still start');
    heard.length = 0;
    fallAsleep(700);
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['stop']);
  });

  it.each([
    ['goes on', false, ['start'], 'done'],
    ['is stopped when the user cancels it first', true, ['start', 'stop', 'stop'], 'the job was cancelled'],
  ])('hears the answer late, and the job %s', async (_, isCancelled, expected, outcome) => {
    const { delivery, heard, hear, pass } = createMachine();
    let answer!: () => void;
    const answered = new Promise<void>((resolve) => {
      answer = resolve;
    });
    const started = settled(delivery.start(hear('start', () => withTimeout(answered, 10_000))));
    await pass(1000);
    fallAsleep(70);
    // When the phone wakes up, all timers run first, before answers that have waited.
    await pass(9000);
    const cancelled = isCancelled && settled(delivery.cancel());
    // The timers have now run 1000 + 9000 ms, the whole limit of 10,000, before this answer is
    // read. It must count all the same, because the phone slept during the wait.
    answer();
    expect(await started).toBe(outcome);
    if (cancelled) expect(await cancelled).toBe('done');
    await pass(5000);
    expect(heard).toEqual(expected);
  });

  it('drops an order that has not reached the machine, and leaves the running job alone', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    order().answer();
    await pass();
    report('START_PROCESS', 'T1');
    // Begun before the sleep but ordered after it. The frame that is begun after waking up is
    // accepted below.
    const frame = delivery.beginFrame();
    fallAsleep(20);
    expect(await settled(delivery.orderFrame(frame, hear('frame')))).toMatch('asleep');
    await pass(5000);
    expect(heard).toEqual(['T1']);
    // Orders after the sleep are wanted.
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')))).toBe('done');
  });

  it('does not begin a job whose program it was still sending when it fell asleep', async () => {
    const { delivery, heard, pass } = createMachine();
    const upload = delivery.beginJob();
    const sent = delivery.transferJob(upload, 'T1', async (onOrder) => {
      fallAsleep(20);
      // Has to throw here, before the order goes out. The signal and `onOrder` tie the request to
      // the upload that began before the sleep.
      announceOrder({ signal: upload.signal, onOrder } as OrderedRequest);
      heard.push('order');
    });
    expect(await settled(sent)).toMatch('asleep');
    await pass(5000);
    expect(heard).toEqual([]);
  });

  it('does not break off a job that the machine is just being sent', async () => {
    const { heard, order, pass } = createMachine();
    const job = order();
    await pass();
    // Unlike in the test before, the order has already left. Breaking it off would leave open
    // whether the machine has the job.
    fallAsleep(20);
    await pass(5000);
    job.answer();
    expect(await job.ended).toBe('done');
    expect(heard).toEqual(['T1']);
  });
});
