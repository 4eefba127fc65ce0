/*
 * Checks through a fake extension how requests and runs share one machine. `connect` declares what
 * each request does, and the calls then go through the wrapped `ext.apis`, which take a turn, join
 * that of a run or are refused. The tests hold a turn open with an unanswered request or a waiting
 * run, then change the link, the reported state or the clock, and count what still reaches `goTo`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { ApiEntry } from '../../contract/device-api';
import type { ReportedState } from '../../contract/machine-state';
import { createFakeExt, fakeLink } from '../fake-ext';
import { MOVE } from './machine-run';

const busy = { code: 'COMMON_BUSY' };

async function connect(answer: () => Promise<unknown>) {
  const network = (): ApiEntry[] => [
    { name: 'goTo', does: 'move' },
    { name: 'reset', does: 'reset' },
    { name: 'stop' },
  ];
  const ext = createFakeExt({ definition: { protocols: { network } } });
  const done = async () => 'done';
  await ext.init(fakeLink({ goTo: answer, reset: done, stop: done }), 'WIFI');
  return { ext, apis: ext.apis as unknown as Record<'goTo' | 'reset' | 'stop', () => Promise<unknown>> };
}

test('a request keeps the machine busy until it is answered or its link is lost', async () => {
  const { ext, apis } = await connect(() => new Promise(() => undefined));
  void apis.goTo();
  await expect(apis.reset()).rejects.toMatchObject(busy);
  expect(await apis.stop()).toBe('done');
  // The unanswered `goTo` never gets to its `finally`, so only the listener for this event can end
  // its turn.
  ext.emit('disconnect');
  expect(await apis.reset()).toBe('done');
});

test('a run makes no more moves once another phone has begun a job between two of them', async () => {
  const goTo = vi.fn(async () => 'done');
  const { ext, apis } = await connect(goTo);
  ext.connected = true;
  const report = (currentStatus: ReportedState) => ext.updateDeviceInfo({ currentStatus });
  const moves = ext.runs.move(async () => {
    await apis.goTo();
    // The run still holds its turn, so the second `goTo` would join it. It is refused because the
    // state of the head is checked before each move, not just at the start of the run.
    report('START_PROCESS');
    await apis.goTo();
  });
  await expect(moves).rejects.toMatchObject(busy);
  expect(await apis.stop()).toBe('done');
  expect(goTo).toHaveBeenCalledTimes(1);
  report('IDLE');
  expect(await apis.goTo()).toBe('done');
});

test('a waiting move does not begin when the LAN was lost for a moment, though the cloud was not', async () => {
  let arrive!: (answer: string) => void;
  const arrival = new Promise<string>((resolve) => {
    arrive = resolve;
  });
  const goTo = vi.fn(() => arrival);
  const { ext, apis } = await connect(goTo);
  const [first, next] = [1, 2].map(() => ext.runs.move(() => apis.goTo()));
  // The first move must have been sent before the link changes. The second run is then still
  // waiting for its turn, and has called nothing.
  await vi.waitFor(() => expect(goTo).toHaveBeenCalled());
  // The LAN is back at the end, so the second run fails because of the loss in between and not for
  // want of a link.
  for (const isLocal of [true, false, true]) ext.onConnectStatusChange(isLocal, true);
  arrive('done');
  expect(await first).toBe('done');
  await expect(next).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  expect(goTo).toHaveBeenCalledTimes(1);
});

// `movesBefore` is the number of moves made before the sleep, and `expected` the number that reach
// the machine in all. In the first row move 0 is sent and move 1 is refused, which gives 1.
test.each([
  ['a set of moves ends', MOVE, 1, 1],
  ['a calibration goes on', ['make', MOVE], 1, 2],
  ['a calibration that has ordered nothing yet ends', ['make', MOVE], 0, 0],
] as const)('after a sleep of the phone %s', async (_, does, movesBefore, expected) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const goTo = vi.fn(async () => 'done');
  const { ext, apis } = await connect(goTo);
  ext.orders.letLapse(() => 'asleep');
  const moves = ext.runs.during(
    'moves',
    async () => {
      for (const move of [0, 1]) {
        if (move === movesBefore) sleepPhone(20);
        await apis.goTo();
      }
    },
    { does },
  );
  await moves.catch(({ message }) => expect(message).toBe('asleep'));
  expect(goTo).toHaveBeenCalledTimes(expected);
  // A run begun after the sleep is a fresh wish, so it must succeed in all three cases.
  await ext.runs.move(() => apis.goTo());
});

test('moves from before a sleep of the phone do not go on when the user has ordered others since', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ext, apis } = await connect(async () => 'done');
  ext.orders.letLapse(() => 'asleep');
  let next: Promise<unknown> | undefined;
  const moves = ext.runs.move(async () => {
    sleepPhone(20);
    // Not awaited here: this run waits until the outer one has ended, so the two would block each
    // other. It begins before the old run's `goTo`, to show that a newer order doesn't revive the
    // older moves.
    next = ext.runs.move(() => apis.goTo());
    await apis.goTo();
  });
  await expect(moves).rejects.toThrow('asleep');
  expect(await next).toBe('done');
});

test('a job from before a sleep makes no move, also when an answer wakes the phone before its timers', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const goTo = vi.fn(async () => 'done');
  const { ext, apis } = await connect(goTo);
  ext.orders.letLapse(() => 'asleep');
  const ordered = ext.orders.begin('job');
  // Only the clock jumps, and no timer fires. So the sleep has to be noticed by `goTo` itself,
  // which compares `orders.isOpen` before and after looking for one.
  vi.setSystemTime(Date.now() + 20_000);
  await expect(apis.goTo()).rejects.toThrow('asleep');
  expect(ordered.aborted).toBe(true);
  expect(await apis.goTo()).toBe('done');
});

test('the machine stays busy as long as what a run has begun goes on', async () => {
  const { ext, apis } = await connect(async () => 'done');
  // The inner run outlives the outer one and keeps the machine busy until its own `end`. It needs
  // `beside`, as the outer run is of the same kind and the default would refuse it.
  const homing = await ext.runs.move(async (within) => ext.runs.begin(MOVE, { second: 'beside', within }));
  const steps: string[] = [];
  const next = ext.runs.move(async () => steps.push('next'));
  await expect(apis.reset()).rejects.toMatchObject(busy);
  steps.push('home');
  await homing.end();
  await next;
  expect(steps).toEqual(['home', 'next']);
});
