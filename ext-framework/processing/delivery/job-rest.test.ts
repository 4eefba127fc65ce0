import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { createMachine, refusal, settled } from './fake-machine';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Cancels a job while the machine rests between two steps. The machine only tells its state when it is asked. It has nothing
 * to stop then, and mostly names no task.
 */
async function cancelAtRest({ isFound = false, isNamed = false, framesAsJob = false } = {}) {
  const machine = createMachine({
    framesAsJob,
    stop: async () => {
      if (state !== 'START_PROCESS') throw refusal;
      state = 'CANCEL_PROCESS';
    },
    askState: async () => (isSilent ? Promise.reject(new Error('timeout')) : tell()),
  });
  const { ext, delivery, report, pass } = machine;
  let isSilent = false;
  let state = 'START_PROCESS';
  let taskId = 'T1';
  const tell = () => report(state, state === 'IDLE' && !isNamed ? '' : taskId);
  ext.deviceInfo = { connected: true };
  tell();
  if (isFound) report('DISCONNECT', 'T1');
  state = 'IDLE';
  tell();
  const cancelled = settled(delivery.cancel());
  await pass(2000);
  expect(await cancelled).toBe('done');
  const goOn = (name = taskId) => {
    state = 'START_PROCESS';
    taskId = name;
  };
  const setSilent = (isSo: boolean) => {
    isSilent = isSo;
  };
  return { ...machine, goOn, setSilent, getState: () => state };
}

