/*
 * Plays cancels against a fake machine to pin down when a cancel may count as done and which later
 * starts must still be stopped. A test orders jobs, lets the machine report states and answer,
 * refuse or lose requests, and moves the clock with `pass`. It then compares `heard`, the requests
 * in the order in which the machine got them, or the outcome that `settled` gives: 'done' or the
 * error's message. The order of reports, answers and passes is what each test is about, so moving
 * one of them changes the case.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createMachine, never, refusal, settled } from './fake-machine';

// The tests wait for up to 25 seconds at a time, which takes fake time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('a cancel while the order is on its way', () => {
  it('stops the machine at once, after three seconds and after the answer, and is confirmed then', async () => {
    const { delivery, heard, order, pass } = createMachine();
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(3000);
    // The order is still unanswered, so both stops may have reached the machine before it had a
    // job to stop.
    expect(heard).toEqual(['T1', 'stop', 'stop']);
    job.answer();
    expect(await cancelled).toBe('done');
    expect(await job.ended).toBe('the job was cancelled');
    // The third stop follows the answer. It is the first one sent when the machine is known to
    // have the job.
    expect(heard).toEqual(['T1', 'stop', 'stop', 'stop']);
  });

  // A stop takes 700 ms here. An answer after 500 ms therefore comes while the frame's stop is
  // still running, one after 2000 ms when that is long over.
  it.each([500, 2000])(
    'stops the machine also after an answer that comes after %i ms, while a frame is being ended',
    async (ms) => {
      const { delivery, heard, order, pass } = createMachine({ stop: () => sleep(700) });
      // An earlier cancel must not count for this one.
      const before = settled(delivery.cancel());
      await pass(700);
      expect(await before).toBe('done');
      const job = order();
      await pass();
      const ended = [delivery.stopFrame(), delivery.cancel()].map(settled);
      await pass(ms);
      // From here on, just the stops that follow the answer count.
      heard.length = 0;
      job.answer();
      // In the 500 ms case the running stop ends at 700 ms and a new one at 1400 ms, which is
      // exactly 500 + 900.
      await pass(900);
      expect(heard).toEqual(['stop']);
      expect(await Promise.all(ended)).toEqual(['done', 'done']);
      // The end of the next frame is no cancel.
      heard.length = 0;
      const frameEnded = settled(delivery.stopFrame());
      await pass(5000);
      expect([await frameEnded, heard]).toEqual(['done', ['stop']]);
    },
  );

  it('fails when the order gets no answer, and its late start is stopped', async () => {
    // The machine says that it has stopped, but that proves nothing about an order that may still
    // reach it.
    const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(10_000);
    job.fail(new Error('timeout'));
    expect(await cancelled).toMatch('may still start');
    // A second cancel fails as well, since what became of the order is still unknown.
    expect(await settled(delivery.cancel())).toMatch('may still start');
    heard.length = 0;
    // The task name decides whose start this is. A job of somebody else must not be stopped for
    // T1.
    report('START_PROCESS', 'of another phone');
    expect(heard).toEqual([]);
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['stop']);
    await pass();
    // T1 has turned up and been stopped, so no order is left that could start later.
    expect(await settled(delivery.cancel())).toBe('done');
  });

  // The columns after the title are the task reported before the order, the state then reported
  // for T1, and the outcome. START_PROCESS proves that the order has arrived if T1 was not known
  // before. In the second row it may be the earlier run of T1, and in the third T1 merely waits
  // while T0 may still be there.
  it.each([
    ['is confirmed once the machine has begun the job', '', 'START_PROCESS', 'done'],
    [
      'is not confirmed when the reported job may be an earlier run',
      'T1',
      'START_PROCESS',
      expect.stringMatching('may still start'),
    ],
    [
      'is not confirmed while the machine may still hold an earlier job',
      'T0',
      'BEFORE_START',
      expect.stringMatching('may still start'),
    ],
  ])('%s, though the order gets no answer', async (_, taskBefore, word, end) => {
    const { delivery, order, pass, report } = createMachine();
    report('BEFORE_START', taskBefore);
    order();
    await pass();
    report(word, 'T1');
    const cancelled = settled(delivery.cancel());
    // The cancel has to settle within these 12 seconds. Otherwise the await below would hang, as
    // no one moves the clock any more.
    await pass(12_000);
    expect(await cancelled).toEqual(end);
  });

  it('does not make the next job wait for the lost answer', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    order();
    await pass();
    report('START_PROCESS', 'T1');
    await delivery.cancel();
    // The reported end of T1 shows what became of its order, so the missing answer is of no more
    // interest and T2 goes out directly.
    report('CANCEL_PROCESS', 'T1');
    await pass(5000);
    order('T2');
    await pass();
    expect(heard).toEqual(['T1', 'stop', 'T2']);
  });
});

// The last two columns are the outcome and the number of stops. The first stop is accepted, but
// the first look finds the job running, so a second stop follows and is refused. If the second
// look finds the job ended, two stops were enough; if not, a third is sent and the cancel stays
// unconfirmed.
test.each([
  ['ends late', true, 'done', 2],
  ['goes on', false, expect.stringMatching('may still start'), 3],
])(
  'when the machine refuses a second stop, a cancel has succeeded only if the job has ended: it %s',
  async (_, isLate, end, stops) => {
    const answers = [async () => ({})];
    // Further looks give undefined, which is falsy like a job that still runs.
    const looks = [false, isLate];
    const { delivery, heard, report } = createMachine({
      stop: () => answers.shift()?.() ?? Promise.reject(refusal),
      isStopped: async () => looks.shift()!,
    });
    report('START_PROCESS', 'T1');
    expect(await settled(delivery.cancel())).toEqual(end);
    expect(heard).toHaveLength(stops);
  },
);

describe('a job that is between two steps as its machine refuses the stop', () => {
  it.each([
    ['goes on', 'START_PROCESS', 'at once'],
    ['goes on without a report', 'START_PROCESS', 'when it is asked'],
    ['has ended', 'IDLE', 'when it is asked'],
  ])('counts as cancelled only once it is stopped or has ended: it %s', async (_, next, heardOf) => {
    // What the machine really does. The phone learns of it through `report`, either directly or
    // when it asks.
    let state = 'IDLE';
    const machine = createMachine({
      async stop() {
        if (state === 'IDLE') throw refusal;
        state = 'CANCEL_PROCESS';
        machine.report(state, 'T1');
      },
      isStopped: async () => state !== 'START_PROCESS',
      askState: async () => machine.report(state, 'T1'),
    });
    machine.report('START_PROCESS', 'T1');
    const cancelled = vi.fn();
    // Notes the machine's state at the moment the cancel settles. A confirmation that came too
    // early would show START_PROCESS here.
    void settled(machine.delivery.cancel()).then((end) => cancelled(end, state));
    await machine.pass(500);
    // A refusal in a pause between steps leaves open whether the job is over, so the cancel must
    // neither succeed nor fail yet.
    expect(cancelled).not.toHaveBeenCalled();
    state = next;
    if (heardOf === 'at once') machine.report(state, 'T1');
    await machine.pass(500);
    expect(cancelled).toHaveBeenCalledExactlyOnceWith('done', next === 'IDLE' ? 'IDLE' : 'CANCEL_PROCESS');
  });

  it('is stopped also when the next step begins late', async () => {
    let state = 'IDLE';
    const machine = createMachine({
      // Without a refusal this resolves without reporting an end, so the state stays
      // START_PROCESS.
      stop: async () => state === 'IDLE' && Promise.reject(refusal),
      isStopped: async () => true,
      askState: async () => machine.report(state, 'T1'),
    });
    machine.report('START_PROCESS', 'T1');
    void machine.delivery.cancel();
    // The step begins after 1.5 seconds and is not reported. Asking for the state within the next
    // 500 ms has to reveal it, as `isStopped` says true all the time.
    await machine.pass(1500);
    state = 'START_PROCESS';
    await machine.pass(500);
    expect(machine.heard).toEqual(['stop', 'stop']);
  });
});

describe('a job that goes on after answered stops', () => {
  // Gives a machine that accepts stops but goes on working, after its cancel has already failed.
  // From `listen` on it heeds them, and `heard` starts afresh.
  const cancelDeaf = async () => {
    let isDeaf = true;
    const machine = createMachine({ isStopped: async () => !isDeaf });
    machine.report('START_PROCESS', 'T1');
    expect(await settled(machine.delivery.cancel())).toMatch('may still start');
    const listen = () => {
      isDeaf = false;
      machine.heard.length = 0;
    };
    return { ...machine, listen };
  };

  it('is stopped again until it ends', async () => {
    const { heard, listen, pass } = await cancelDeaf();
    await pass(20_000);
    listen();
    await pass(25_000);
    // The stops go on after the failed cancel, and the first one that works must be the last: one
    // in 25 seconds.
    expect(heard).toEqual(['stop']);
  });

  it('can be started again at the machine once it has ended', async () => {
    const { heard, listen, pass, report } = await cancelDeaf();
    listen();
    // This end fulfils the cancel. The start that follows has the same name but is a new run, so
    // it must be left alone.
    report('CANCEL_PROCESS', 'T1');
    report('START_PROCESS', 'T1');
    await pass(20_000);
    expect(heard).toEqual([]);
  });
});

// The columns after the title are the task known before the cancel, the outcome, and a task that
// this phone has sent, if there is one. The look after the stop finds T2 working. With T1 known
// before, T2 is somebody else's new job and the cancel has done its work. With no name known
// before, T2 may be the very job to be cancelled, and in the last row it is this phone's own.
test.each([
  ['another phone has begun since', 'T1', 'done'],
  ['ran all the time, without a name', '', expect.stringMatching('may still start')],
  ['this phone had sent before', 'T1', expect.stringMatching('may still start'), 'T2'],
])(
  'a cancel counts as done on a machine that still works only if the job is a new one: a job that %s',
  async (_, taskBefore, end, sent = '') => {
    const machine = createMachine({
      async isStopped() {
        machine.report('START_PROCESS', 'T2');
        return false;
      },
    });
    if (sent) machine.order(sent).answer();
    await machine.pass();
    machine.report('START_PROCESS', taskBefore);
    expect(await settled(machine.delivery.cancel())).toEqual(end);
  },
);

test('a second tap on cancel gets the machine’s answer, though the first request is lost', async () => {
  const answers = [never];
  const { delivery, pass } = createMachine({ stop: () => (answers.shift() ?? (async () => ({})))() });
  const taps = [settled(delivery.cancel())];
  await pass(5000);
  taps.push(settled(delivery.cancel()));
  await pass();
  // The race moves the clock and also ends the test with a mismatch, instead of a hang, if one of
  // the taps stays open.
  expect(await Promise.race([Promise.all(taps), pass(1000)])).toEqual(['done', 'done']);
});

test('the late answer to a stop from before the job does not confirm the cancel of the job', async () => {
  // The first stop leaves before the order is answered at 1000 ms and gets its own answer at 2000
  // ms. Later stops get none, so the one answer that arrives belongs to a stop that may have found
  // no job.
  const answers = [() => sleep(2000), never, never];
  const { delivery, order, pass } = createMachine({ stop: () => (answers.shift() ?? never)() });
  const job = order();
  await pass();
  const cancelled = settled(delivery.cancel());
  await pass(1000);
  job.answer();
  // Both a failure and a cancel that is still waiting are acceptable here, but not a confirmation.
  expect(await Promise.race([cancelled, pass(5000)])).not.toBe('done');
});

test('a job that was on its way when the user left is stopped, though the machine refuses that at first', async () => {
  const refusals = [refusal, refusal];
  const stop = async () => {
    // The first two stops are refused, and from the third on they succeed.
    if (refusals.length) throw refusals.pop();
  };
  const { delivery, heard, order, pass, report } = createMachine({ stop });
  const job = order();
  await pass();
  // The user is gone, so no later call will repeat the cancel. The job's name has to be remembered
  // until the machine reports it.
  delivery.abandon();
  await pass();
  job.answer();
  await pass(5000);
  heard.length = 0;
  report('BEFORE_START', 'of another phone');
  expect(heard).toEqual([]);
  report('BEFORE_START', 'T1');
  expect(heard).toEqual(['stop']);
});

test.each([
  ['is still on its way', false],
  ['has been answered', true],
])(
  'the next job is not stopped when the machine reports the cancelled one late: the next job %s',
  async (_, isAnswered) => {
    const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
    order('T1').answer();
    await pass();
    expect(await settled(delivery.cancel())).toBe('done');
    const next = order('T2');
    await pass();
    if (isAnswered) next.answer();
    await pass();
    // The confirmed cancel still holds for the name T1, so this late start gets the second stop.
    // T2 then runs for 20 seconds without one.
    report('START_PROCESS', 'T1');
    await pass();
    // In the first case T2 gets its answer here, after the late start of T1.
    next.answer();
    report('CANCEL_PROCESS', 'T1');
    report('START_PROCESS', 'T2');
    await pass(20_000);
    expect(heard).toEqual(['T1', 'stop', 'T2', 'stop']);
  },
);

test('a cancel also stops an earlier job that was replaced before the machine reported it', async () => {
  const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
  // Both orders are accepted, but just T2 is reported afterwards, so the machine may still hold
  // T1.
  for (const taskId of ['T1', 'T2']) {
    order(taskId).answer();
    await pass();
  }
  report('START_PROCESS', 'T2');
  expect(await settled(delivery.cancel())).toBe('done');
  report('CANCEL_PROCESS', 'T2');
  // T1 begins once T2 has made room for it. The cancel came after both orders, so it covers T1
  // too.
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(['T1', 'T2', 'stop', 'stop']);
});

test('a cancelled job that a slow machine takes up while the one before is being ended is stopped at once', async () => {
  const { delivery, heard, order, pass, report } = createMachine({
    isStopped: () => sleep(2000).then(() => true),
  });
  for (const taskId of ['T1', 'T2']) {
    order(taskId).answer();
    await pass();
  }
  void delivery.cancel();
  await pass(3000);
  // A look takes two seconds on this machine, so T1 is still being ended when T2 turns up 500 ms
  // later. The stop for T2 must not wait for that look.
  report('BEFORE_START', 'T1');
  await pass(500);
  report('CANCEL_PROCESS', 'T1');
  report('BEFORE_START', 'T2');
  await pass();
  expect(heard).toEqual(['T1', 'T2', 'stop', 'stop', 'stop']);
  // The machine has refused that, or never got it.
  await pass(2000);
  expect(heard).toEqual(['T1', 'T2', 'stop', 'stop', 'stop', 'stop']);
});

test('while a cancelled job is being ended, the next one is not stopped as the frame before it', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine({
    framesAsJob: true,
    // `ext` is read when a stop arrives, by which time `createMachine` has returned. The machine
    // refuses while START_PROCESS is the known state.
    stop: () =>
      ext.deviceInfo.currentStatus === 'START_PROCESS' ? Promise.reject(refusal) : Promise.resolve(),
  });
  delivery.stopWhenSeen('T1');
  report('START_PROCESS', 'T1');
  await pass();
  report('CANCEL_PROCESS');
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  order('T2');
  await pass();
  // This start names no task, so it may belong to the frame or to T2. Neither may be taken for T1,
  // whose end was reported without a name as well.
  report('START_PROCESS');
  await pass(500);
  report('START_PROCESS', 'T2');
  await pass(5000);
  expect(heard).toEqual(['stop', 'frame', 'T2']);
});

test('a cancel is not confirmed while an order from before the cancelled job is unanswered', async () => {
  const { delivery, order, pass, report } = createMachine({ isStopped: async () => true });
  const lost = order('T1');
  await pass();
  // The timeout is known to the phone alone. The machine may still have got T1 and could begin it
  // once T2 is stopped.
  lost.fail(new Error('timeout'));
  await lost.ended;
  order('T2').answer();
  await pass();
  report('START_PROCESS', 'T2');
  expect(await settled(delivery.cancel())).toMatch('may still start');
});

test('the next frame is not stopped in place of a cancelled job that the machine has not reported yet', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine({
    isStopped: async () => true,
    framesAsJob: true,
  });
  order().answer();
  await pass();
  await delivery.cancel();
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  // Without a name this may well be the frame, so it is left alone. The cancel waits for the name
  // T1, which comes two lines further down.
  report('BEFORE_START');
  expect(heard).toEqual(['T1', 'stop', 'frame']);
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['T1', 'stop', 'frame', 'stop']);
});

test('a stop that is refused late leaves the next job alone', async () => {
  // The first stop is refused at 4500 ms. By then the cancel has been confirmed at 3000 ms through
  // the second stop and T2 has been ordered, so the refusal arrives while T2 waits and must not be
  // held against it.
  const answers = [() => sleep(4500).then(() => Promise.reject(refusal))];
  const { delivery, heard, order, pass, report } = createMachine({
    stop: () => (answers.shift() ?? (async () => ({})))(),
  });
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  await pass(3000);
  expect(await cancelled).toBe('done');
  report('CANCEL_PROCESS', 'T1');
  order('T2').answer();
  await pass(2000);
  report('START_PROCESS', 'T2');
  expect(heard).toEqual(['stop', 'stop', 'T2']);
});

test('a job that begins after an idle machine has refused its cancel is stopped', async () => {
  const answers = [() => Promise.reject(refusal)];
  const { delivery, heard, order, pass, report } = createMachine({
    stop: () => (answers.shift() ?? (async () => ({})))(),
  });
  order().answer();
  await pass();
  // The caller is told of the refusal, but the accepted job has not been reported yet. Its start
  // therefore still has to be stopped.
  expect(await settled(delivery.cancel())).toBe('refused');
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['T1', 'stop', 'stop']);
});

test.each([
  ['is stopped at once', false, ['T1', 'stop', 'stop', 'stop']],
  ['goes on if the user has started it since', true, ['T1', 'stop', 'stop', 'start']],
])(
  'a waiting job that begins after its machine has refused the cancel, as when it homes, %s',
  async (_, isStarted, expected) => {
    const { delivery, heard, hear, order, pass, report } = createMachine({
      stop: () => Promise.reject(refusal),
    });
    order().answer();
    await pass();
    report('BEFORE_START', 'T1');
    // Two stops are refused before the cancel gives up. The third one in the first row answers the
    // report that the job has begun.
    expect(await settled(delivery.cancel())).toBe('refused');
    // A start that the user orders after his cancel outweighs it, so the job may then run.
    if (isStarted) await delivery.start(hear('start'));
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(expected);
  },
);

test('a waiting job that begins while its machine refuses the second stop is stopped at once', async () => {
  const stops = [
    () => Promise.reject(refusal),
    async () => {
      // The start is reported while the second stop is on its way, so the refusal that follows no
      // longer fits the state. The caller still gets 'refused', and the third stop ends the job.
      report('START_PROCESS', 'T1');
      throw refusal;
    },
    async () => report('CANCEL_PROCESS', 'T1'),
  ];
  const { delivery, heard, order, pass, report } = createMachine({ stop: () => stops.shift()!() });
  order().answer();
  await pass();
  report('BEFORE_START', 'T1');
  expect(await settled(delivery.cancel())).toBe('refused');
  await pass();
  expect(heard).toEqual(['T1', 'stop', 'stop', 'stop']);
});

test.each([
  { before: 'IDLE', after: 'BEFORE_START', tellsState: true },
  { before: 'BEFORE_START', after: 'START_PROCESS', tellsState: false },
])('a job that begins right before the machine refuses its cancel is stopped: %o', async (machine) => {
  const { before, after, tellsState } = machine;
  const stops = [
    async () => {
      // The report precedes the refusal. When the refusal is handled, the known state has already
      // moved from `before` to `after`, so it calls for another stop and not for a failed cancel.
      report(after, 'T1');
      throw refusal;
    },
    async () => report('CANCEL_PROCESS', 'T1'),
  ];
  // The list holds two stops, so a third would fail with a TypeError.
  const { delivery, order, pass, report } = createMachine({ tellsState, stop: () => stops.shift()!() });
  report(before, 'T1');
  order().answer();
  await pass();
  expect(await settled(delivery.cancel())).toBe('done');
});

// In `news`, each number is the wait in ms since the previous entry. The steps at 500, 20 and 1500
// thus begin 500, 520 and 2020 ms after the cancel.
test.each<[string, { joins?: boolean; isDeaf?: boolean; news: [number, 'START_PROCESS' | 'IDLE'][] }]>([
  ['right before the machine refuses the stop', { news: [[50, 'START_PROCESS']] }],
  ['after the refusal', { news: [[500, 'START_PROCESS']] }],
  ['after the refusal, and ignores another stop', { isDeaf: true, news: [[500, 'START_PROCESS']] }],
  [
    'after the refusal, and rests once more before the next one',
    {
      news: [
        [500, 'START_PROCESS'],
        [20, 'IDLE'],
        [1500, 'START_PROCESS'],
      ],
    },
  ],
  ['after the end of a frame, which the cancel joins', { joins: true, news: [[500, 'START_PROCESS']] }],
  ['long after the end of a frame, which the cancel joins', { joins: true, news: [[1800, 'START_PROCESS']] }],
])('a cancelled job is stopped when it goes on with its next step %s', async (_, { joins, isDeaf, news }) => {
  const machine = createMachine({
    stop: async () => {
      await sleep(40);
      // The machine decides after 40 ms but answers after 100 ms. A step that begins at 50 ms is
      // therefore refused its stop although it is already running when the refusal arrives.
      const isResting = ext.deviceInfo.currentStatus === 'IDLE';
      await sleep(60);
      if (isResting) throw refusal;
      // A deaf machine accepts the stop without ending the job until `heard` holds more than two
      // requests.
      if (!isDeaf || machine.heard.length > 2) report('CANCEL_PROCESS');
    },
    isStopped: async () => ext.deviceInfo.currentStatus !== 'START_PROCESS',
    tellsState: true,
  });
  const { delivery, ext, pass, report } = machine;
  // Clears what is known of the machine, so that the reports below are the whole history.
  ext.deviceInfo = { connected: true };
  // When it is idle, it names no task.
  const tell = (state: string) => report(state, state === 'IDLE' ? '' : 'of another phone');
  tell('START_PROCESS');
  // Work followed by rest is how a pause between two steps looks to the phone.
  tell('IDLE');
  // The frame's stop goes first, so the cancel finds one already under way.
  if (joins) void settled(delivery.stopFrame());
  const cancelled = settled(delivery.cancel());
  for (const [ms, state] of news) {
    await pass(ms);
    tell(state);
  }
  await pass(3000);
  // Both values are needed: a cancel that took the pause for the end would also say 'done', but
  // leave START_PROCESS behind.
  expect([await cancelled, ext.deviceInfo.currentStatus]).toEqual(['done', 'CANCEL_PROCESS']);
});
