/*
 * Checks which starts and pauses reach the machine when taps overlap, answers are late or lost,
 * and the job on the machine changes. `report` plays the states that the machine tells, `hear`
 * notes a request in `heard` under its name, and `settled` turns the end of a promise into a text
 * to compare. The order of reports and calls is what each test is about, so moving a line changes
 * the case. Where `heard` is emptied halfway, only the requests after that point matter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { createMachine, never, refusal, settled } from './fake-machine';
import { isSeenToPause } from './seen-end';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The last column counts the pauses sent once the machine goes on. An earlier start may still take
// effect in the first two rows. In the third it has already done so, and going on again can only
// come from the button.
test.each([
  ['goes on only after the pause is paused again', 'PAUSE_PROCESS', [], 1],
  ['was told to go on before the pause is paused again', 'START_PROCESS', ['PAUSE_PROCESS'], 1],
  [
    'had gone on before its lid was opened can be continued by its button',
    'PAUSE_PROCESS',
    ['START_PROCESS', 'PAUSE_PROCESS'],
    0,
  ],
])('a machine that %s', async (_, before, told, pauses) => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report(before, 'T1');
  // This pause never gets an answer. In the second row only the later report of PAUSE_PROCESS can
  // settle it.
  ext.apis = { pause: never } as never;
  const pausing = before === 'START_PROCESS' && delivery.pause();
  ext.apis = { pause: hear('pause') } as never;
  await delivery.start(hear('start'));
  for (const state of told) report(state, 'T1');
  // False in the rows that begin paused, where there is nothing to wait for.
  await pausing;
  await delivery.pause();
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(Array(pauses).fill('pause'));
});

const refuse = () => Promise.reject(refusal);
/**
 * Fails only after 5000 ms, the time that the test lets pass, so the refusal of the next attempt
 * falls into the same wait.
 */
const lose = () => sleep(5000).then(() => Promise.reject(new Error('timeout')));

test.each([
  ['refused the pause', [refuse], 'refused'],
  ['lost the pause, and refused the next one', [lose, refuse], 'it may still start'],
])(
  'a job that begins only after its pause is paused all the same, though the machine has %s',
  async (...row) => {
    const [, answers, told] = row;
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    report('BEFORE_START', 'T1');
    await delivery.start(hear('start'));
    // Each attempt takes the next answer, so the second row needs exactly one repetition.
    ext.apis = { pause: () => answers.shift()!() } as never;
    const paused = settled(delivery.pause());
    await pass(5000);
    // After a lost pause, a later refusal doesn't settle the matter, so the text is a warning and
    // not just 'refused'.
    expect(await paused).toMatch(told);
    ext.apis = { pause: hear('pause') } as never;
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['start', 'pause']);
  },
);

test('a pause that fails at once, as the phone changes its network, is sent again', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  // The rejection replaces `hear` for the first call, so the failed attempt leaves no trace in
  // `heard`.
  const pause = vi.fn(hear('pause')).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  ext.apis = { pause } as never;
  const paused = settled(delivery.pause());
  await pass(1500);
  expect([await paused, heard]).toEqual(['done', ['pause']]);
});

test('a pause that a busy machine confirms and forgets is sent again', async () => {
  // The question answers nothing, so only a report can show that the machine has paused. `ext` is
  // declared below, which works because this runs later.
  const isPaused = () => isSeenToPause(ext, false, async () => undefined);
  const { ext, delivery, heard, hear, pass, report } = createMachine({ isPaused });
  report('START_PROCESS', 'T1');
  const obey = async () => report('PAUSE_PROCESS', 'T1');
  // The first call is confirmed without any report, as by a machine that forgets it. The second
  // one also reports the pause.
  const pause = vi.fn(hear('pause', obey)).mockImplementationOnce(hear('forgotten pause'));
  ext.apis = { pause } as never;
  const paused = settled(delivery.pause());
  // The whole limit of `isSeenToPause`. Only when it is over does the first pause count as not
  // obeyed.
  await pass(10_000);
  expect([await paused, heard]).toEqual(['done', ['forgotten pause', 'pause']]);
});