test('a cancelled job is stopped at its next step, though a screen has ended its frame since', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest();
  void settled(delivery.stopFrame());
  await pass(2000);
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test.each([
  ['T1', 'T2'],
  ['T2', 'T2'],
  ['T1', 'T1'],
])(
  'a cancelled job is stopped at its next step, told as "%s", though the machine has refused %s since',
  async (name, next) => {
    const { delivery, pass, goOn, getState } = await cancelAtRest();
    const refused = delivery.orderJob(delivery.beginJob(), next, () => Promise.reject(refusal));
    await expect(refused).rejects.toBe(refusal);
    goOn(name);
    await pass(20_000);
    expect(getState()).toBe('CANCEL_PROCESS');
  },
);

test('a cancelled job is stopped at its next step, told without a name, though the machine has refused a frame since', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest({ framesAsJob: true });
  const refused = delivery.orderFrame(delivery.beginFrame(), () => Promise.reject(refusal));
  await expect(refused).rejects.toBe(refusal);
  goOn('');
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('nor does it go on because the machine has refused that to the user', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest({ isNamed: true });
  expect(await settled(delivery.start(() => Promise.reject(refusal)))).toBe('refused');
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('but it does when the user wants that and the machine has only been quicker', async () => {
  const { delivery, pass, goOn, getState, report } = await cancelAtRest({ isNamed: true });
  const start = async () => {
    goOn();
    report('START_PROCESS', 'T1');
    throw refusal;
  };
  expect(await settled(delivery.start(start))).toBe('done');
  await pass(20_000);
  expect(getState()).toBe('START_PROCESS');
});

test.each([
  ['ahead of', true],
  ['behind', false],
])(
  'a cancelled frame is stopped whose machine goes on %s its refusal of the next one',
  async (_, isEarly) => {
    const { delivery, ext, heard, pass, report } = createMachine({ stop: () => Promise.reject(refusal) });
    ext.deviceInfo = { connected: true };
    report('FRAME_WORKING');
    report('IDLE');
    const cancelled = settled(delivery.stopFrame());
    await pass(2000);
    expect(await cancelled).toBe('done');
    heard.length = 0;
    const refused = delivery.orderFrame(delivery.beginFrame(), async () => {
      if (isEarly) report('FRAME_WORKING');
      throw refusal;
    });
    await expect(refused).rejects.toBe(refusal);
    if (!isEarly) report('FRAME_WORKING');
    await pass();
    expect(heard).toEqual(['stop']);
  },
);

test.each([
  ['job', 'T2'],
  ['frame', ''],
])(
  'a %s that is on its way stands, though the cancelled job before it is only now ended',
  async (kind, taskId) => {
    const { delivery, heard, pass, report } = createMachine({
      stop: () => sleep(50).then(() => Promise.reject(refusal)),
      isStopped: async () => true,
      tellsState: true,
      framesAsJob: true,
    });
    report('START_PROCESS', 'T1');
    report('IDLE');
    void delivery.cancel();
    await pass(3000);
    const send = () => sleep(400);
    if (kind === 'job') void delivery.orderJob(delivery.beginJob(), taskId, send);
    else void delivery.orderFrame(delivery.beginFrame(), send);
    await pass(100);
    heard.length = 0;
    for (const state of ['START_PROCESS', 'CANCEL_PROCESS', 'IDLE']) report(state, 'T1');
    await pass(500);
    for (const state of ['BEFORE_START', 'START_PROCESS']) report(state, taskId);
    await pass(5000);
    expect(heard).toEqual(['stop']);
  },
);

test('who leaves a machine that rests behind a cancel is told when it can’t go on any more', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest();
  const left = delivery.whenRestOver()!.then(getState);
  await pass(2000);
  goOn();
  await pass(20_000);
  expect([await left, delivery.whenRestOver()]).toEqual(['CANCEL_PROCESS', undefined]);
});

test('a cancel that has met a rest too short to be heard of is sent again', async () => {
  const answers = [() => Promise.reject(refusal)];
  const { delivery, heard, report } = createMachine({
    stop: async () => answers.shift()?.(),
    tellsState: true,
  });
  report('START_PROCESS', 'T1');
  expect([await settled(delivery.cancel()), heard]).toEqual(['done', ['stop', 'stop']]);
});

test('a cancelled job that goes on while its machine is lost is stopped as soon as that is found', async () => {
  const { ext, pass, report, goOn, getState } = await cancelAtRest();
  report('DISCONNECT', 'T1');
  ext.connected = false;
  goOn();
  await pass(30_000);
  ext.connected = true;
  report(getState(), 'T1');
  await pass(1000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('a cancelled job is stopped whose next step began as the link was lost', async () => {
  let state = 'START_PROCESS';
  const { ext, delivery, pass, report } = createMachine({
    async stop() {
      if (state === 'IDLE') throw refusal;
      if (!ext.connected) throw new Error('timeout');
      state = 'CANCEL_PROCESS';
    },
    tellsState: true,
  });
  report(state, 'T1');
  state = 'IDLE';
  report(state);
  const cancelled = settled(delivery.cancel());
  await pass(500);
  ext.connected = false;
  state = 'START_PROCESS';
  report(state, 'T1');
  report('DISCONNECT', 'T1');
  await pass(4000);
  expect(await cancelled).not.toBe('done');
  ext.connected = true;
  report(state, 'T1');
  await pass(1000);
  expect(state).toBe('CANCEL_PROCESS');
});

test.each([
  ['T1', false, 'CANCEL_PROCESS'],
  ['T1', true, 'CANCEL_PROCESS'],
  ['', true, 'START_PROCESS'],
])(
  'behind a sleep of the phone a machine that rested at the cancel is at task "%s", its link lost: %s',
  async (taskId, isLost, expected) => {
    const { ext, pass, report, goOn, getState, setSilent } = await cancelAtRest();
    goOn(taskId);
    setSilent(isLost);
    sleepPhone(600);
    await pass(5000);
    if (isLost) {
      // The page notices the lost connection only now.
      ext.connected = false;
      report('DISCONNECT', taskId);
      await pass(3000);
      setSilent(false);
      ext.connected = true;
      report(getState(), taskId);
    }
    await pass(2000);
    expect(getState()).toBe(expected);
  },
);

test('a cancelled job is stopped at its next step, though its machine was lost until it rested', async () => {
  const { pass, goOn, getState } = await cancelAtRest({ isFound: true });
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('who leaves a machine right behind his cancel is told when that has got through', async () => {
  const { delivery, pass } = createMachine({ stop: () => sleep(3000) });
  void settled(delivery.cancel());
  let isOver = false;
  void delivery.whenRestOver()?.then(() => {
    isOver = true;
  });
  await pass(2500);
  const wasOver = isOver;
  await pass(1500);
  expect([wasOver, isOver]).toEqual([false, true]);
});

test.each([
  ['rests between two steps', ['START_PROCESS', 'IDLE'], 0, true],
  ['rests as it is found behind a gap', ['START_PROCESS', 'DISCONNECT', 'IDLE'], 5000, true],
  ['was lost for long', ['START_PROCESS', 'DISCONNECT', 'IDLE'], 30_000, false],
  ['went on as the phone fell asleep', ['START_PROCESS', 'asleep', 'DISCONNECT', 'IDLE'], 0, false],
  ['has finished', ['START_PROCESS', 'FINISH_PROCESS', 'IDLE'], 0, false],
  ['has not begun', ['BEFORE_START', 'IDLE'], 0, false],
])('whether nothing else may begin on a machine whose job %s', async (_, states, gapMs, isKept) => {
  const { ext, delivery, report, pass } = createMachine();
  for (const state of states) {
    if (state === 'asleep') {
      sleepPhone(600);
      continue;
    }
    report(state, state === 'IDLE' ? '' : 'T1');
    if (state === 'DISCONNECT') await pass(gapMs);
  }
  const frame = () => settled(delivery.orderFrame(delivery.beginFrame(), async () => undefined));
  expect([ext.isHeadAtJob, await frame()]).toEqual([isKept, isKept ? 'device is busy / working' : 'done']);
  // The gap counts as a part of the rest.
  await pass(Math.max(20_000 - gapMs, 0));
  expect([ext.isHeadAtJob, await frame()]).toEqual([false, 'done']);
});

test('who has cancelled a job that rests may have the machine do something else, until his next job rests', async () => {
  const { ext, order, report, pass } = await cancelAtRest();
  expect(ext.isHeadAtJob).toBe(false);
  const next = order('T2');
  await pass(100);
  next.answer();
  report('START_PROCESS', 'T2');
  await next.ended;
  report('IDLE');
  expect(ext.isHeadAtJob).toBe(true);
});

test('a job that is paused as it rests gives way to nothing else, until it is cancelled', async () => {
  const { ext, delivery, report, pass } = createMachine({ tellsState: true });
  report('START_PROCESS', 'T1');
  report('IDLE');
  void delivery.pause();
  await pass(2000);
  const wasKept = ext.isHeadAtJob;
  void delivery.cancel();
  await pass(2000);
  expect([wasKept, ext.isHeadAtJob]).toEqual([true, false]);
});

test.each([
  ['goes on with a job', ['START_PROCESS'], 'stop'],
  ['warms up for the next step', ['HEAT_STARTED', 'HEAT_STOPED', 'START_PROCESS'], 'stop'],
  ['ends its measurement, and goes on with a job', ['IDLE', 'START_PROCESS'], 'stop', 'AUTOFOCUS'],
  ['refuses the next job, and goes on with one', ['refusal', 'START_PROCESS'], 'stop'],
  ['is given one by another phone', ['BEFORE_START', 'START_PROCESS'], undefined],
  ['warms up for another phone’s', ['BEFORE_START', 'HEAT_STARTED', 'START_PROCESS'], undefined],
])('a cancel behind the connection to a machine, which then %s', async (_, states, halt, at = 'IDLE') => {
  const { ext, delivery, heard, report, pass } = createMachine({ tellsState: true });
  ext.emit('connected');
  report(at);
  await delivery.cancel();
  await pass(10_000);
  heard.length = 0;
  for (const state of states) {
    if (state === 'refusal')
      await settled(delivery.orderJob(delivery.beginJob(), 'T2', () => Promise.reject(refusal)));
    else report(state, 'T1');
    if (state === 'HEAT_STARTED') await pass(15_000);
  }
  await pass(5000);
  expect(heard[0]).toBe(halt);
});

test.each([
  ['is stopped', 0, ['BEFORE_START', 'PAUSE_PROCESS'], ['stop']],
  ['is not told from somebody else’s behind a sleep of the phone', 600, ['START_PROCESS'], []],
])(
  'a job that goes on behind a loss of power, and was cancelled before the machine took it up, %s',
  async (_, asleep, states, expected) => {
    const { delivery, heard, report, pass } = createMachine({ tellsState: true });
    report('IDLE');
    await delivery.start(async () => undefined, '');
    await delivery.cancel();
    await pass(4000);
    heard.length = 0;
    if (asleep) sleepPhone(asleep);
    for (const state of states) report(state, 'T1');
    expect(heard).toEqual(expected);
  },
);
