/*
 * Checks what becomes of a cancelled or paused job or frame when the machine is idle between two
 * steps and then goes on. Reports are fed in by hand and the clock is faked, so nothing moves
 * until a test calls `report` or `pass`. `cancelAtRest` brings a machine to the point where a
 * cancel has been settled during a rest; a test then lets the job go on and looks at the state the
 * machine ends in. Other tests script the answers to a stop themselves and read the requests that
 * reached the machine from `heard`. That list is emptied in place before the decisive step, so
 * that only later requests count.
 */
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
      // At rest a stop is refused, so the cancel can only take effect once the state is
      // START_PROCESS again. The stop changes the state without reporting it; tests read it
      // through `getState`.
      if (state !== 'START_PROCESS') throw refusal;
      state = 'CANCEL_PROCESS';
    },
    askState: async () => (isSilent ? Promise.reject(new Error('timeout')) : tell()),
  });
  const { ext, delivery, report, pass } = machine;
  // The two handlers above read these variables, so neither may run before `createMachine` has
  // returned: a `let` can't be read before its declaration.
  let isSilent = false;
  let state = 'START_PROCESS';
  let taskId = 'T1';
  // An idle machine names no task unless `isNamed` is set, while in other states it reports the
  // present `taskId`.
  const tell = () => report(state, state === 'IDLE' && !isNamed ? '' : taskId);
  ext.deviceInfo = { connected: true };
  tell();
  // The lost link comes between work and rest. In `JobRest` a job at work stays `atWork` on
  // DISCONNECT, and the IDLE that follows turns it into `resting`.
  if (isFound) report('DISCONNECT', 'T1');
  state = 'IDLE';
  tell();
  // Not awaited here, as the cancel may need time that only `pass` lets go by.
  const cancelled = settled(delivery.cancel());
  await pass(2000);
  // The cancel counts as done although the machine has refused the stop, since it was idle. What
  // is left to test is whether the cancel still holds at the next step.
  expect(await cancelled).toBe('done');
  // Changes the machine only and reports nothing: the delivery learns of the new step when it asks
  // for the state, or when a test reports it.
  const goOn = (name = taskId) => {
    state = 'START_PROCESS';
    taskId = name;
  };
  const setSilent = (isSo: boolean) => {
    isSilent = isSo;
  };
  // `getState` is a function because `state` changes later; a plain property would keep the IDLE
  // of this moment.
  return { ...machine, goOn, setSilent, getState: () => state };
}

test('a job that is cancelled between two steps is stopped at the next, though a screen has ended its frame since', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest();
  void settled(delivery.stopFrame());
  await pass(2000);
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

// The first value is the task under which the old job goes on, the second the one whose order was
// refused. In the second row the old job even bears the name of the refused one, and must be
// stopped all the same.
test.each([
  ['T1', 'T2'],
  ['T2', 'T2'],
  ['T1', 'T1'],
])(
  'a cancelled job is stopped at its next step, reported as "%s", though the machine has refused %s since',
  async (name, next) => {
    const { delivery, pass, goOn, getState } = await cancelAtRest();
    const refused = delivery.orderJob(delivery.beginJob(), next, () => Promise.reject(refusal));
    // The caller gets the machine's own refusal, the very same object and not a wrapped one.
    await expect(refused).rejects.toBe(refusal);
    goOn(name);
    await pass(20_000);
    expect(getState()).toBe('CANCEL_PROCESS');
  },
);

test('a cancelled job is stopped at its next step without a name, though the machine has refused a frame since', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest({ framesAsJob: true });
  const refused = delivery.orderFrame(delivery.beginFrame(), () => Promise.reject(refusal));
  await expect(refused).rejects.toBe(refusal);
  // Without a name, and with frames reported like jobs, the report itself can't tell the old job
  // from the refused frame.
  goOn('');
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('a cancelled job is stopped at its next step, though the machine has refused to let the user continue it', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest({ isNamed: true });
  expect(await settled(delivery.start(() => Promise.reject(refusal)))).toBe('refused');
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('a cancelled job goes on if the user continues it, also when the machine refuses as it was quicker', async () => {
  const { delivery, pass, goOn, getState, report } = await cancelAtRest({ isNamed: true });
  const start = async () => {
    goOn();
    // The report has to come before the refusal. It shows that the job goes on by the user's wish,
    // so the start counts as done and the cancel no longer holds. With a refusal alone, as in the
    // test before, the cancel stays in force.
    report('START_PROCESS', 'T1');
    throw refusal;
  };
  expect(await settled(delivery.start(start))).toBe('done');
  await pass(20_000);
  expect(getState()).toBe('START_PROCESS');
});

test.each([
  ['before', true],
  ['after', false],
])(
  'a cancelled frame is stopped when it goes on %s the machine has refused the next one',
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
      // Here the old frame goes on while the next one is still being ordered, so only the refusal
      // afterwards shows that the report was not about the new frame.
      if (isEarly) report('FRAME_WORKING');
      throw refusal;
    });
    await expect(refused).rejects.toBe(refusal);
    if (!isEarly) report('FRAME_WORKING');
    await pass();
    expect(heard).toEqual(['stop']);
  },
);

