/*
 * Runs job delivery against a fake machine and checks which frames get stopped and which jobs are
 * left alone. A test orders frames and jobs, lets the machine report states, and then compares
 * either the list of what the machine was told or what delivery.frames says about the frame.
 * Orders, answers, reports and the clock are moved separately, so a report can come before, during
 * or after the answer to an order. The sequence of calls is therefore the situation under test,
 * and moving a report by one line describes another one. Several tests empty the list before the
 * decisive step, so that the expected list holds just what that step caused.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { createMachine, refusal, settled } from './fake-machine';
import { isSeenToEnd } from './seen-end';

// Waits of up to 60 s cost no real time, as pass moves the clock. Without a number, pass moves it
// by nothing but still lets pending promise callbacks run, which is why it stands between an order
// and the next report.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a cancel during the end of a frame is sent again later when neither gets an answer', async () => {
  let isSilent = true;
  // Fails after 5 s like a request without an answer. The flag is read at the call, so the same
  // machine can answer later.
  const stop = async () => {
    if (isSilent) await sleep(5000).then(() => Promise.reject(new Error('timeout')));
  };
  const { delivery, heard, pass, report } = createMachine({ stop });
  report('BEFORE_START', 'T1');
  // Both ends start in the same turn, so the cancel comes while room is being made. settled turns
  // a failure into its message, so Promise.all waits for both instead of rejecting at the first.
  const ends = Promise.all([delivery.makeRoomForFrame(), delivery.cancel()].map(settled));
  await pass(10_000);
  expect(await ends).toEqual([
    expect.stringMatching('may still start'),
    expect.stringMatching('may still start'),
  ]);
  isSilent = false;
  // Emptied in place, as the machine keeps writing to this same array.
  heard.length = 0;
  await pass(10_000);
  // Two ends have failed, but one stop serves both.
  expect(heard).toEqual(['stop']);
});

test.each([
  ['', 0],
  ['of a frame that was changed long before', 1],
])(
  'after a lost cancel%s, a running frame is stopped as soon as the machine reports it',
  async (_, changes) => {
    let stop = () => Promise.reject(new Error('timeout'));
    // The wrapper looks the variable up at each call. If stop were passed itself, the machine
    // would keep the failing one after the replacement below.
    const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    ext.deviceInfo = { connected: true };
    await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
    report('FRAME_WORKING');
    // This change is noted while the frame is at work, thus as in place. Such a frame may still
    // run even when its time to be taken up has passed.
    if (changes > 0) await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
    await pass(changes * 40_000);
    const cancelled = settled(delivery.cancel());
    // The link is lost while the cancel is still open, so the report that follows is the first
    // sign that the frame has outlived it.
    report('DISCONNECT');
    expect(await cancelled).not.toBe('done');
    stop = async () => ({}) as never;
    heard.length = 0;
    report('FRAME_WORKING');
    await pass();
    expect(heard).toEqual(['stop']);
  },
);

test('cancelled focus marks are stopped also when the machine begins them after a later frame', async () => {
  const { delivery, heard, hear, order, report } = createMachine({ isStopped: async () => true });
  // Focus marks are a job with an empty task id, so they appear in the list as an empty name and
  // the machine's later report names no task.
  const marks = order('');
  marks.answer();
  await marks.ended;
  await delivery.cancel();
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  report('IDLE');
  heard.length = 0;
  report('START_PROCESS');
  // There is no pass before this, so the stop has to go out while the report is being handled.
  expect(heard).toEqual(['stop']);
});

test('when a frame is changed before it has begun, both of its runs count as this phone’s, but no later one', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  for (const _ of ['first', 'changed'])
    await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  // The second frame is noted while the first is still due, so it starts with ahead at 1. The
  // first FRAME_WORKING marks it as seen, and the first CANCEL_PROCESS only lowers ahead to 0 and
  // clears that mark. The second pair marks it again and then drops it, so the fifth report finds
  // no frame.
  const known = ['FRAME_WORKING', 'CANCEL_PROCESS', 'FRAME_WORKING', 'CANCEL_PROCESS', 'FRAME_WORKING'].map(
    (word) => {
      report(word);
      return delivery.frames.isAtWork;
    },
  );
  expect(known).toEqual([true, false, true, false, false]);
});

test('after a moment of idleness a frame still counts as this phone’s, but a job without a name does not', async () => {
  const { delivery, report } = createMachine({ framesAsJob: true });
  await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  // IDLE puts the frame to rest with BEFORE_START as its last stage. The same state without a task
  // brings it back. START_PROCESS differs from that stage, so it is taken for somebody else's job
  // and the frame is given up.
  const known = ['BEFORE_START', 'IDLE', 'BEFORE_START', 'START_PROCESS'].map((word) => {
    report(word);
    return delivery.frames.isAtWork;
  });
  expect(known).toEqual([true, false, true, false]);
});

test.each([
  { word: 'FRAME_WORKING', framesAsJob: false },
  { word: 'BEFORE_START', framesAsJob: true },
])(
  'a frame reported as $word may still run while another phone’s job waits, but not once that has begun',
  async (told) => {
    // The whole row is passed on; createMachine takes framesAsJob from it and ignores word.
    const { ext, delivery, report } = createMachine(told);
    ext.deviceInfo = { connected: true };
    await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
    report(told.word);
    report('AUTOFOCUS');
    report('BEFORE_START', 'of another phone');
    expect(delivery.frames.mayRun).toBe(true);
    // The end of the frame is never reported here. A job with a task that has begun stands in for
    // it, while one that still waits for its button proves nothing yet.
    report('START_PROCESS', 'of another phone');
    expect(delivery.frames.mayRun).toBe(false);
  },
);

test('a frame that is changed while it runs stays this phone’s, though the machine does not report the change', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  const frame = () => delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  await frame();
  report('FRAME_WORKING');
  // Each change is noted while its forerunner is at work, so it counts as at work through
  // isInPlace, before a report has marked it as seen.
  for (const _ of ['changed', 'changed again']) {
    await frame();
    expect(delivery.frames.isAtWork).toBe(true);
  }
  // The state is still FRAME_WORKING, so following this update marks the changed frame as seen. A
  // seen frame is dropped at CANCEL_PROCESS; an unseen one would only lose isInPlace and would
  // then claim the next FRAME_WORKING as its own.
  ext.updateDeviceInfo({ name: 'told meanwhile' });
  report('CANCEL_PROCESS');
  report('FRAME_WORKING');
  expect(delivery.frames.isAtWork).toBe(false);
});

test('after a refused change a frame is still this phone’s, unless it has ended meanwhile', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  const change = (meanwhile?: string) =>
    delivery.orderFrame(delivery.beginFrame(), async () => {
      // Reported before the refusal, so it reaches the watch while the change is the noted frame,
      // although it is about the frame before.
      if (meanwhile) report(meanwhile);
      throw refusal;
    });
  await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  // The report marks the change as seen, and the refusal hands that mark back to the first frame.
  // That is why the first frame is at work below without a further report.
  expect(await settled(change('FRAME_WORKING'))).toBe('refused');
  expect(await settled(change())).toBe('refused');
  expect(delivery.frames).toMatchObject({ isAtWork: true, isOver: false });
  // The end comes while the change is noted. The refusal then must not bring the former frame
  // back, or it would seem to run for good.
  expect(await settled(change('CANCEL_PROCESS'))).toBe('refused');
  expect(delivery.frames).toMatchObject({ isDue: false, isOver: true });
});

test.each([0, 500])(
  'a frame that takes %i ms to be sent, and begins only after it has given way to a job, is stopped',
  async (ms) => {
    const { ext, delivery, heard, pass, report } = createMachine();
    ext.deviceInfo = { connected: true };
    const send = async (noteWhole: () => void) => {
      await sleep(ms);
      noteWhole();
    };
    // Not awaited, so that the job can begin during the transfer. With 500 ms the file is still on
    // its way at that moment, and the later pass lets it finish.
    void settled(delivery.transferFrame(delivery.beginFrame(), send));
    await pass();
    // Beginning a job is enough to make the frame give way; no job is sent, so the stop below can
    // only concern the frame.
    delivery.beginJob();
    await pass(ms);
    report('FRAME_WORKING');
    await pass();
    expect(heard).toEqual(['stop']);
  },
);

test('a job is not stopped when the machine reports the frame before it late', async () => {
  const { ext, delivery, heard, hear, order, report } = createMachine();
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  job.answer();
  await job.ended;
  // The job is already confirmed, and a stop names no task, so one meant for the frame could end
  // the job.
  report('FRAME_WORKING');
  expect(heard).toEqual(['frame', 'T1']);
});

test.each([
  ['goes on if its frame was stopped before', true],
  ['is stopped if the frame may still run', false],
])('ending the frame once more: a job that the machine reports late %s', async (_, wasStopped) => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine();
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  // The machine reports nothing after this stop, so its state is FRAME_WORKING in both cases. Only
  // the confirmed stop tells them apart.
  if (wasStopped) await delivery.stopFrame();
  order();
  await pass();
  await delivery.stopFrame();
  expect(heard).toEqual(['frame', ...(wasStopped ? ['stop', 'T1'] : ['T1', 'stop'])]);
});

test('a job that the machine names only after a sleep of the phone is not stopped as the frame before it', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine({ framesAsJob: true });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  await pass();
  // With framesAsJob a waiting job without a task looks exactly like a frame, though this may
  // already be T1.
  report('BEFORE_START');
  job.answer();
  await job.ended;
  sleepPhone(5);
  await pass();
  report('BEFORE_START', 'T1');
  // Leaves time for a stop that would be sent with a delay.
  await pass(5000);
  expect(heard).toEqual(['frame', 'T1']);
});

test('nor is one that begins before the machine names it', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine({ framesAsJob: true });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  order();
  await pass();
  report('BEFORE_START');
  // Here the job even begins unnamed, and its name follows 500 ms later. Until then it must not be
  // ended as the frame.
  report('START_PROCESS');
  await pass(500);
  report('START_PROCESS', 'T1');
  await pass(5000);
  expect(heard).toEqual(['frame', 'T1']);
});

test('a cancelled frame that begins late is stopped, and not the job of another phone before it', async () => {
  const isStopped = async () => true;
  const { delivery, heard, hear, pass, report } = createMachine({ framesAsJob: true, isStopped });
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  await delivery.cancel();
  report('BEFORE_START');
  // The name follows before time passes and shows that the unnamed report was not the frame. The
  // one stop in the list is that of the cancel itself.
  report('BEFORE_START', 'of another phone');
  await pass();
  expect(heard).toEqual(['frame', 'stop']);
  report('IDLE');
  // This time no name follows during the pass, so it is taken for the cancelled frame and gets a
  // stop of its own.
  report('BEFORE_START');
  await pass();
  expect(heard).toEqual(['frame', 'stop', 'stop']);
});

test('a cancel also ends the job that a slow machine begins after the frame before it', async () => {
  const isStopped = async () => true;
  const { delivery, heard, hear, order, pass, report } = createMachine({ framesAsJob: true, isStopped });
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  await pass();
  job.answer();
  await job.ended;
  await delivery.cancel();
  // The machine begins first the frame and then the job, both after the cancel. The three stops
  // are the cancel's own, one for the frame and one for T1.
  for (const taskId of ['', 'T1']) {
    report('BEFORE_START', taskId);
    await pass();
    report('IDLE');
  }
  expect(heard).toEqual(['frame', 'T1', 'stop', 'stop', 'stop']);
});

test('a cancel also ends the job that replaces the frame while the cancel is being confirmed', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine({
    isStopped: () => isSeenToEnd(ext),
  });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  await pass();
  job.answer();
  await job.ended;
  report('FRAME_WORKING');
  // Not awaited, as its confirmation depends on the reports that follow.
  const cancelled = delivery.cancel();
  await pass(500);
  // This is the end of the frame alone. T1 appears in the same moment, so the cancel must not
  // count as finished for the job too.
  report('IDLE');
  report('BEFORE_START', 'T1');
  await cancelled;
  await pass(1000);
  expect(heard).toEqual(['frame', 'T1', 'stop', 'stop']);
});

test('a job that the machine begins only after a frame was ordered in its place is stopped', async () => {
  const { delivery, ext, heard, order, pass, report } = createMachine();
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  order().answer();
  await pass();
  await delivery.makeRoomForFrame();
  // Drops what making room has sent; only the answer to the late start of T1 counts.
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(['stop']);
});

test('a frame that was changed before a slow machine began it is ended each time', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine({ isStopped: () => isSeenToEnd(ext) });
  ext.deviceInfo = { connected: true };
  for (const name of ['frame', 'changed']) await delivery.orderFrame(delivery.beginFrame(), hear(name));
  await delivery.stopFrame();
  for (const state of ['FRAME_WORKING', 'IDLE', 'FRAME_WORKING', 'IDLE']) {
    report(state);
    await pass(100);
  }
  // The first stop comes from stopFrame, the other two from the late runs of the two frames that
  // were sent.
  expect(heard).toEqual(['frame', 'changed', 'stop', 'stop', 'stop']);
  report('FRAME_WORKING');
  await pass(100);
  // Both frames have had their run, so a third one belongs to somebody else and the list stays at
  // five.
  expect(heard).toHaveLength(5);
});

test('a frame may have the name of the last job, unless that was cancelled and may go on', async () => {
  const { delivery, hear, report } = createMachine({ framesAsJob: true });
  report('START_PROCESS', 'T1');
  report('FINISH_PROCESS');
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  // The machine may keep naming its last job while it runs a frame, so the id alone doesn't make a
  // report one about the job.
  expect(delivery.isOfFrame('T1')).toBe(true);
  // From now on T1 has to count as a job again, or its return would pass for the frame and escape
  // its stop.
  delivery.stopWhenSeen('T1');
  expect(delivery.isOfFrame('T1')).toBe(false);
});

test('the phone does not wait forever for a frame that the machine never reports', async () => {
  const { delivery, hear, pass } = createMachine();
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const change = hear('frame', () => Promise.reject(refusal));
  expect(await settled(delivery.orderFrame(delivery.beginFrame(), change))).toBe('refused');
  // The refusal brings back the first frame with the age it already had, still unseen and
  // therefore still due.
  expect(delivery.frames.isDue).toBe(true);
  await pass(60_000);
  expect(delivery.frames.isDue).toBe(false);
});

test('a frame whose cancel got no answer is stopped also when the phone takes up an earlier job', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { ext, delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  expect(await settled(delivery.stopFrame())).toMatch('may still');
  // The phone turns to other work, but the end of the frame is still owed and is sent again within
  // the next 3 s.
  delivery.takeUp('T1');
  stop = async () => ({});
  heard.length = 0;
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

test('the unanswered end of a frame does not stop the next frame, also if the machine names a job', async () => {
  let failure: unknown = new Error('timeout');
  const { ext, delivery, heard, hear, pass, report } = createMachine({ stop: () => Promise.reject(failure) });
  ext.deviceInfo = { connected: true };
  // The machine names T1 although a frame runs, so the task can't tell the old frame from the next
  // one.
  report('FRAME_WORKING', 'T1');
  expect(await settled(delivery.stopFrame())).toMatch('may still');
  report('IDLE', 'T1');
  failure = refusal;
  heard.length = 0;
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING', 'T1');
  await pass(5000);
  // The one stop is the unanswered end, repeated before the new frame goes out. The machine
  // refuses it, and nothing is sent against the new frame afterwards.
  expect(heard).toEqual(['stop', 'frame']);
});

test.each([
  { state: 'START_PROCESS', framesAsJob: false },
  { state: 'BEFORE_START', framesAsJob: false },
  { state: 'BEFORE_START', framesAsJob: true },
])(
  'ending a refused frame does not stop a job that another phone has sent since: $state, $framesAsJob',
  async ({ state, framesAsJob }) => {
    const { delivery, heard, hear, report } = createMachine({ framesAsJob });
    // The order is listed before it is refused, so it appears in the list though the frame never
    // ran.
    const refuse = hear('frame', () => Promise.reject(refusal));
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), refuse))).toBe('refused');
    report(state, 'of another phone');
    // The refusal has taken the note of the frame back, so nothing is left to end and the call
    // succeeds without a stop.
    expect(await settled(delivery.stopFrame())).toBe('done');
    expect(heard).toEqual(['frame']);
  },
);

test('a frame with which the machine still names its last job can be ended for as long as it runs', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine({ framesAsJob: true });
  ext.deviceInfo = { connected: true };
  report('BEFORE_START', 'T1');
  report('CANCEL_PROCESS', 'T1');
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  // As a task is named, the fake machine's isFraming answers false. After 60 s the frame is no
  // longer due either, and yet its end must be sent.
  report('BEFORE_START', 'T1');
  await pass(60_000);
  expect(await settled(delivery.stopFrame())).toBe('done');
  expect(heard).toEqual(['frame', 'stop']);
});

test.each(
  ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'].flatMap((state) => [
    { state, frame: 'FRAME_WORKING' },
    { state, frame: 'BEFORE_START' },
  ]),
)(
  'ending a frame that is already over does not stop the job that has followed it: $state after $frame',
  async ({ state, frame }) => {
    // The reported word also chooses the kind of machine: BEFORE_START for a frame means that
    // frames look like jobs.
    const framesAsJob = frame === 'BEFORE_START';
    const { ext, delivery, heard, hear, order, report } = createMachine({ framesAsJob });
    ext.deviceInfo = { connected: true };
    await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
    report(frame);
    report('IDLE');
    const job = order();
    job.answer();
    expect(await job.ended).toBe('done');
    // When frame and job are both reported as BEFORE_START, only the task tells them apart.
    report(state, 'T1');
    expect(await settled(delivery.stopFrame())).toBe('done');
    expect(heard).toEqual(['frame', 'T1']);
  },
);

test.each([
  { wish: 'a user who ends his frame while his job is being sent keeps the job', isCancelled: false },
  { wish: 'a job that the user cancels while his frame is being ended is stopped', isCancelled: true },
])('$wish', async ({ isCancelled }) => {
  const { delivery, heard, hear, order, pass, report } = createMachine({
    // The stop is confirmed after 500 ms, so the cancel at 100 ms falls into the middle of ending
    // the frame.
    isStopped: () => sleep(500).then(() => true),
  });
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  await pass();
  const ended = settled(delivery.stopFrame());
  await pass(100);
  if (isCancelled) void settled(delivery.cancel());
  job.answer();
  await pass(5000);
  expect(await ended).toBe('done');
  heard.length = 0;
  report('BEFORE_START', 'T1');
  // Ending the frame concerns the frame alone, so T1 goes on. The cancel also covers T1, which was
  // not yet answered, and stops it as soon as it is reported.
  expect(heard).toEqual(isCancelled ? ['stop'] : []);
});

test('ending a frame that somebody else has ended stops no job of another phone, only a late change of the frame', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  ext.deviceInfo = { connected: true };
  const frame = () => delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  await frame();
  report('FRAME_WORKING');
  await frame();
  report('CANCEL_PROCESS');
  report('START_PROCESS', 'of another phone');
  expect(await settled(delivery.stopFrame())).toBe('done');
  expect(heard).toEqual(['frame', 'frame']);
  // The machine may carry out the change late.
  ext.deviceInfo = { connected: true, currentStatus: 'FRAME_WORKING' };
  // stopFrame sent nothing, but the wish to end the frame outlives that call and meets the change
  // when it appears.
  expect(heard).toEqual(['frame', 'frame', 'stop']);
});

test('ending a frame does not stop another phone’s job that has replaced a job of this phone', async () => {
  const { delivery, heard, report } = createMachine();
  report('START_PROCESS', 'of another phone');
  delivery.takeUp('T1');
  expect(await settled(delivery.stopFrame())).toBe('done');
  expect(heard).toEqual([]);
});

test('ending another phone’s frame does not stop that phone’s job, which begins before the answer', async () => {
  const { ext, delivery, heard, report } = createMachine({
    stop: async () => report('START_PROCESS', 'of another phone'),
    // Tells that the machine works, but that is the other phone's job. The end of the frame must
    // be read from the new task; a second stop would hit that job.
    isStopped: async () => false,
  });
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  expect(await settled(delivery.stopFrame())).toBe('done');
  expect(heard).toEqual(['stop']);
});

test('ending a frame also stops focus marks that are being burnt', async () => {
  const { delivery, heard, order, report } = createMachine();
  const marks = order('');
  marks.answer();
  await marks.ended;
  report('START_PROCESS');
  await delivery.stopFrame();
  expect(heard).toEqual(['', 'stop']);
});

test('a changed frame is not stopped when the frame before it is answered late', async () => {
  const { delivery, heard, hear, pass, report } = createMachine({ framesAsJob: true });
  let answer = () => {};
  const sending = new Promise<void>((resolve) => (answer = resolve));
  // Stays open until answer is called, so the changed frame is begun while its forerunner is still
  // being sent.
  const former = settled(delivery.transferFrame(delivery.beginFrame(), () => sending));
  await pass();
  const frame = delivery.orderFrame(delivery.beginFrame(), hear('changed'));
  await pass();
  answer();
  await Promise.all([former, frame]);
  report('BEFORE_START');
  await pass(5000);
  // The late answer belongs to a frame that has been replaced, so it must not lead to a stop of
  // the present one.
  expect(heard).toEqual(['changed']);
});

test.each<[string, 'stopFrame' | 'cancel', () => Promise<unknown>]>([
  ['ended, though the machine refuses that', 'stopFrame', () => Promise.reject(refusal)],
  ['ended, though the machine ignores that', 'stopFrame', async () => ({})],
  ['cancelled, though the machine refuses that', 'cancel', () => Promise.reject(refusal)],
])('a frame that rests between two rounds can be %s', async (_, end, answer) => {
  let isResting = true;
  const machine = createMachine({
    // During the rest the stop has no effect. Afterwards it reports the end at once, so
    // CANCEL_PROCESS at the end of the test proves that another stop was sent.
    stop: () => (isResting ? answer() : Promise.resolve(machine.report('CANCEL_PROCESS'))),
    // IDLE counts as stopped here, so this check alone would take the rest between two rounds for
    // the end of the frame.
    isStopped: async () => !['FRAME_WORKING'].includes(machine.ext.deviceInfo.currentStatus ?? ''),
    tellsState: true,
  });
  const { delivery, ext, pass, report } = machine;
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  report('IDLE');
  const ended = settled(delivery[end]());
  await pass(500);
  isResting = false;
  report('FRAME_WORKING');
  await pass(1000);
  expect([await ended, ext.deviceInfo.currentStatus]).toEqual(['done', 'CANCEL_PROCESS']);
});

test('a frame does not begin through the cloud when the LAN was lost after its file was sent', async () => {
  const { ext, delivery, heard, hear } = createMachine({ cloudStop: async () => ({}) });
  // The cloud stays connected, so the frame could still be sent that way; the order has to fail
  // before its request is made.
  Object.assign(ext.connector!, { isLocalConnected: false });
  const ordered = delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  await expect(ordered).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  expect(heard).toEqual([]);
});
