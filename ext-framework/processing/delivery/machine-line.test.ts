/*
 * Checks when a job, a frame or a start may reach the machine, and what holds it back or refuses
 * it: a firmware update, a moving head, another phone's job or a stop that is not confirmed. The
 * tests open such an obstacle, place the order, remove the obstacle and compare the heard list,
 * where the order of entries matters as much as their presence. An order may be replaced,
 * cancelled or overtaken while it waits, so what held at its checks has to hold again when it is
 * sent.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MOVE } from '../../core/runs/machine-run';
import { createMachine, never, refusal, settled } from './fake-machine';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('nothing begins while firmware is written, and everything can be stopped', async () => {
  const { ext, delivery, heard, hear, order } = createMachine();
  ext.turns.begin('update');
  const refused = 'device firmware is upgrading';
  expect(await order().ended).toBe(refused);
  expect(await settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')))).toBe(refused);
  expect(await settled(delivery.start(hear('start')))).toBe(refused);
  expect(heard).toEqual([]);
  // A stop is exempt from the update's turn, as it must get through whatever else is going on.
  expect(await settled(delivery.cancel())).toBe('done');
  expect(heard).toEqual(['stop']);
});

test.each(['frame', 'job'])(
  'a %s is refused when another phone has begun a job since its checks',
  async (kind) => {
    const { ext, delivery, heard, hear, order, report } = createMachine();
    // The open move keeps the order waiting after its checks. The other phone's job is reported in
    // that gap, so it is noticed only if the state is looked at again once the move has ended.
    const move = ext.runs.begin(MOVE);
    const ordered =
      kind === 'job' ? order().ended : settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')));
    report('START_PROCESS', 'of another phone');
    await move.end();
    expect(await ordered).toMatch('another job');
    expect(heard).toEqual([]);
  },
);

test('no job begins while the head moves, nor after the move if the user has cancelled the job meanwhile', async () => {
  const { ext, delivery, heard, order, pass } = createMachine();
  for (const isCancelled of [false, true]) {
    const move = ext.runs.begin(MOVE);
    const job = order();
    await pass(1000);
    expect(heard).toEqual([]);
    if (isCancelled) {
      // The stop goes out while the head still moves. It can't wait for the head as the job does.
      await delivery.cancel();
      expect(await job.ended).toBe('the job was cancelled');
    }
    await move.end();
    await pass();
    // In the second round the job was withdrawn while it waited, so the end of the move must not
    // release it.
    expect(heard).toEqual([isCancelled ? 'stop' : 'T1']);
    job.answer();
    expect(await job.ended).toBe(isCancelled ? 'the job was cancelled' : 'done');
    heard.length = 0;
  }
});

test.each([
  ['a frame that is changed while it is sent is sent again', false],
  ['a job takes the place of both', true],
])('%s', async (_, isReplaced) => {
  const { ext, delivery, heard, hear, order, pass } = createMachine();
  // Both sends share this signal, which makes the second a change of the same frame and not a new
  // frame that replaces it.
  const signal = ext.orders.begin('frame');
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const sendFirst = hear('first', () => answered as never);
  const frames = [sendFirst, hear('changed')].map((send) => settled(delivery.orderFrame({ signal }, send)));
  await pass();
  expect(heard).toEqual(['first']);
  const job = isReplaced ? order() : undefined;
  answer();
  await pass();
  job?.answer();
  const end = isReplaced ? 'the frame was cancelled' : 'done';
  // Both callers get the same end: the one whose version was overtaken also hears done once the
  // changed frame is out.
  expect(await Promise.all(frames)).toEqual([end, end]);
  await job?.ended;
  expect([heard[0], heard.at(-1)]).toEqual(['first', isReplaced ? 'T1' : 'changed']);
  expect(heard.includes('stop')).toBe(isReplaced);
});

test('no update begins while a job waits for the head', async () => {
  const { ext, heard, order, pass } = createMachine();
  const move = ext.runs.begin(MOVE);
  const job = order();
  await pass();
  // The job has sent nothing yet but already counts. Even an update that is willing to wait is
  // refused at once, or it could begin between the move and the job.
  expect(() => ext.turns.begin('update', { waits: true })).toThrow(
    expect.objectContaining({ code: 'COMMON_BUSY' }),
  );
  await move.end();
  await pass();
  expect(heard).toEqual(['T1']);
  job.answer();
  expect(await job.ended).toBe('done');
});

test('a job that waits for the head also waits for the frame before it to be stopped', async () => {
  let stop = () => Promise.reject(new Error('timeout'));
  const { ext, delivery, heard, order, pass } = createMachine({ stop: () => stop() });
  const move = ext.runs.begin(MOVE);
  const job = order();
  await pass();
  // The failed stop leaves open whether the frame still runs. The waiting job therefore has to get
  // a stop confirmed itself, which is the one heard before T1.
  expect(await settled(delivery.stopFrame())).not.toBe('done');
  stop = async () => ({}) as never;
  heard.length = 0;
  await move.end();
  await pass();
  expect(heard).toEqual(['stop', 'T1']);
  job.answer();
  expect(await job.ended).toBe('done');
});

test('a job that the machine refuses fails with the machine’s reason, and no stop follows', async () => {
  const { heard, order, pass } = createMachine();
  const job = order();
  await pass();
  job.fail(refusal);
  expect(await job.ended).toBe('refused');
  // Longer than the 3 seconds after which machine-halts repeats a stop, so a late one would show
  // up as well.
  await pass(5000);
  expect(heard).toEqual(['T1']);
});

test('a newer job waits until the machine has stopped the one before it', async () => {
  const { heard, order, pass } = createMachine();
  const old = order('old');
  await pass();
  order('new');
  await pass();
  expect(heard).toEqual(['old', 'stop']);
  old.answer();
  await pass();
  // The first stop may have overtaken the old job, which had no answer yet. Once the answer is in,
  // a second one makes sure, and only then does the new job go out.
  expect(heard).toEqual(['old', 'stop', 'stop', 'new']);
});

test('no other job begins while a stop is not confirmed, and the user does not wait for that forever', async () => {
  const { delivery, heard, order, pass } = createMachine({ stop: never });
  void settled(delivery.cancel());
  const job = order();
  // Beyond the 15 seconds for which settleLastStop waits, so the order has failed instead of
  // hanging.
  await pass(20_000);
  expect(await job.ended).toBe('the machine has not confirmed the last stop');
  expect(heard).not.toContain('T1');
});

test('an order that was withdrawn during its checks ends neither the newer job nor the newer frame', () => {
  const { ext, delivery } = createMachine();
  const withdrawn = (['job', 'frame'] as const).map((kind) => ext.orders.begin(kind));
  ext.orders.withdraw('job', 'frame');
  const newer = [delivery.beginJob(), delivery.beginFrame()];
  // The withdrawn signal has to be rejected before anything is replaced, otherwise the late call
  // would cancel the newer order.
  expect(() => delivery.beginJob(withdrawn[0])).toThrow();
  expect(() => delivery.beginFrame(withdrawn[1])).toThrow();
  expect(newer.map(({ isCancelled }) => isCancelled)).toEqual([false, false]);
});

test('what a machine was at outlasts its lost link', () => {
  const { delivery, report } = createMachine();
  const isWorking = ['START_PROCESS', 'DISCONNECT', 'IDLE', 'DISCONNECT'].map((state) => {
    report(state, 'T1');
    return delivery.isJobWorking;
  });
  // A lost link keeps the last known answer: working stays true over the first DISCONNECT, and
  // only IDLE turns it to false, which the second one keeps.
  expect(isWorking).toEqual([true, true, false, false]);
});