test('a frame that goes on with its next round, and ignores a stop, counts as ended only when it is over', async () => {
  // One answer for each stop: refused during the rest, confirmed but ignored, and at last obeyed.
  // A fourth stop would find the list empty and throw.
  const stops = [() => Promise.reject(refusal), async () => undefined, async () => report('IDLE')];
  const { delivery, ext, pass, report } = createMachine({
    stop: () => stops.shift()!(),
    // After the second stop the status is still FRAME_WORKING, so this gives false and the
    // confirmation alone must not end the wait.
    isStopped: async () => ext.deviceInfo.currentStatus === 'IDLE',
    tellsState: true,
  });
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  report('IDLE');
  const ended = settled(delivery.stopFrame());
  await pass(500);
  report('FRAME_WORKING');
  await pass(1000);
  expect([await ended, ext.deviceInfo.currentStatus]).toEqual(['done', 'IDLE']);
});

test.each([
  ['job', 'T2'],
  ['frame', ''],
])(
  'a %s that is being sent is not stopped when the cancelled job before it only ends now',
  async (kind, taskId) => {
    const { delivery, heard, pass, report } = createMachine({
      // The answer takes 50 ms, so the old job below has already reported its end when the refusal
      // of its stop arrives.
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
    // The old job goes on and ends in one go, while the new order still needs most of its 400 ms.
    // The one stop expected below belongs to this START_PROCESS; the new work, reported 500 ms
    // later, must not get another.
    for (const state of ['START_PROCESS', 'CANCEL_PROCESS', 'IDLE']) report(state, 'T1');
    await pass(500);
    for (const state of ['BEFORE_START', 'START_PROCESS']) report(state, taskId);
    await pass(5000);
    expect(heard).toEqual(['stop']);
  },
);

test('after a cancel between two steps, a phone that leaves the machine is told when the job is really stopped', async () => {
  const { delivery, pass, goOn, getState } = await cancelAtRest();
  // The state is read at the moment the promise resolves. If that came too early, `left` would
  // hold IDLE or START_PROCESS instead of CANCEL_PROCESS. Once it is over there is nothing to wait
  // for, hence the `undefined` below.
  const left = delivery.whenRestOver()!.then(getState);
  await pass(2000);
  goOn();
  await pass(20_000);
  expect([await left, delivery.whenRestOver()]).toEqual(['CANCEL_PROCESS', undefined]);
});

test.each(['BEFORE_START', 'PAUSE_PROCESS'])(
  'a job at %s that begins as it is cancelled, and rests before it obeys, is stopped at its next step',
  async (state) => {
    const { delivery, heard, report, pass } = createMachine({
      stop: async () => {
        // The check for a length of 1 limits this to a single stop; later ones are confirmed
        // without any report.
        if (heard.length === 1) for (const next of ['START_PROCESS', 'IDLE']) report(next, 'T1');
      },
    });
    report(state, 'T1');
    const cancelled = settled(delivery.cancel());
    await pass(3000);
    expect(await cancelled).toBe('done');
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['stop']);
  },
);

test('a cancel that the machine refuses in a short, unreported rest is sent again', async () => {
  // Only the first stop is refused. After that `shift` gives undefined, and further stops are
  // accepted.
  const answers = [() => Promise.reject(refusal)];
  const { delivery, heard, report } = createMachine({
    stop: async () => answers.shift()?.(),
    tellsState: true,
  });
  report('START_PROCESS', 'T1');
  expect([await settled(delivery.cancel()), heard]).toEqual(['done', ['stop', 'stop']]);
});

test('a cancelled job that goes on while the machine is not connected is stopped at the next connection', async () => {
  const { ext, pass, report, goOn, getState } = await cancelAtRest();
  report('DISCONNECT', 'T1');
  ext.connected = false;
  goOn();
  // This is longer than a rest may last, but time without a connection must not make the cancel
  // lapse.
  await pass(30_000);
  ext.connected = true;
  report(getState(), 'T1');
  await pass(1000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('a cancelled job whose next step began as the link was lost is stopped at the next connection', async () => {
  let state = 'START_PROCESS';
  const { ext, delivery, pass, report } = createMachine({
    async stop() {
      // The order of the checks gives three phases: refused at rest, no answer while the link is
      // lost, and obeyed after the next connection.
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
  // The stop for the new step got no answer, so the user must not be told that the job has ended.
  expect(await cancelled).not.toBe('done');
  ext.connected = true;
  report(state, 'T1');
  await pass(1000);
  expect(state).toBe('CANCEL_PROCESS');
});

// A job that goes on without a name after a sleep may be somebody else's, so the last row expects
// it to keep running.
test.each([
  ['T1', false, 'CANCEL_PROCESS'],
  ['T1', true, 'CANCEL_PROCESS'],
  ['', true, 'START_PROCESS'],
])(
  'after a sleep of the phone a cancelled job is stopped only if the machine names it: task "%s", link lost: %s',
  async (taskId, isLost, expected) => {
    const { ext, pass, report, goOn, getState, setSilent } = await cancelAtRest();
    goOn(taskId);
    // With a lost link the questions for the state fail as well, until the connection is back
    // further down.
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

test('a job that rests when the machine is found again can be cancelled: it is stopped at its next step', async () => {
  const { pass, goOn, getState } = await cancelAtRest({ isFound: true });
  goOn();
  await pass(20_000);
  expect(getState()).toBe('CANCEL_PROCESS');
});

test('a phone that leaves a machine right after a cancel is told when the machine has answered that', async () => {
  const { delivery, pass } = createMachine({ stop: () => sleep(3000) });
  void settled(delivery.cancel());
  let isOver = false;
  // The cancel has to be under way before this call. If there were nothing to wait for, `?.` would
  // skip the callback and `isOver` would stay false, which fails the test.
  void delivery.whenRestOver()?.then(() => {
    isOver = true;
  });
  // The stop is answered after 3000 ms: at 2500 the wait must still go on, at 4000 it must be
  // over.
  await pass(2500);
  const wasOver = isOver;
  await pass(1500);
  expect([wasOver, isOver]).toEqual([false, true]);
});

// The number is the time in ms that the link stays lost, the last value whether the machine is
// still kept for the job afterwards.
test.each([
  ['rests between two steps', ['START_PROCESS', 'IDLE'], 0, true],
  ['rests when the machine is found after a gap', ['START_PROCESS', 'DISCONNECT', 'IDLE'], 5000, true],
  ['was out of reach for long', ['START_PROCESS', 'DISCONNECT', 'IDLE'], 30_000, false],
  ['went on as the phone fell asleep', ['START_PROCESS', 'asleep', 'DISCONNECT', 'IDLE'], 0, false],
  ['has finished', ['START_PROCESS', 'FINISH_PROCESS', 'IDLE'], 0, false],
  ['has not begun', ['BEFORE_START', 'IDLE'], 0, false],
])(
  'a frame is refused as long as a job may rest between two steps: a job that %s',
  async (_, states, gapMs, isKept) => {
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
    // After a gap of 5000 ms another 15,000 were waited, which makes a rest of 20,000 in all;
    // after one of 30,000 nothing was added. By then no step is expected any more, and a frame may
    // begin.
    expect([ext.isHeadAtJob, await frame()]).toEqual([false, 'done']);
  },
);

test('after a cancel between two steps the machine is free for other work, until the next job rests', async () => {
  const { ext, order, report, pass } = await cancelAtRest();
  expect(ext.isHeadAtJob).toBe(false);
  const next = order('T2');
  await pass(100);
  next.answer();
  report('START_PROCESS', 'T2');
  await next.ended;
  report('IDLE');
  // The cancel was for T1 only, so the rest of T2 keeps the machine from other work again.
  expect(ext.isHeadAtJob).toBe(true);
});

test('a job that is paused between two steps keeps the machine from other work until it is cancelled', async () => {
  const { ext, delivery, report, pass } = createMachine({ tellsState: true });
  report('START_PROCESS', 'T1');
  report('IDLE');
  void delivery.pause();
  await pass(2000);
  // Read before the cancel, which lifts the hold.
  const wasKept = ext.isHeadAtJob;
  void delivery.cancel();
  await pass(2000);
  expect([wasKept, ext.isHeadAtJob]).toEqual([true, false]);
});

test('a job that is paused between two steps does not go on, though the user has tried to frame since', async () => {
  const { delivery, heard, report, pass } = createMachine({ tellsState: true });
  report('START_PROCESS', 'T1');
  report('IDLE');
  void delivery.pause();
  await pass(2000);
  expect(await settled(delivery.orderFrame(delivery.beginFrame(), async () => undefined))).toMatch('busy');
  heard.length = 0;
  report('START_PROCESS', 'T1');
  // No time passes after the report, so the pause must be sent while the report is being handled.
  expect(heard).toEqual(['pause']);
});

// The third value is the first request expected after the reports, undefined if there must be
// none. BEFORE_START marks the rows in which another phone has given the machine a new job, which
// the cancel must leave alone.
test.each([
  ['goes on with a job', ['START_PROCESS'], 'stop'],
  ['warms up for the next step', ['HEAT_STARTED', 'HEAT_STOPED', 'START_PROCESS'], 'stop'],
  ['ends its measurement, and goes on with a job', ['IDLE', 'START_PROCESS'], 'stop', 'AUTOFOCUS'],
  ['refuses the next job, and goes on with the old one', ['refusal', 'START_PROCESS'], 'stop'],
  ['is given a job by another phone', ['BEFORE_START', 'START_PROCESS'], undefined],
  ['warms up for the job of another phone', ['BEFORE_START', 'HEAT_STARTED', 'START_PROCESS'], undefined],
])(
  'a cancel right after the connection stops the job that was there, but no other phone’s: the machine %s',
  async (_, states, halt, at = 'IDLE') => {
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
      // With the 10 seconds above, the next step begins 25 seconds after the cancel, which must
      // still hold then.
      if (state === 'HEAT_STARTED') await pass(15_000);
    }
    await pass(5000);
    // Only the first request counts, as this machine never reports that it has obeyed and may be
    // told again.
    expect(heard[0]).toBe(halt);
  },
);

test.each([
  ['is stopped', 0, ['BEFORE_START', 'PAUSE_PROCESS'], ['stop']],
  ['is not stopped after a sleep of the phone, as it may be another phone’s', 600, ['START_PROCESS'], []],
])(
  'a job that continues after a power loss, and was cancelled before the machine began it, %s',
  async (_, asleep, states, expected) => {
    const { delivery, heard, report, pass } = createMachine({ tellsState: true });
    report('IDLE');
    // The machine accepts the start but doesn't report any work yet. The empty task means that the
    // job's name is not known, so the cancel can't be tied to one.
    await delivery.start(async () => undefined, { taskId: '' });
    await delivery.cancel();
    // Four seconds are well within `TAKEN_UP_MS`, so the machine may still begin the order.
    await pass(4000);
    heard.length = 0;
    if (asleep) sleepPhone(asleep);
    for (const state of states) report(state, 'T1');
    // Two reports of the same job, BEFORE_START and PAUSE_PROCESS, lead to one stop and not two.
    expect(heard).toEqual(expected);
  },
);