test('a pause after a tap to continue is not confirmed by the pause before that tap', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  ext.apis = { pause: hear('pause', never) } as never;
  const first = delivery.pause();
  let answer = () => {};
  // The start stays unanswered until `answer` is called, so it can still take effect after the
  // pause that is reported below.
  const started = settled(delivery.start(hear('start', () => new Promise<void>((done) => (answer = done)))));
  await pass();
  const onPaused = vi.fn();
  const second = delivery.pause().then(onPaused);
  ext.apis = { pause: hear('pause again') } as never;
  // Confirms the first pause only. The second was asked for after the tap to continue, and the
  // machine may yet obey that tap.
  report('PAUSE_PROCESS', 'T1');
  await first;
  await pass();
  expect(onPaused).not.toHaveBeenCalled();
  answer();
  await Promise.all([started, second]);
  expect(heard.at(-1)).toBe('pause again');
});

test('two taps on start are one order, and a refused start of a job that already runs has succeeded', async () => {
  const { delivery, heard, hear, report } = createMachine();
  // Both taps come before any answer, so they share one request. The second 'start' in `heard` is
  // from the refused one below.
  await Promise.all([delivery.start(hear('start')), delivery.start(hear('start'))]);
  report('START_PROCESS', 'T1');
  // Would throw if the refusal came through. As the machine already reports that it works, the
  // start has reached its aim.
  await delivery.start(hear('start', () => Promise.reject(refusal)));
  expect(heard).toEqual(['start', 'start']);
});

test('a tap to continue after a pause reaches the machine, though the start before it is still unanswered', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('BEFORE_START', 'T1');
  const start = () => settled(delivery.start(hear('start', () => sleep(2000))));
  const first = start();
  await pass(500);
  report('START_PROCESS', 'T1');
  const paused = settled(delivery.pause());
  report('PAUSE_PROCESS', 'T1');
  // At 500 ms the first start still waits for its answer, due at 2000. The pause in between makes
  // this a new wish and not a second tap on the same one.
  const second = start();
  await pass(5000);
  expect(await Promise.all([first, paused, second])).toEqual(['done', 'done', 'done']);
  expect(heard.at(-1)).toBe('start');
});

test('a tap on start after a cancel is a new one, though the start before it is still unanswered', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('PAUSE_PROCESS', 'T1');
  const start = () => settled(delivery.start(hear('start', () => sleep(2000))));
  const first = start();
  await pass(500);
  // The entries are evaluated from left to right, so the cancel comes before the second start. It
  // takes back the first start only.
  const taps = [first, settled(delivery.cancel()), start()];
  await pass(5000);
  expect(await Promise.all(taps)).toEqual(['the job was cancelled', 'done', 'done']);
  expect(heard.at(-1)).toBe('start');
});

test('through the cloud alone a paused job goes on, but one that waits is not started', async () => {
  const { ext, delivery, heard, hear, report } = createMachine({ cloudStop: never });
  // Leaves the cloud as the only road. It may carry a tap to continue, but not the first start of
  // a job that waits.
  Object.assign(ext.connector!, { isLocalConnected: false });
  const start = () => settled(delivery.start(hear('start')));
  report('BEFORE_START', 'T1');
  expect([await start(), heard]).toEqual(['cloud only connection not supported', []]);
  report('PAUSE_PROCESS', 'T1');
  expect([await start(), heard]).toEqual(['done', ['start']]);
});

test.each<[string, (machine: ReturnType<typeof createMachine>) => unknown]>([
  ['a cancel', ({ delivery }) => delivery.cancel()],
  ['a stop of the machine', ({ delivery }) => delivery.endWithMachine()],
  ['a sleep of the phone', () => sleepPhone(20)],
])('%s drops a tap to continue that waits for the answer to the start before it', async (_, end) => {
  const machine = createMachine();
  const { delivery, heard, hear, pass, report } = machine;
  report('START_PROCESS', 'T1');
  const start = () => settled(delivery.start(hear('start', () => sleep(2000))));
  void start();
  await pass(500);
  void settled(delivery.pause());
  await pass(500);
  report('PAUSE_PROCESS', 'T1');
  // This tap, at 1000 ms, has to wait for the first start, whose answer is due at 2000. So there
  // is still time to drop it.
  const second = start();
  // Not awaited, because its answer may need the clock to move on first.
  void end(machine);
  await pass(5000);
  expect(await second).toMatch(/cancelled|asleep/);
  // The one start is the first. The second tap was never sent.
  expect(heard.filter((name) => name === 'start')).toHaveLength(1);
});

