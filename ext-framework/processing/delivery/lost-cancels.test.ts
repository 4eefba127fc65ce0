/*
 * Pins down what becomes of a stop or pause that got no answer, a late one or a refusal: when it
 * is sent again, when it is held against work that the machine reports later, and which jobs it
 * must leave alone. Most tests go through the delivery of a fake machine, while three build a
 * TaskWatch directly to see which undo it asks for. Time is faked, so a pending cancel is kept in
 * a variable while the clock is moved on, and awaited only afterwards. Many tests empty the heard
 * list halfway, so that the last assertion covers only the requests sent from then on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createMachine, never, refusal, settled } from './fake-machine';
import { PhoneTransfer } from './phone-transfer';
import { TaskWatch } from './task-watch';

// The limits under test run up to 15 seconds, so they must elapse on the fake clock. The void
// keeps the hook from returning a value, as Vitest would run a returned function as cleanup.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['stop', 'cancel', 'goes on'],
  ['pause', 'pause', 'goes on'],
  ['stop', 'cancel', 'is set back'],
] as const)(
  'a %s that a busy machine has lost is sent again until it is answered',
  async (halt, tap, clock) => {
    // The first two requests each take a never from this list and hang. The third finds it empty
    // and is answered with an empty object, hence exactly three entries in heard.
    const answers = [never, never];
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    Object.assign(ext.apis!, { [halt]: hear(halt, () => (answers.shift() ?? (async () => ({})))()) });
    report('START_PROCESS', 'T1');
    const halted = settled(delivery[tap]());
    // An hour back. A retry that compared Date.now() with a saved time would now be held up for
    // that hour, but it has to come within the same 6 seconds as in the other rows.
    if (clock === 'is set back') vi.setSystemTime(Date.now() - 3_600_000);
    await pass(6000);
    expect(await halted).toBe('done');
    // Once a request was answered, 10 more seconds must not bring a fourth.
    await pass(10_000);
    expect(heard).toEqual([halt, halt, halt]);
  },
);

test('a machine that obeys a stop slowly counts as stopped, though it refuses the second stop', async () => {
  // The first stop is obeyed after 5 seconds, and the second is refused while the first is still
  // pending. The refusal must not decide the outcome. A third request would find no answer here
  // and throw.
  const answers = [() => sleep(5000), () => Promise.reject(refusal)];
  const { delivery, heard, pass, report } = createMachine({ stop: () => answers.shift()!() });
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  await pass(5000);
  expect(await cancelled).toBe('done');
  expect(heard).toEqual(['stop', 'stop']);
});

test('a stop that a busy machine has lost is sent again, though the machine refuses the second stop', async () => {
  // The same refusal as in the test before, but now the first stop ends in a timeout, so nothing
  // proves that the machine has obeyed. The cancel must fail and the requests must go on.
  const answers = [
    () => sleep(5000).then(() => Promise.reject(new Error('timeout'))),
    () => Promise.reject(refusal),
  ];
  const { delivery, heard, pass, report } = createMachine({
    stop: () => (answers.shift() ?? (async () => ({})))(),
  });
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  await pass(5000);
  expect(await cancelled).toMatch('it may still start or go on');
  await pass();
  // More than two means that the retries outlive the failed cancel: the user has been told of the
  // failure, yet the job is still to be stopped.
  expect(heard.length).toBeGreaterThan(2);
});

test('a job whose machine was lost right after its answer to a second cancel is stopped at the next connection', async () => {
  const { delivery, heard, pass, report } = createMachine({
    // The stop itself is answered, but the check whether it worked fails 1 second later. The
    // second cancel and the lost link both fall at 500 ms, in the middle of that check.
    isStopped: () => sleep(1000).then(() => Promise.reject(new Error('timeout'))),
  });
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  await pass(500);
  void settled(delivery.cancel());
  report('DISCONNECT', 'T1');
  await pass(500);
  expect(await cancelled).toMatch('may still');
  heard.length = 0;
  report('START_PROCESS', 'T1');
  // There is no wait between the report and this assertion, so the stop has to go out within the
  // handling of the report itself.
  expect(heard).toEqual(['stop']);
});

test('a lost cancel does not stop the next job once a second cancel is confirmed', async () => {
  let stop = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, order, pass, report } = createMachine({ stop: () => stop() });
  report('START_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still start');
  report('FINISH_PROCESS', 'T1');
  // The cast is for the type alone: stop was inferred from a function that only rejects, so it has
  // to return a Promise<never>.
  stop = async () => ({}) as never;
  expect(await settled(delivery.cancel())).toBe('done');
  // The confirmed second cancel has settled the matter of T1. If the note on T1 outlived it, the
  // report below, which still carries the old name, would stop T2 before it starts.
  order('T2');
  await pass();
  heard.length = 0;
  // The machine may report its state before its task.
  report('BEFORE_START', 'T1');
  expect(heard).toEqual([]);
});

test('a lost cancel stops no job of another phone, though the machine names that only after its state', async () => {
  const { delivery, heard, report } = createMachine({ stop: () => Promise.reject(new Error('timeout')) });
  report('START_PROCESS', 'T1');
  report('FINISH_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still start');
  heard.length = 0;
  // The state is already that of the other phone's job, while the name is still T1. A stop sent on
  // this report alone would hit T2.
  report('BEFORE_START', 'T1');
  report('START_PROCESS', 'T2');
  expect(heard).toEqual([]);
});

test('a lost cancel is sent again, though a late report says that the burning job still waits', async () => {
  const { delivery, heard, pass, report } = createMachine({
    stop: () => Promise.reject(new Error('timeout')),
  });
  report('START_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still start');
  // Waiting to start is no proof that the burning job has ended, as this report may be older than
  // the START_PROCESS before it. The retries must survive it.
  report('BEFORE_START', 'T1');
  await pass(4000);
  heard.length = 0;
  await pass(10_000);
  expect(heard).toContain('stop');
});

// The last column is the first request expected after the rest, where undefined stands for none. A
// job seen again 500 or 10,000 ms after IDLE is still the cancelled one, but after 20,000 ms it
// counts as a new run, even under the same task.
test.each([
  ['after its end', 'T1', 20_000, undefined],
  ['after its end', '', 20_000, undefined],
  ['as the next step of the job', 'T1', 500, 'stop'],
  ['after a long rest of the job', 'T1', 10_000, 'stop'],
])(
  'a lost cancel stops the next step of its job, but no new run: one begins %s, task "%s", after %i ms: %s',
  async (_, taskId, ms, answer) => {
    const { delivery, heard, report, pass } = createMachine({
      stop: () => Promise.reject(new Error('timeout')),
    });
    report('START_PROCESS', taskId);
    expect(await settled(delivery.cancel())).toMatch('may still start');
    report('IDLE');
    await pass(ms);
    heard.length = 0;
    report('START_PROCESS', taskId);
    await pass(3000);
    expect(heard[0]).toBe(answer);
  },
);

test('a lost cancel stops a job that the machine has begun since it was last reported idle', async () => {
  const { delivery, heard, order, pass, report } = createMachine({
    stop: () => Promise.reject(new Error('timeout')),
  });
  // This IDLE is older than the order, so it says nothing about the job that the machine has
  // accepted since. A cancel that relied on it would take the machine for resting and forget the
  // job.
  report('IDLE');
  order().answer();
  await pass();
  expect(await settled(delivery.cancel())).toMatch('may still start');
  await pass(3000);
  heard.length = 0;
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['stop']);
});

// The states are reported after the frame has begun and before the cancel fails. In both rows an
// IDLE comes between the frame and its return, and must not end the watch for it.
test.each([
  ['had rested before the cancel', ['IDLE', 'FRAME_WORKING', 'DISCONNECT']],
  ['rested during the cancel', ['IDLE']],
])('a frame that goes on after a lost cancel is stopped: it %s', async (_, told) => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, ext, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  for (const state of told) report(state);
  expect(await settled(delivery.cancel())).toMatch('may still');
  heard.length = 0;
  stop = async () => ({});
  report('FRAME_WORKING');
  await pass();
  expect(heard).toEqual(['stop']);
});

test('a paused job whose cancel was lost is stopped as soon as the machine answers', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, pass, report } = createMachine({ stop: () => stop() });
  report('PAUSE_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still');
  stop = async () => ({});
  heard.length = 0;
  // No new state is reported here, so the stop can't be triggered by one: it has to come from a
  // retry within 3 seconds. It is answered, so there is just one.
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

// The columns tell whether the machine has reported T1 by name before the cancel, and whether T2
// was ordered in its place. Whichever holds, the note must fit the T1 that begins later.
test.each([
  ['was not named yet', false, false],
  ['was to give way to another', true, true],
  ['was to give way to another and not named yet', false, true],
])(
  'a job whose cancel was lost is stopped when it begins: at the cancel it %s',
  async (_, isNamed, isReplaced) => {
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { delivery, heard, order, pass, report } = createMachine({ stop: () => stop() });
    const job = order();
    await pass();
    job.answer();
    await job.ended;
    if (isNamed) report('BEFORE_START', 'T1');
    if (isReplaced) order('T2');
    await pass();
    const cancelled = settled(delivery.cancel());
    // As long as machine-halts waits for orders without an answer, so the cancel has ended by now,
    // even if one of them is still open.
    await pass(12_000);
    expect(await cancelled).toMatch('may still');
    stop = async () => ({});
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toContain('stop');
  },
);

test('a cancelled job that the machine goes on with, while it refuses the next one, is stopped', async () => {
  // The first stop times out, the second is refused and later ones succeed. settleLastStop takes a
  // refusal as confirmation and lets T2 go out, but that must not erase the note on T1: once T2 is
  // refused, T1 may still go on.
  const failures: unknown[] = [new Error('timeout'), refusal];
  const stop = async () => {
    if (failures.length) throw failures.shift();
  };
  const { delivery, heard, order, pass, report } = createMachine({ stop });
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  report('DISCONNECT', 'T1');
  expect(await cancelled).toMatch('may still');
  const next = order('T2');
  await pass();
  next.fail(refusal);
  expect(await next.ended).toBe('refused');
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

test('a cancel that was lost on an idle machine does not stop a job that another phone begins later', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  // The machine was idle when the link broke, and nothing was on its way to it. The lost cancel
  // thus has no job of its own to wait for, and whatever begins later belongs to somebody else.
  report('IDLE');
  report('DISCONNECT');
  expect(await settled(delivery.cancel())).toMatch('may still');
  stop = async () => ({});
  heard.length = 0;
  report('START_PROCESS');
  await pass(5000);
  expect(heard).toEqual([]);
  report('PAUSE_PROCESS', 'T2');
  await delivery.start(hear('start'));
  // A start first settles the last stop. If the lost cancel still counted as open here, a stop
  // would precede the start and end the other phone's job.
  expect(heard).toEqual(['start']);
});

test.each([
  ['job', 'cancel', 'BEFORE_START', 'T1'],
  ['frame', 'stopFrame', 'FRAME_WORKING', ''],
] as const)(
  'a %s that the machine has received unnoticed is stopped, though its cancel was lost',
  async (kind, cancel, state, taskId) => {
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    report('IDLE');
    await pass(5000);
    const upload = kind === 'job' ? delivery.beginJob() : delivery.beginFrame();
    // The transfer never settles by itself, so the phone can't tell whether the machine has
    // received everything. Only the lost link below ends it.
    const send = () => new PhoneTransfer(upload.signal, () => {}).settle(never());
    const sent = settled(
      kind === 'job' ? delivery.transferJob(upload, taskId, send) : delivery.transferFrame(upload, send),
    );
    await pass();
    const cancelled = settled(delivery[cancel]());
    ext.emit('disconnect');
    ext.onDisconnect();
    await Promise.all([cancelled, sent]);
    stop = async () => ({});
    heard.length = 0;
    ext.deviceInfo = { connected: true };
    report(state, taskId);
    await pass(5000);
    expect(heard).toEqual(['stop']);
  },
);

test('an unanswered cancel of a paused job stops it when it goes on, and does not only pause it', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  report('PAUSE_PROCESS', 'T1');
  // Keeps the tap to continue pending, so that the cancel arrives while the machine may be about
  // to resume the job.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const started = settled(delivery.start(hear('start', () => answered)));
  await pass();
  const cancelled = settled(delivery.cancel());
  await pass();
  answer();
  expect(await cancelled).toMatch('may still');
  await started;
  stop = async () => ({});
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass(5000);
  // A late start is otherwise held with a pause. After a cancel that would leave the job
  // resumable, so the request has to be a stop.
  expect(heard).toEqual(['stop']);
});

test('a cancelled job is stopped and not only paused, though a tap to continue it got no answer either', async () => {
  const { ext, report } = createMachine();
  const ended: unknown[] = [];
  // An undo that is left out means a stop. The later note for the same task asks only for a pause
  // and must not weaken the earlier one, so T1 is ended once, by a stop.
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, async ({ undo = 'stop' }) => ended.push(undo));
  tasks.haltWhenSeen({ kind: 'job', taskId: 'T1' });
  tasks.haltWhenSeen({ kind: 'job', taskId: 'T1', undo: 'pause' }, 'unanswered');
  report('START_PROCESS', 'T1');
  expect(ended).toEqual(['stop']);
});

test('a job that is cancelled while it is being paused is stopped, too', async () => {
  const { ext, pass, report } = createMachine();
  const ended: unknown[] = [];
  const end = async ({ undo }: { undo: string }) => {
    ended.push(undo);
    // The pause is still under way when the cancel is noted. The stop must follow it without
    // another report from the machine.
    if (undo === 'pause') await sleep(1000);
  };
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, end);
  tasks.haltWhenSeen({ kind: 'job', taskId: 'T1', undo: 'pause' });
  report('START_PROCESS', 'T1');
  tasks.haltWhenSeen({ kind: 'job', taskId: 'T1' });
  await pass(1000);
  expect(ended).toEqual(['pause', 'stop']);
});

test('a job whose second pause got no answer goes on when somebody continues it', async () => {
  const { ext, pass, report } = createMachine();
  const end = vi.fn(() => Promise.reject(new Error('timeout')));
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, end);
  tasks.haltWhenSeen({ kind: 'job', taskId: 'T1', undo: 'pause' });
  report('START_PROCESS', 'T1');
  // The machine does rest after all, though the request got no answer. That fulfils the note, so
  // the next START_PROCESS is somebody's wish to go on and must not call end again.
  report('PAUSE_PROCESS', 'T1');
  await pass(3000);
  report('START_PROCESS', 'T1');
  await pass(3000);
  expect(end).toHaveBeenCalledOnce();
});

test('the late answer to a stop from before the job does not count for the lost cancel of the job', async () => {
  const lost = () => sleep(5000).then(() => Promise.reject(new Error('timeout')));
  // The first stop is answered after 4 seconds, the second at once, and every later one fails
  // after 5.
  const answers = [() => sleep(4000), async () => undefined];
  const { delivery, heard, order, pass, report } = createMachine({ stop: () => (answers.shift() ?? lost)() });
  const taps = [delivery.cancel(), delivery.cancel()];
  // No time passes here, so the second answer alone completes both taps. The first answer is still
  // outstanding and arrives during the cancel of T1, where it must not be taken for a
  // confirmation.
  await Promise.all(taps);
  order('T1').answer();
  await pass();
  report('START_PROCESS', 'T1');
  const cancelled = settled(delivery.cancel());
  await pass(20_000);
  expect(await cancelled).toMatch('may still');
  heard.length = 0;
  await pass(20_000);
  expect(heard).toContain('stop');
});

test.each(['BEFORE_START', 'PAUSE_PROCESS'])(
  'a job at %s can be started, though the cancelled one before it has no answer yet',
  async (word) => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    order();
    await pass();
    const cancelled = settled(delivery.cancel());
    // After 12 seconds machine-halts gives up on the answer for T1 and notes the order, to be
    // halted when it is seen. That note causes the stop at the end of this test.
    await pass(12_000);
    expect(await cancelled).toMatch('may still start');
    const next = order('T2');
    // settleLastStop holds back T2 for at most 15 seconds. Another stop for the open T1 may use up
    // 12 of them, so T2 has gone out by now.
    await pass(15_000);
    next.answer();
    await next.ended;
    report(word, 'T2');
    heard.length = 0;
    const started = settled(delivery.start(hear('start')));
    await pass(15_000);
    expect(await started).toBe('done');
    expect(heard).toEqual(['start']);
    // It is still on its way.
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['start', 'stop']);
  },
);

test('a cancelled job that a slow phone has sent after the next one is stopped before that is started', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  // T1 is complete only after 3 seconds and never gets an answer. T2 goes out before that, because
  // settleLastStop looks only at withdrawn orders that are whole.
  const sendSlowly = async (noteWhole: () => void) => {
    await sleep(3000);
    noteWhole();
    return never();
  };
  void settled(delivery.transferJob(delivery.beginJob(), 'T1', sendSlowly));
  await pass();
  const next = order('T2');
  await pass(2000);
  next.answer();
  await next.ended;
  // Of what it has got since it tells nothing.
  report('BEFORE_START', 'T2');
  // T1 is complete by now, unannounced, and may have taken the place of T2. A start sent without a
  // stop before it could set off the cancelled job.
  await pass(2000);
  void settled(delivery.start(hear('start')));
  await pass(15_000);
  expect(heard.slice(0, 2)).toEqual(['T2', 'stop']);
});

test.each([
  ['a job', 'START_PROCESS', 'T1'],
  ['a frame', 'FRAME_WORKING', ''],
])(
  'a cancel while the machine rests after %s does not stop the next job, also without its name',
  async (_, state, taskId) => {
    const { delivery, ext, heard, order, pass, report } = createMachine();
    ext.deviceInfo = { connected: true };
    report(state, taskId);
    report('IDLE');
    void settled(delivery.cancel());
    await pass(5000);
    order('T2').answer();
    await pass();
    heard.length = 0;
    // The cancel came when the machine had already reported its rest, so it must not be carried
    // over to T2.
    for (const name of ['T2', '']) report('START_PROCESS', name);
    await pass(3000);
    expect(heard).toEqual([]);
  },
);

test.each([
  ['for the next job, after one that was cancelled between two steps', 'START_PROCESS', 'T1', true],
  ['for another phone’s job, after a cancel while it was warming up', 'HEAT_STARTED', '', false],
])('a cancel does not stop a laser that warms up %s', async (_, state, taskId, isOwn) => {
  const { delivery, ext, heard, pass, report } = createMachine({ stop: () => sleep(400) });
  Object.assign(ext, { isWarmingAhead: true });
  report(state, taskId);
  const cancelled = delivery.cancel();
  // The stop takes 400 ms, so this rest is reported while the cancel is still under way.
  report('IDLE');
  await pass(3000);
  await cancelled;
  heard.length = 0;
  // The next job has only been begun, not sent. The warm-up reported below must not be taken for a
  // further step of the cancelled one.
  if (isOwn) delivery.beginJob();
  report('HEAT_STARTED');
  await pass(3000);
  expect(heard).toEqual([]);
});

// At 18,900 ms the pause is just short of the 20,000 after which the table above expects a job of
// the same name to be left alone.
test.each([
  ['answers', 1000],
  ['answers', 18_900],
  ['refuses', 18_900],
  ['answers', 18_900, 'HEAT_STARTED'],
])(
  'a cancelled job is stopped, though its machine rests unnoticed, %s the stop, and goes on after %i ms',
  async (how, ms, told = 'START_PROCESS') => {
    let state = 'START_PROCESS';
    const askState = async () => report(state, 'T1');
    const { delivery, pass, report } = createMachine({
      // A stop has an effect only while the job runs. During the rest it is answered or refused
      // but changes nothing, so neither reply proves that the job is over.
      async stop() {
        if (state === 'START_PROCESS') state = 'CANCEL_PROCESS';
        else if (how === 'refuses') throw refusal;
      },
      isStopped: () => askState().then(() => state !== 'START_PROCESS'),
      askState,
    });
    report(told, 'T1');
    // Changed without a report: the phone still believes what it was told last, until askState
    // reports the rest.
    state = 'IDLE';
    const cancelled = settled(delivery.cancel());
    await pass(ms);
    state = 'START_PROCESS';
    await pass(6000);
    // The second value is the one that counts: a cancel could end as done during the rest while
    // the job burns on later.
    expect([await cancelled, state]).toEqual(['done', 'CANCEL_PROCESS']);
  },
);
