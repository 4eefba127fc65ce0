/*
 * Checks how a stop travels over the LAN and through the cloud, and how long the next job is held
 * back while a copy of that stop may still arrive. In these tests `stop` and `cloudStop` play the
 * machine's answers on the two roads, `pass` moves the fake clock, and `heard` keeps the requests
 * in the order in which they went out. The waits are measured against the limits in `roads.ts`:
 * 1000 ms of LAN silence, a look at the cloud each 200 ms, and 5000 ms for a copy.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep, withTimeout } from '@/common/timing';
import { createMachine, never, refusal, settled } from './fake-machine';
import { isSeenToEnd } from './seen-end';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a stop that was answered while the phone slept is not sent once more, maybe to the next job', async () => {
  // Gets its real value only when `stop` is called, so the first `pass` must send the stop before
  // `answer` is used.
  let answer = () => {};
  const stop = () => new Promise<void>((resolve) => (answer = resolve));
  const { delivery, heard, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  const cancelled = settled(delivery.cancel());
  await pass();
  sleepPhone(3600);
  await pass();
  answer();
  expect(await cancelled).toBe('done');
  await pass(5000);
  // A cloud stop in this list would mean that the time asleep had counted as silence of the LAN,
  // although the answer was already waiting.
  expect(heard).toEqual(['stop']);
});

test.each([
  ['silent LAN', never, async () => ({}), 'done'],
  ['silent LAN and cloud', never, never, undefined],
  ['LAN that refuses', () => Promise.reject(refusal), async () => ({}), 'refused'],
])(
  'a stop also goes through the cloud when the LAN is silent, but not when the machine refuses it: %s',
  async (_, stop, cloudStop, outcome) => {
    const { delivery, heard, pass } = createMachine({ stop, cloudStop });
    // Stays undefined while nothing has settled. Awaiting the cancel instead would hang the row in
    // which both roads are silent.
    let end: unknown;
    void settled(delivery.cancel()).then((how) => {
      end = how;
    });
    // Exactly the silence after which the cloud is asked, so a cloud that answers at once has
    // confirmed the stop by now.
    await pass(1000);
    expect(end).toBe(outcome);
    const stops = heard.filter((name) => name.endsWith('stop'));
    // A refusal counts as an answer of the machine, so `byEveryRoad` returns it without turning to
    // the cloud.
    expect(stops).toEqual(outcome === 'refused' ? ['stop'] : ['stop', 'cloud /new/stop']);
  },
);

test.each([
  ['takes the cloud as soon as that is there again', never, 2000, ['stop', 'cloud /new/stop']],
  ['waits for a slow LAN where there is no cloud', () => sleep(2200), 60_000, ['stop']],
])('after a sleep of the phone, a stop %s', async (_, stop, cloudIsBackAfter, expected) => {
  const { ext, delivery, heard, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  Object.assign(ext.connector!, { isCloudConnected: false });
  setTimeout(() => Object.assign(ext.connector!, { isCloudConnected: true }), cloudIsBackAfter);
  // 2300 ms is enough for both rows. The looks begin after 1000 ms and come each 200 ms, so a
  // cloud that is back at 2000 is seen by 2200 at the latest, and the slow LAN answers at 2200.
  const cancelled = withTimeout(delivery.cancel(), 2300);
  await pass(2300);
  await cancelled;
  expect(heard).toEqual(expected);
});

const told = (mode: string) => async () => ({ curMode: { mode } });
const refuse = async () => Promise.reject(refusal);

test.each([
  ['then tells that it rests', [told('P_IDLE')], 'done'],
  ['then tells that it works', [told('Work')], 'device not connected'],
  ['refuses it because it rests', [refuse, told('P_IDLE')], 'done'],
  ['is not reached', [never], 'device not connected'],
])(
  'a stop is sent to a machine that the cloud has lost track of: the machine %s',
  async (_, answers, outcome) => {
    // Hands out the answers in turn and then repeats the last one, because the machine may be
    // asked twice whether it rests.
    const cloudStop = () => (answers.length > 1 ? answers.shift()! : answers[0]!)();
    const { ext, delivery, heard, report, pass } = createMachine({
      cloudStop,
      isStopped: () => isSeenToEnd(ext),
    });
    report('START_PROCESS', 'T1');
    // No road counts as connected here. The stop still goes out because `isBrokerLost` opens the
    // cloud for stops, though only for 5000 ms.
    Object.assign(ext.connector!, { isLocalConnected: false, isCloudConnected: false, isBrokerLost: true });
    ext.connected = false;
    report('DISCONNECT', 'T1');
    const cancelled = settled(delivery.cancel());
    await pass(5000);
    expect(await cancelled).toBe(outcome);
    // Only the first entry is compared, as the questions that follow the stop go through the cloud
    // too.
    expect(heard[0]).toBe('cloud /new/stop');
    // The answer must not make the last known state look live, not even after another question.
    void delivery.hearState();
    await pass(5000);
    expect(ext.deviceInfo.currentStatus).toBe('DISCONNECT');
  },
);

test('a stop that was lost on the LAN does not end the next job when the cloud is there again', async () => {
  // Only the first stop gets no answer. Once the list is empty, later ones are confirmed at once.
  const answers = [never];
  const stop = () => (answers.shift() ?? (async () => ({})))();
  const { ext, delivery, heard, order, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  Object.assign(ext.connector!, { isCloudConnected: false });
  void settled(delivery.cancel());
  await pass(2000);
  expect(await settled(delivery.cancel())).toBe('done');
  order('T2');
  await pass(4000);
  // The first stop held T2 back until 5000 ms after it was sent; now it is 6000. With T2 on its
  // way the entry in `copies` is gone, so the waiting stop raises BUSY in `askCloud` when it finds
  // the cloud open.
  Object.assign(ext.connector!, { isCloudConnected: true });
  await pass(1000);
  expect(heard).toEqual(['stop', 'stop', 'T2']);
});

test('the next job waits for the copy of a stop that is still on its way through the cloud', async () => {
  const { delivery, heard, order, pass } = createMachine({
    stop: () => sleep(1500),
    cloudStop: () => sleep(3000),
  });
  const cancelled = settled(delivery.cancel());
  await pass(1500);
  expect(await cancelled).toBe('done');
  const job = order('T2');
  // The cloud was asked at 1000 ms and takes 3000, so its copy ends at 4000. This stops at 3900,
  // and the next 100 ms release T2.
  await pass(2400);
  expect(heard).toEqual(['stop', 'cloud /new/stop']);
  await pass(100);
  expect(heard.at(-1)).toBe('T2');
  job.answer();
  expect(await job.ended).toBe('done');
});

test('the next job waits for a stop that a slow LAN still carries, though the cloud has already brought it', async () => {
  const { delivery, heard, order, pass } = createMachine({
    stop: () => sleep(3000),
    cloudStop: async () => ({}),
  });
  const cancelled = settled(delivery.cancel());
  await pass(1000);
  expect(await cancelled).toBe('done');
  order('T2');
  // Now it is 2900 ms, just before the LAN answers at 3000. The cancel itself was done at 1000, by
  // the cloud.
  await pass(1900);
  expect(heard).toEqual(['stop', 'cloud /new/stop']);
  await pass(100);
  expect(heard.at(-1)).toBe('T2');
});

test('the next job waits for a stop that a lost connection may still bring', async () => {
  const { ext, heard, order, pass } = createMachine({ cloudStop: async () => ({}) });
  Object.assign(ext.connector!, { isStopDue: true });
  order('T2');
  // Far more than the 5000 ms after which an impatient caller of `settleCopies` gets BUSY. An
  // order goes on waiting.
  await pass(20_000);
  expect(heard).toEqual([]);
  Object.assign(ext.connector!, { isStopDue: false });
  await pass(200);
  expect(heard).toEqual(['T2']);
});

test('the next job also waits for the copy of a second stop, until the job is cancelled', async () => {
  // The first stop is answered at 700 ms, before the cloud is asked. The second leaves at 500, so
  // it asks the cloud at 1500, and that copy would arrive at 4500. T2, ordered at 700, is
  // therefore still waiting at 2700, when the third stop cancels it.
  const answers = [700, 1400, 0];
  const { delivery, heard, order, pass } = createMachine({
    stop: () => sleep(answers.shift()!),
    cloudStop: () => sleep(3000),
  });
  const cancelled = settled(delivery.cancel());
  await pass(500);
  void settled(delivery.cancel());
  await pass(200);
  expect(await cancelled).toBe('done');
  const job = order('T2');
  await pass(2000);
  expect(heard).toEqual(['stop', 'stop', 'cloud /new/stop']);
  void settled(delivery.cancel());
  await pass();
  expect(await job.ended).toBe('the job was cancelled');
});