test('a pause takes back a start that still waits for the answer to its job', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const job = order();
  report('BEFORE_START', 'T1');
  const started = settled(delivery.start(hear('start')));
  await pass();
  // The start has not left yet, as it waits for the answer to the order. The pause must withdraw
  // it before that answer comes in the next line.
  const paused = settled(delivery.pause());
  job.answer();
  await pass(5000);
  expect(await Promise.all([started, paused])).toEqual(['the job is over', 'done']);
  expect(heard).not.toContain('start');
});

test('a job that goes on after a pause, because of a start from before it, is paused again', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  const started = settled(delivery.start(hear('start', () => sleep(1000))));
  await pass();
  const paused = settled(delivery.pause());
  // The pause is reported while the start is still on its way, so the machine may obey the start
  // after the pause.
  report('PAUSE_PROCESS', 'T1');
  await pass(1000);
  expect(await Promise.all([started, paused])).toEqual(['done', 'done']);
  heard.length = 0;
  report('START_PROCESS', 'T1');
  // Nothing is awaited after the report, so the pause has to go out within the handling of the
  // report itself.
  expect(heard).toEqual(['pause']);
});

test.each([
  ['begins', 'BEFORE_START'],
  ['goes on, after an unreported rest,', 'START_PROCESS'],
])('a job that %s right before the machine refuses its pause is paused', async (_, before) => {
  // The first attempt is refused in the same moment as the job begins to work. The refusal fitted
  // the state before, so the pause has to be tried again.
  const pauses = [
    async () => {
      report('START_PROCESS', 'T1');
      throw refusal;
    },
    async () => report('PAUSE_PROCESS', 'T1'),
  ];
  const { ext, delivery, report } = createMachine();
  ext.apis = { pause: () => pauses.shift()!() } as never;
  report(before, 'T1');
  expect(await settled(delivery.pause())).toBe('done');
});

test('a refused pause also holds a started job that the machine has named only after the start', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  // No task has been reported yet, so the start can't be tied to T1 until the report in the next
  // line.
  await delivery.start(hear('start'));
  report('BEFORE_START', 'T1');
  ext.apis = { pause: refuse } as never;
  // The refusal is told to the user, but the wish stays: the job is paused as soon as it works.
  expect(await settled(delivery.pause())).toBe('refused');
  ext.apis = { pause: hear('pause') } as never;
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['start', 'pause']);
});

test.each(['cancel', 'pause'] as const)(
  'a %s during the checks of a start keeps the start from the machine',
  async (halt) => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('PAUSE_PROCESS', 'T1');
    const started = settled(delivery.start(hear('start'), { taskId: 'T1', check: () => sleep(300) }));
    await pass(100);
    expect(await settled(delivery[halt]())).toBe('done');
    // Brings the clock to 400 ms, past the end of the check at 300. A start that had survived the
    // halt would go out by then.
    await pass(300);
    expect(await started).toBe('the job was cancelled');
    expect(heard).not.toContain('start');
  },
);

test('a pause of a frame also drops the job that is still being checked meanwhile', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  // The order is noted before the pause, as it would be while the job is still being checked.
  const ordered = ext.orders.begin('job');
  expect(await settled(delivery.pause())).toBe('done');
  // Hands over the order from before the pause, which the pause has cancelled. Being async, `send`
  // also turns a throw of `beginJob` into a rejection that `settled` can read.
  const send = async () => delivery.orderJob(delivery.beginJob(ordered), 'T1', hear('T1'));
  expect(await settled(send())).toBe('the job was cancelled');
  expect(heard).toEqual(['pause']);
});

test('a start is refused when the machine has another job than the one that the user is shown', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  const start = () => settled(delivery.start(hear('start'), { taskId: 'T1' }));
  const configs: { taskId?: string } = { taskId: 'T2' };
  Object.assign(ext.apis!, { getConfigs: async () => configs });
  report('BEFORE_START', 'T2');
  expect(await start()).toBe('the machine has another job by now');
  // The machine now names no task when it is asked, so its last report decides. That is T2 here,
  // and T1 further down.
  configs.taskId = undefined;
  expect(await start()).toBe('the machine has another job by now');
  report('BEFORE_START', 'T1');
  expect(await start()).toBe('done');
  expect(heard).toEqual(['start']);
});

test.each<[string, (machine: ReturnType<typeof createMachine>) => void]>([
  [
    'that it has ended',
    ({ report }) => {
      report('START_PROCESS', 'T1');
      report('FINISH_PROCESS');
    },
  ],
  ['from before the start of the app', ({ ext }) => void Object.assign(ext.deviceInfo, { taskId: 'T1' })],
])('a new job can be started though the machine still names the one %s', async (_, begin) => {
  const machine = createMachine();
  const { ext, delivery, heard, hear, order, pass } = machine;
  // The machine goes on naming the old job when it is asked, even after T2 was sent. That must not
  // pass for a job of somebody else.
  Object.assign(ext.apis!, { getConfigs: async () => ({ taskId: 'T1' }) });
  begin(machine);
  order('T2').answer();
  await pass();
  expect(await settled(delivery.start(hear('start')))).toBe('done');
  expect(heard).toEqual(['T2', 'start']);
});

test.each(['checked', 'asked for'])(
  'a start is refused when another job takes the place of the one that is being %s',
  async (moment) => {
    const { ext, delivery, heard, hear, report } = createMachine();
    report('BEFORE_START', 'T1');
    // Puts T2 in place of T1 at one of two moments, during the check or while the machine is being
    // asked.
    const replaceAt = (now: string) => now === moment && report('BEFORE_START', 'T2');
    const getConfigs = async () => {
      replaceAt('asked for');
      // Already outdated in the row 'asked for', as T2 was reported just before. The start must be
      // compared with the newest report and not only with this answer.
      return { taskId: 'T1' };
    };
    Object.assign(ext.apis!, { getConfigs });
    const check = async () => void replaceAt('checked');
    expect(await settled(delivery.start(hear('start'), { taskId: 'T1', check }))).toBe(
      'the machine has another job by now',
    );
    expect(heard).toEqual([]);
  },
);

test('after its job was ended elsewhere, a phone can start the next one as soon as its user has seen that', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine();
  const start = () => settled(delivery.start(hear('start')));
  // The job that the app shows to its user, which stays T1 here.
  Object.defineProperty(ext, 'job', { value: { state: { taskId: 'T1' } } });
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  report('CANCEL_PROCESS', 'T1');
  report('BEFORE_START', 'T2');
  expect(await start()).toBe('the machine has another job by now');
  // Right after the change a tap may still be meant for T1. Three seconds later the same tap
  // counts for T2.
  await pass(3000);
  expect(await start()).toBe('done');
  expect(heard).toEqual(['T1', 'start']);
});

test('after its job has ended unseen, a phone can let the paused job of another one go on', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  // The end falls into the time without a connection, so the phone sees only the rest after it.
  for (const state of ['START_PROCESS', 'DISCONNECT', 'IDLE']) report(state, 'T1');
  // After such a long rest T1 counts as over, and the job that is reported next may be continued
  // though this phone has not sent it.
  await pass(20_000);
  report('PAUSE_PROCESS', 'T2');
  expect(await settled(delivery.start(hear('start')))).toBe('done');
  expect(heard).toEqual(['T1', 'start']);
});

test('after its job has gone on behind a long rest, a phone starts no job that another one has sent since', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  for (const state of ['START_PROCESS', 'IDLE']) report(state, 'T1');
  // The rest is long here too, but then T1 itself is reported again. So it was not over, and T2 is
  // a job that this phone doesn't know.
  await pass(25_000);
  report('PAUSE_PROCESS', 'T1');
  report('BEFORE_START', 'T2');
  expect(await settled(delivery.start(hear('start')))).toMatch('another job');
  expect(heard).toEqual(['T1']);
});

test.each(['T1', ''])(
  'after a failed upload, a start does not begin the job before it, reported as "%s"',
  async (told) => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    order('T1').answer();
    await pass();
    report('FINISH_PROCESS', told);
    // An upload that begins but never gets as far as an order. From now on a start is meant for
    // the new job and no longer for T1.
    delivery.beginJob();
    expect(await settled(delivery.start(hear('start'), { taskId: 'T2' }))).toBe(
      'the job has not been sent to the machine',
    );
    order('T2').answer();
    await pass();
    expect(await settled(delivery.start(hear('start'), { taskId: 'T2' }))).toBe('done');
    expect(heard).toEqual(['T1', 'T2', 'start']);
  },
);

test('after a refused upload, a start does not begin the job before it', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  const refused = order('T2');
  await pass();
  // T1 is still waiting on the machine. A start for T2 must not set it off, while a start that
  // names T1 is allowed below.
  refused.fail(refusal);
  await refused.ended;
  expect(await settled(delivery.start(hear('start'), { taskId: 'T2' }))).toBe(
    'the job has not been sent to the machine',
  );
  expect(await settled(delivery.start(hear('start'), { taskId: 'T1' }))).toBe('done');
  expect(heard).toEqual(['T1', 'T2', 'start']);
});

test('after a refused upload, a start does not begin what another phone has sent since', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine();
  const refused = order('T1');
  await pass();
  refused.fail(refusal);
  await refused.ended;
  for (const state of ['DISCONNECT', 'IDLE']) report(state);
  // Not even a long rest lifts the block after a refused upload. T2 comes from another phone, and
  // the user's own job was never sent.
  await pass(25_000);
  Object.defineProperty(ext, 'job', { value: { state: { taskId: 'T2' } } });
  report('BEFORE_START', 'T2');
  expect(await settled(delivery.start(hear('start')))).toBe('the job has not been sent to the machine');
  expect(heard).toEqual(['T1']);
});

test('a refused job is stopped, and does not wait for the machine’s button, also when it is reported late', async () => {
  const { heard, order, pass, report } = createMachine();
  const refused = order('T1');
  await pass();
  refused.fail(refusal);
  expect(await refused.ended).toBe('refused');
  // Although it refused the order, the machine reports the job as waiting. Pressing its button
  // would begin T1, so a stop is sent.
  report('BEFORE_START', 'T1');
  await pass();
  expect(heard).toEqual(['T1', 'stop']);
});

test.each([
  ['its job is replaced', false],
  ['its job is cancelled', true],
])('a pause without an answer is not sent again once %s', async (_, isCancelled) => {
  const { delivery, ext, heard, hear, order, pass, report } = createMachine();
  Object.assign(ext.apis!, { pause: hear('pause', never) });
  const job = order('T1');
  await pass();
  // In the other row the order of T1 stays unanswered, and T2 takes its place.
  if (isCancelled) job.answer();
  report('START_PROCESS', 'T1');
  void settled(delivery.pause());
  await pass(1000);
  if (isCancelled) await delivery.cancel();
  else order('T2').answer();
  await pass();
  report('START_PROCESS', 'T2');
  // Drops the first pause, which was rightly sent. Only a repetition would show up afterwards.
  heard.length = 0;
  // Long enough to notice a repetition, since the next test sees a lost pause sent again within
  // 4000 ms.
  await pass(14_000);
  expect(heard).not.toContain('pause');
});

test('a lost pause is sent again when the cancel after it was refused', async () => {
  const { delivery, ext, heard, hear, order, pass, report } = createMachine({ stop: refuse });
  Object.assign(ext.apis!, { pause: hear('pause', never) });
  order('T1').answer();
  await pass();
  report('START_PROCESS', 'T1');
  void settled(delivery.pause());
  await pass(1000);
  // The refused cancel leaves T1 running, so the pause before it is still wanted.
  expect(await settled(delivery.cancel())).toBe('refused');
  await pass(3000);
  expect(heard).toEqual(['T1', 'pause', 'stop', 'pause']);
});

test('a pause during a cancel is sent at once, and again when the machine refuses to stop the job', async () => {
  // The first stop is confirmed after 500 ms. Each later one is refused, as the list is empty by
  // then.
  const answers = [() => sleep(500)];
  const { delivery, heard, order, pass, report } = createMachine({
    stop: () => (answers.shift() ?? refuse)(),
  });
  const job = order('T1');
  await pass();
  void settled(delivery.cancel());
  await pass();
  void settled(delivery.pause());
  await pass();
  expect(heard).toEqual(['T1', 'stop', 'pause']);
  await pass(500);
  report('START_PROCESS', 'T1');
  job.answer();
  await pass();
  // Skips the three requests checked above, so this pause must have been sent after the machine
  // refused to stop.
  expect(heard.slice(3)).toContain('pause');
});

test('a pause does not hold the next job when its own job was cancelled and is answered late', async () => {
  const { delivery, heard, order, pass, report } = createMachine();
  const job = order('T1');
  await pass();
  report('START_PROCESS', 'T1');
  void settled(delivery.pause());
  await pass(1000);
  expect(await settled(delivery.cancel())).toBe('done');
  order('T2').answer();
  await pass();
  report('START_PROCESS', 'T2');
  // The answer for T1 comes while T2 is working. It must not revive the pause that was meant for
  // T1.
  job.answer();
  await pass(14_000);
  expect(heard).toEqual(['T1', 'pause', 'stop', 'T2']);
});

test('the late end of an old job does not drop the pause of the next one', async () => {
  const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
  order('T1').answer();
  await pass();
  expect(await settled(delivery.cancel())).toBe('done');
  const next = order('T2');
  await pass();
  void settled(delivery.pause());
  await pass();
  // A late sign of the cancelled job. It must neither use up nor drop the pause that is meant for
  // T2.
  report('START_PROCESS', 'T1');
  await pass();
  heard.length = 0;
  next.answer();
  report('START_PROCESS', 'T2');
  await pass();
  expect(heard).toEqual(['pause']);
});

test.each([500, 8000])(
  'a pause between two steps holds the job when its next step begins, %i ms later',
  async (ms) => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('START_PROCESS', 'T1');
    // A rest between two reports of work on the same task, as between two steps of one job.
    report('IDLE');
    const paused = settled(delivery.pause());
    await pass(ms);
    // Removes the pause that was sent during the rest, so the one in the final list was sent when
    // the next step began.
    heard.length = 0;
    report('START_PROCESS', 'T1');
    report('PAUSE_PROCESS', 'T1');
    await pass(1000);
    expect(await paused).toBe('done');
    await delivery.start(hear('start'));
    // The user has continued the job, so this time the same report must not bring another pause.
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toEqual(['pause', 'start']);
  },
);

test.each([
  [500, 'done'],
  [5000, 'refused'],
])(
  'a pause that the machine refuses between two steps holds the job at its next step, %i ms later',
  async (ms, told) => {
    const isPaused = async () => ext.deviceInfo.currentStatus === 'PAUSE_PROCESS';
    const { ext, delivery, heard, hear, pass, report } = createMachine({ isPaused });
    // Taken from the end by `pop`: the first pause is refused, the second is obeyed.
    const answers = [async () => report('PAUSE_PROCESS', 'T1'), refuse];
    Object.assign(ext.apis!, { pause: hear('pause', async () => answers.pop()?.()) });
    report('START_PROCESS', 'T1');
    report('IDLE');
    const paused = settled(delivery.pause());
    await pass(ms);
    report('START_PROCESS', 'T1');
    await pass(1000);
    // After 500 ms the caller is still waiting and hears that the pause has worked. After 5000 the
    // refusal has already been told, yet the job is held all the same.
    expect([await paused, heard]).toEqual([told, ['pause', 'pause']]);
  },
);

test('a job that was paused between two steps can be continued by the machine’s button', async () => {
  const { delivery, heard, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  report('IDLE');
  void settled(delivery.pause());
  await pass(500);
  // The pause has now been obeyed and is used up. When the job goes on a minute later, that comes
  // from the button and is left alone.
  report('PAUSE_PROCESS', 'T1');
  await pass(60_000);
  report('START_PROCESS', 'T1');
  await pass(5000);
  expect(heard).toEqual(['pause']);
});

test.each([
  ['answered late', 1000, 'T1'],
  ['answered by a machine that names no task as it rests', 0, ''],
])(
  'a pause between two steps, %s, does not hold a job that was continued since',
  async (_, ms, taskAtRest) => {
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    // In the first row the answer comes at 1000 ms, after the tap to continue at 500. It must not
    // bring the pause back.
    Object.assign(ext.apis!, { pause: hear('pause', () => sleep(ms)) });
    report('START_PROCESS', 'T1');
    // In the second row the rest names no task, so the pause can't be tied to T1 by its name.
    report('IDLE', taskAtRest);
    void settled(delivery.pause());
    await pass(500);
    await delivery.start(hear('start'));
    await pass(3000);
    report('START_PROCESS', 'T1');
    await pass(5000);
    expect(heard).toEqual(['pause', 'start']);
  },
);

test('a start that belongs to an upload is taken back when the next upload replaces that', async () => {
  const { delivery, heard, hear, pass } = createMachine();
  const start = hear('start', () => sleep(5000));
  // Ties the start to this upload. The machine answers only after 5000 ms, so the start is still
  // open when the next upload begins.
  const started = settled(delivery.start(start, { taskId: '', upload: delivery.beginJob() }));
  await pass();
  delivery.beginJob();
  await pass(20_000);
  // The start had already been sent and may take effect, so giving it up is not enough: the
  // machine has to be stopped.
  expect(heard).toContain('stop');
  expect(await started).toMatch('replaced');
});
