/*
 * Runs the delivery of jobs and frames against a made-up machine and checks what reaches that
 * machine, and in which order, when answers are late, lost or refused, or when the phone sleeps.
 * `createMachine` joins a fake extension to a `JobDelivery`; its request functions write their
 * names into `heard`, `report` plays what the machine tells, `order` sends a job whose answer the
 * test holds back, and `pass` moves the faked clock. A test usually reports a state, gives orders,
 * lets time pass and compares `heard`, which many tests empty midway so that only later requests
 * count. Three tests drive `TaskWatch` directly with their own `end` function.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep, withTimeout } from '@/common/timing';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import type { ExtConnector } from '../../contract/ext';
import { jobStages } from '../../contract/job-stages';
import { createFakeExt } from '../../core/fake-ext';
import { MOVE } from '../../core/runs/machine-run';
import { announceOrder, type OrderedRequest } from './announce-order';
import { JobDelivery } from './job-delivery';
import { PhoneTransfer } from './phone-transfer';
import { TaskWatch } from './task-watch';

// Waits of up to a minute cost no real time this way. The date is faked too, which the tests of a
// sleeping phone need in order to set it forward.
beforeEach(() => void vi.useFakeTimers());
// Without this, a system time that one test has set forward would still hold outside it.
afterEach(() => void vi.useRealTimers());

/**
 * A request that gets no answer at all. Whoever waits for it needs a time limit of its own, or
 * another event that ends the waiting. As a promise of `never` it fits wherever some answer type
 * is expected.
 */
const never = () => new Promise<never>(() => undefined);
/**
 * The machine has answered, and said no. Tests set this against `new Error('timeout')`, after
 * which nobody knows whether the machine has heard: a refused order ends with "refused", one that
 * timed out with "may still start".
 */
const refusal = { code: 500, message: 'refused' };
/**
 * Turns both outcomes into a value that can be compared. It also handles a rejection from the
 * moment of the call, so an order may fail while the test is still passing time without raising an
 * unhandled rejection. That is why it is wrapped around a promise before `pass`, not behind it.
 */
const settled = (running: Promise<unknown>) =>
  running.then(
    () => 'done',
    (error) => error?.message,
  );

interface Options {
  /**
   * Called anew for each stop on the LAN, so a test can change the answer between two stops, by a
   * variable or a queue. Left out, each stop is answered at once.
   */
  stop?: () => Promise<unknown>;
  /** What the machine does with a stop that comes through the cloud; without it there is no cloud. */
  cloudStop?: () => Promise<unknown>;
  /**
   * The answer when the machine is asked whether it has really stopped. While it says false, an
   * answered stop alone does not make a cancel "done".
   */
  isStopped?: () => Promise<boolean>;
  /** What is reported is its state also when it is asked. */
  tellsState?: boolean;
  /** It tells of a frame as of a job without a task. */
  framesAsJob?: boolean;
}

/** A machine that tells in which order it hears of things. */
function createMachine({
  stop = async () => ({}),
  cloudStop,
  isStopped,
  tellsState,
  framesAsJob,
}: Options = {}) {
  // Tests hold this very array, so they empty it with `heard.length = 0`. A new array would not be
  // seen by the request functions, which go on writing into this one.
  const heard: string[] = [];
  // Makes a request function that is recorded when it is called, not when it is answered. A
  // request that stays silent or fails is therefore in the list as well: `hear('T1', () =>
  // answered)` adds "T1" while its answer is still open.
  const hear =
    (name: string, answer: () => Promise<unknown> = async () => ({})) =>
    () => {
      heard.push(name);
      return answer();
    };
  // The address that a stop takes through the cloud. It is written into the record with its
  // prefix, so a copy of a stop that went that way reads "cloud /new/stop" and can be told from
  // the plain "stop" of the LAN.
  const protocols = { networkNew: () => [{ name: 'stop', url: '/new/stop' }] };
  const ext = createFakeExt({ definition: { protocols } });
  // Just the two requests that nearly all tests need. Tests add others, such as `getConfigs`, or
  // put another object in the place of this one while something is running.
  ext.apis = { stop: hear('stop', stop), pause: hear('pause') } as never;
  ext.connected = true;
  // Both ways are open at first. A test that wants the cloud away sets `isCloudConnected` to false
  // on this same object and back again later.
  if (cloudStop) {
    const requestByCloud = ({ url }: { url?: string }) => hear(`cloud ${url}`, cloudStop)();
    ext.connector = {
      isLocalConnected: true,
      isCloudConnected: true,
      requestByCloud,
    } as unknown as ExtConnector;
  }
  // Shared by `report`, which writes it, and by the requests below, which read it. The delivery
  // gets a function and not the value, so it sees the task of the latest report whenever it asks.
  let taskAtWork = '';
  // With `framesAsJob` the state alone does not tell a frame from a job; the task does.
  // "BEFORE_START" reported without a task counts as a frame, and the same state with "T1" as a
  // job.
  const isFraming = () => !taskAtWork && jobStages.includes(ext.deviceInfo.currentStatus ?? '');
  // Spreading `undefined` or `false` adds nothing, so `askState` and `isFraming` are absent as
  // keys unless the test asks for them, and a check for their presence works. `askState` brings no
  // state itself: what was reported last stays true.
  const requests = {
    ...{ stop: 'stop', pause: 'pause', taskAtWork: () => taskAtWork, isStopped },
    ...(tellsState && { askState: async () => undefined }),
    ...(framesAsJob && { isFraming }),
  };
  const delivery = new JobDelivery(ext, requests);
  // The task is set ahead of the state because setting `deviceInfo` can set off a stop at once:
  // several tests expect one right behind `report`, without any time passing. In the other order
  // the new state would be judged by the task before. A report without a task id also takes back
  // the name told earlier.
  const report = (word: string, taskId = '') => {
    taskAtWork = taskId;
    ext.deviceInfo = { currentStatus: word as ReportedState };
  };
  /** An order whose answer the test holds. */
  const order = (taskId = 'T1') => {
    // Filled by the executor below, which a promise runs at once, so both functions are in place
    // before `order` returns.
    const held = {} as { answer(): void; fail(error: unknown): void };
    const answered = new Promise((resolve, reject) => {
      Object.assign(held, { answer: resolve, fail: reject });
    });
    // `beginJob` runs as an argument, so the order counts as given at the call of `order`, though
    // its request may go out later. Hence tests call `pass` before they look for the task in
    // `heard`. Answering earlier, as in `order().answer()`, works as well: the promise is then
    // already resolved when the request is sent.
    const ended = settled(
      delivery.orderJob(
        delivery.beginJob(),
        taskId,
        hear(taskId, () => answered),
      ),
    );
    return { ...held, ended };
  };
  // With 0 it lets waiting promise callbacks and timers that are due run, while the clock stands
  // still. Most tests need that between an order and a look at what the machine has heard.
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return { ext, delivery, heard, report, order, hear, pass };
}

// A LAN that stays silent normally has the stop repeated through the cloud, and the cloud is there
// in this test. The slept time must not count as such silence, since the answer was only waiting
// for the phone to wake.
test('a stop that was answered while the phone slept is not sent once more, maybe to the next job', async () => {
  let answer = () => {};
  const stop = () => new Promise<void>((resolve) => (answer = resolve));
  const { delivery, heard, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  const cancelled = settled(delivery.cancel());
  // Sends the stop. Until then `answer` is still the empty function, and calling it would resolve
  // nothing.
  await pass();
  sleepPhone(3600);
  await pass();
  answer();
  expect(await cancelled).toBe('done');
  // Time enough for a copy by either way to show up, if one were still planned.
  await pass(5000);
  expect(heard).toEqual(['stop']);
});

// The mark on "T1" outlives the refused stop, so a repeat is due when the phone wakes. The `pass`
// between the sleep and the report is the risky moment: the phone still believes that "T1" is at
// work, while the job is already that of another phone.
test('a cancelled job that goes on is not stopped behind a sleep ahead of the news that there is another', async () => {
  const { delivery, heard, pass, report } = createMachine({ stop: () => Promise.reject(refusal) });
  report('START_PROCESS', 'T1');
  delivery.refuse('T1');
  await pass();
  sleepPhone(3600);
  await pass();
  report('START_PROCESS', 'of another phone');
  await pass(5000);
  expect(heard).toEqual(['stop']);
});

describe('a cancel while the order is on its way', () => {
  // A stop that comes ahead of the job can't end it, so stops given before the order is answered
  // prove nothing. The trace is "T1", a stop at 0 ms, one by 3000 ms, and a third behind the
  // answer; `cancelled` settles with that third one.
  it('stops at once, after three seconds and behind the answer, and is confirmed then', async () => {
    const { delivery, heard, order, pass } = createMachine();
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(3000);
    expect(heard).toEqual(['T1', 'stop', 'stop']);
    job.answer();
    expect(await cancelled).toBe('done');
    expect(await job.ended).toBe('the job was cancelled');
    expect(heard).toEqual(['T1', 'stop', 'stop', 'stop']);
  });

  // Here the stops are answered and yet confirm nothing, because the job itself may still be on
  // its way. The mark stays on its task alone: a start under another name passes, and the one of
  // "T1" is stopped within the same call of `report`.
  it('fails when the order gets no answer, and its late start is stopped', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(10_000);
    job.fail(new Error('timeout'));
    expect(await cancelled).toMatch('may still start');
    // A second cancel must not say "done" either, although its own stop is answered at once.
    expect(await settled(delivery.cancel())).toMatch('may still start');
    heard.length = 0;
    report('START_PROCESS', 'of another phone');
    expect(heard).toEqual([]);
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['stop']);
    // Lets the answer to this stop arrive. As the job has now been seen and stopped, the next
    // cancel can be confirmed.
    await pass();
    expect(await settled(delivery.cancel())).toBe('done');
  });

  // A start confirms that the order has arrived only if nothing else explains it. With no task
  // told before, "START_PROCESS" for "T1" can only be this order. If "T1" was named already, it
  // may be the earlier run. With "T0" still waiting, the name may have changed ahead of the state,
  // so "BEFORE_START" proves nothing.
  it.each([
    ['is confirmed once the machine has begun the job', '', 'START_PROCESS', 'done'],
    [
      'is not when that may be the run before',
      'T1',
      'START_PROCESS',
      expect.stringMatching('may still start'),
    ],
    [
      'is not while the one before may still wait',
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
    // The order stays unanswered to the end, so the two rows without proof settle by a time limit,
    // which lies within these 12 seconds.
    await pass(12_000);
    expect(await cancelled).toEqual(end);
  });

  // The first order is left open on purpose. As the machine was seen working on "T1", one stop is
  // enough, and "T2" goes out without a wait for that answer and without another stop.
  it('leaves no lost answer in the way of the next job', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    order();
    await pass();
    report('START_PROCESS', 'T1');
    await delivery.cancel();
    report('CANCEL_PROCESS', 'T1');
    await pass(5000);
    order('T2');
    await pass();
    expect(heard).toEqual(['T1', 'stop', 'T2']);
  });
});

// The first stop is answered and the later ones are refused. The first look says that the job
// still runs, so a second stop follows; the second look decides. If it says stopped, the cancel is
// done after 2 stops. If not, a third one goes out and the cancel fails.
test.each([
  ['ends late', true, 'done', 2],
  ['goes on', false, expect.stringMatching('may still start'), 3],
])('a machine that refuses a second stop and %s', async (_, isLate, end, stops) => {
  const answers = [async () => ({})];
  const looks = [false, isLate];
  const { delivery, heard, report } = createMachine({
    // While the queue has an entry, its answer is used. Once it is empty, `shift` gives
    // `undefined`, the call is skipped and the refusal takes its place.
    stop: () => answers.shift()?.() ?? Promise.reject(refusal),
    isStopped: async () => looks.shift()!,
  });
  report('START_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toEqual(end);
  expect(heard).toHaveLength(stops);
});

// A refusal from an idle machine whose look says stopped is enough to confirm the cancel, but not
// to forget it. The job may only be resting between two steps, so the next start under its name is
// stopped too, here without any time passing.
test('a job that was between two steps as its machine refused the stop is stopped at the next one', async () => {
  const answers = [() => Promise.reject(refusal)];
  const { delivery, heard, report } = createMachine({
    stop: () => (answers.shift() ?? (async () => ({})))(),
    isStopped: async () => true,
    tellsState: true,
  });
  report('IDLE', 'T1');
  expect(await settled(delivery.cancel())).toBe('done');
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['stop', 'stop']);
});

describe('a job that goes on behind answered stops', () => {
  // Builds a machine that answers each stop and goes on working, as its look keeps saying that it
  // has not stopped. The cancel has already failed when this returns, and what the tests examine
  // is what the delivery does on its own afterwards.
  const cancelDeaf = async () => {
    let isDeaf = true;
    const machine = createMachine({ isStopped: async () => !isDeaf });
    machine.report('START_PROCESS', 'T1');
    expect(await settled(machine.delivery.cancel())).toMatch('may still start');
    // From here on a stop takes effect. The record is emptied in the same step, so stops sent
    // while the machine was deaf do not count.
    const listen = () => {
      isDeaf = false;
      machine.heard.length = 0;
    };
    return { ...machine, listen };
  };

  // Nothing is reported in all this time, so the repeats are driven by the clock. One stop within
  // the last 25 seconds shows both sides of the rule: the delivery has not given up after 20
  // seconds, and it ceases as soon as the look confirms the stop.
  it('is stopped again until it ends', async () => {
    const { heard, listen, pass } = await cancelDeaf();
    await pass(20_000);
    listen();
    await pass(25_000);
    expect(heard).toEqual(['stop']);
  });

  // The reported end settles the cancel, even though the same task begins again right behind it.
  // Someone at the machine has then started it on purpose, and the old mark must not reach that
  // run.
  it('can be begun anew at the machine once it has ended', async () => {
    const { heard, listen, pass, report } = await cancelDeaf();
    listen();
    report('CANCEL_PROCESS', 'T1');
    report('START_PROCESS', 'T1');
    await pass(20_000);
    expect(heard).toEqual([]);
  });
});

// The look itself reports "T2" at work and says that the machine has not stopped. If "T1" was
// named before, "T2" must be another job and the cancelled one is gone. If the job had no name,
// "T2" may be that same job, named late, so the cancel can't be confirmed.
test.each([
  ['another phone has begun since', 'T1', 'done'],
  ['was at work all the time, without a name', '', expect.stringMatching('may still start')],
])('a stopped machine that tells of a job that %s', async (_, taskBefore, end) => {
  const machine = createMachine({
    async isStopped() {
      machine.report('START_PROCESS', 'T2');
      return false;
    },
  });
  machine.report('START_PROCESS', taskBefore);
  expect(await settled(machine.delivery.cancel())).toEqual(end);
});

// The queue keeps only the first stop silent. The second tap sends its own stop 5 seconds later,
// and the answer to it settles both taps, since it proves that the machine has stopped.
test('a second tap on cancel is told what the machine answers, while the first request is lost', async () => {
  const answers = [never];
  const { delivery, pass } = createMachine({ stop: () => (answers.shift() ?? (async () => ({})))() });
  const taps = [settled(delivery.cancel())];
  await pass(5000);
  taps.push(settled(delivery.cancel()));
  await pass();
  // If a tap stayed open, the race would be won by `pass`, whose value is not this list. The test
  // then fails with a comparison and does not hang.
  expect(await Promise.race([Promise.all(taps), pass(1000)])).toEqual(['done', 'done']);
});

// Both calls are made in the same turn, one to make room for a frame and one to cancel the job,
// and both are lost. The wish to cancel must survive although it came second: once the machine
// answers again, the job is stopped, and with a single stop.
test('a cancel that was tapped behind the end of a frame is kept when neither gets an answer', async () => {
  let isSilent = true;
  // The flag is read when a stop is sent. One that went out while the machine was silent still
  // fails after its 5 seconds, even if the flag has changed since.
  const stop = async () => {
    if (isSilent) await sleep(5000).then(() => Promise.reject(new Error('timeout')));
  };
  const { delivery, heard, pass, report } = createMachine({ stop });
  report('BEFORE_START', 'T1');
  const ends = Promise.all([delivery.makeRoomForFrame(), delivery.cancel()].map(settled));
  await pass(10_000);
  expect(await ends).toEqual([
    expect.stringMatching('may still start'),
    expect.stringMatching('may still start'),
  ]);
  isSilent = false;
  heard.length = 0;
  await pass(10_000);
  expect(heard).toEqual(['stop']);
});

// The first stop leaves at 0 ms and is answered at 2000 ms, while the job is answered at 1000 ms.
// That late answer belongs to a stop from before the job, so it must not settle the cancel; the
// stops behind the job get no answer.
test('the late answer to a stop that came ahead of the job says nothing of the one behind it', async () => {
  const answers = [() => sleep(2000), never, never];
  const { delivery, order, pass } = createMachine({ stop: () => (answers.shift() ?? never)() });
  const job = order();
  await pass();
  const cancelled = settled(delivery.cancel());
  await pass(1000);
  job.answer();
  // Passes if the cancel is still open after 5 seconds or has failed by then. The one outcome
  // ruled out is that it was told as done.
  expect(await Promise.race([cancelled, pass(5000)])).not.toBe('done');
});

// The first two stops are refused and any later one is answered. Nobody waits for a result after
// `abandon`, so the delivery has to remember the wish itself. It holds for "T1" alone, and already
// while that job only waits for the button.
test('a job whose user has left on its way ends, though the machine is too busy for that at first', async () => {
  const refusals = [refusal, refusal];
  const stop = async () => {
    if (refusals.length) throw refusals.pop();
  };
  const { delivery, heard, order, pass, report } = createMachine({ stop });
  const job = order();
  await pass();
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

test('a lost cancel, confirmed by the next one, leaves the next job alone', async () => {
  // The wrapper `() => stop()` reads this variable at each stop, so giving it another function
  // changes the machine's behaviour in the middle of the test. Many tests below switch from a lost
  // answer to a good one in this way.
  let stop = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, order, pass, report } = createMachine({ stop: () => stop() });
  report('START_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still start');
  report('FINISH_PROCESS', 'T1');
  // The first function only rejects, so its type promises `never`; the cast lets one that resolves
  // take its place.
  stop = async () => ({}) as never;
  expect(await settled(delivery.cancel())).toBe('done');
  order('T2');
  await pass();
  heard.length = 0;
  // Its state may come ahead of its task.
  report('BEFORE_START', 'T1');
  expect(heard).toEqual([]);
});

// How long the machine has rested decides whether a start belongs to the cancelled job. After 500
// ms of "IDLE" it counts as the next step and is stopped. After 3000 ms it is a new beginning and
// is left alone, even under the same name "T1".
test.each([
  ['after a rest', 'T1', 3000, []],
  ['after a rest', '', 3000, []],
  ['as the next step of the job', 'T1', 500, ['stop']],
])('a lost cancel ends what begins %s, task "%s", after %i ms: %j', async (_, taskId, ms, stops) => {
  const { delivery, heard, report, pass } = createMachine({
    stop: () => Promise.reject(new Error('timeout')),
  });
  report('START_PROCESS', taskId);
  expect(await settled(delivery.cancel())).toMatch('may still start');
  report('IDLE');
  await pass(ms);
  // Repeats that were sent during the rest do not matter here, only what the new start brings
  // about.
  heard.length = 0;
  report('START_PROCESS', taskId);
  await pass(3000);
  expect(heard).toEqual(stops);
});

// The second row orders the frame once more while it runs and lets 40 seconds go by before the
// cancel. The machine tells nothing of such a change, and the lost cancel must still reach the
// frame however long ago that was.
test.each([
  ['', 0],
  [' and that was changed long before', 1],
])('a frame whose cancel was lost%s is ended when the machine is heard again', async (_, changes) => {
  let stop = () => Promise.reject(new Error('timeout'));
  const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  report('FRAME_WORKING');
  if (changes > 0) await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  // 0 ms in the first row, which just lets pending callbacks run, and 40 seconds in the second.
  await pass(changes * 40_000);
  const cancelled = settled(delivery.cancel());
  report('DISCONNECT');
  expect(await cancelled).not.toBe('done');
  stop = async () => ({}) as never;
  heard.length = 0;
  report('FRAME_WORKING');
  await pass();
  expect(heard).toEqual(['stop']);
});

// A job without a task can't be told by its name, so a cancel of it has to hold for whatever
// begins unnamed. The frame in between is the user's own newer wish: it runs untouched and does
// not use up the mark, which then catches "START_PROCESS".
test('marks that were taken back are also stopped when the machine begins them behind a frame', async () => {
  const { delivery, heard, hear, order, report } = createMachine({ isStopped: async () => true });
  const marks = order('');
  marks.answer();
  await marks.ended;
  await delivery.cancel();
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  report('IDLE');
  heard.length = 0;
  report('START_PROCESS');
  expect(heard).toEqual(['stop']);
});

// Two frames were ordered before the first was seen, so the machine may show them as two runs.
// Both of these are the own ones, with an end between them that is not. A third run was ordered by
// nobody here and counts as a stranger's.
test('a frame that was changed before the machine had begun it is known as the own one to its end', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  for (const _ of ['first', 'changed'])
    await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  // Each state is followed at once by a look at the delivery, so the list shows what is known
  // right after each report, without waiting.
  const known = ['FRAME_WORKING', 'CANCEL_PROCESS', 'FRAME_WORKING', 'CANCEL_PROCESS', 'FRAME_WORKING'].map(
    (word) => {
      report(word);
      return delivery.isAtOwnFrame;
    },
  );
  expect(known).toEqual([true, false, true, false, false]);
});

// "IDLE" does not use up the ordered frame, so "BEFORE_START" without a task is known as the own
// one a second time. "START_PROCESS" without a task is a job at work, and is not taken for the
// frame even on a machine that tells of both alike.
test('a frame is still the own one behind a moment of idleness, and a job without a name is not', async () => {
  const { delivery, report } = createMachine({ framesAsJob: true });
  await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  const known = ['BEFORE_START', 'IDLE', 'BEFORE_START', 'START_PROCESS'].map((word) => {
    report(word);
    return delivery.isAtOwnFrame;
  });
  expect(known).toEqual([true, false, true, false]);
});

// Unlike a change before the start, one made while the frame runs does not allow for a further
// run. Three orders went out, and still the first reported end finishes them all, so the next
// "FRAME_WORKING" is not the own one.
test('a frame that is changed while it runs stays the own one, though the machine tells nothing of that', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  const frame = () => delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  await frame();
  report('FRAME_WORKING');
  for (const _ of ['changed', 'changed again']) {
    await frame();
    expect(delivery.isAtOwnFrame).toBe(true);
  }
  // An update that brings no new state must not be taken for news of the frame.
  ext.updateDeviceInfo({ name: 'told meanwhile' });
  report('CANCEL_PROCESS');
  report('FRAME_WORKING');
  expect(delivery.isAtOwnFrame).toBe(false);
});

// A refused change leaves the earlier frame as it was. The first two refusals find it running, so
// it is still the own one and not over. During the third the machine reports its end, and that
// must count, although a change was just being sent: the frame is neither due nor at work any
// more.
test('a frame is over that has ended while the machine refused a change of it, and else is the own one', async () => {
  const { ext, delivery, report } = createMachine();
  ext.deviceInfo = { connected: true };
  // Sends a change that is refused. A given state is reported while the request is still open,
  // which is when news is easily mixed up with the outcome of the change.
  const change = (meanwhile?: string) =>
    delivery.orderFrame(delivery.beginFrame(), async () => {
      if (meanwhile) report(meanwhile);
      throw refusal;
    });
  await delivery.orderFrame(delivery.beginFrame(), async () => undefined);
  expect(await settled(change('FRAME_WORKING'))).toBe('refused');
  expect(await settled(change())).toBe('refused');
  expect(delivery).toMatchObject({ isAtOwnFrame: true, isFrameOver: false });
  expect(await settled(change('CANCEL_PROCESS'))).toBe('refused');
  expect(delivery).toMatchObject({ isFrameDue: false, isFrameOver: true });
});

// Once the job has been answered, a late "FRAME_WORKING" is old news. A stop for that frame would
// hit the job that has taken its place, so the record must end with "T1".
test('a job burns on though its machine tells late of the frame before it', async () => {
  const { ext, delivery, heard, hear, order, report } = createMachine();
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  job.answer();
  await job.ended;
  report('FRAME_WORKING');
  expect(heard).toEqual(['frame', 'T1']);
});

// On this machine a job state without a task looks just like a frame, and that is what is told
// while the job is on its way. When the name follows behind a sleep, the delivery must not still
// hold the earlier state for the frame and send a stop.
test('a job whose name comes late, behind a sleep of the phone, is not taken for the frame before it', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine({ framesAsJob: true });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const job = order();
  await pass();
  report('BEFORE_START');
  job.answer();
  await job.ended;
  sleepPhone(5);
  await pass();
  report('BEFORE_START', 'T1');
  await pass(5000);
  expect(heard).toEqual(['frame', 'T1']);
});

// No state is reported at all, so time alone can end the waiting. The refused change does not show
// that the first frame has ended, so that one is still due right behind it; after 60 seconds it no
// longer is.
test('a frame of which the machine never tells is not waited for without end, though it refuses a change', async () => {
  const { delivery, hear, pass } = createMachine();
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  const change = hear('frame', () => Promise.reject(refusal));
  expect(await settled(delivery.orderFrame(delivery.beginFrame(), change))).toBe('refused');
  expect(delivery.isFrameDue).toBe(true);
  await pass(60_000);
  expect(delivery.isFrameDue).toBe(false);
});

// Taking up "T1" changes what the delivery takes for its job, but must not wipe the wish to end
// the frame. No further state is reported, so the stop within these 3 seconds is a repeat made by
// the delivery itself.
test('a frame that was cancelled without an answer is still ended when the job before it is taken up', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { ext, delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  ext.deviceInfo = { connected: true };
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING');
  expect(await settled(delivery.stopFrame())).toMatch('may still');
  delivery.takeUp('T1');
  stop = async () => ({});
  heard.length = 0;
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

// A paused job still holds the machine and would go on at the touch of a button, so a pause does
// not settle a cancel. The stop is repeated without a new report.
test('a paused job ends whose cancel was lost', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, pass, report } = createMachine({ stop: () => stop() });
  report('PAUSE_PROCESS', 'T1');
  expect(await settled(delivery.cancel())).toMatch('may still');
  stop = async () => ({});
  heard.length = 0;
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

// In both cases it is not plain which job the cancel is meant for. In the first the machine has
// not told a name yet; in the second "T1" waits there while "T2" is on its way. "T1" must be
// stopped either way when it starts.
test.each([
  ['was not named yet', false],
  ['was to give way to another', true],
])('a job ends whose cancel was lost while it %s', async (_, isReplaced) => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, order, pass, report } = createMachine({ stop: () => stop() });
  const job = order();
  await pass();
  job.answer();
  await job.ended;
  if (isReplaced) {
    report('BEFORE_START', 'T1');
    order('T2');
    await pass();
  }
  const cancelled = settled(delivery.cancel());
  // In the second case the order of "T2" stays unanswered, so the cancel has to run into its time
  // limit, which lies within these 12 seconds.
  await pass(12_000);
  expect(await cancelled).toMatch('may still');
  stop = async () => ({});
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass(3000);
  expect(heard).toEqual(['stop']);
});

// The failures are used up by the stops in the order in which they are sent: one is lost, one is
// refused, and any later one is answered. The refused "T2" has not taken the place of "T1", so the
// older cancel must still hold when "T1" goes on.
test('a cancelled job ends that the machine goes on with, refusing the next one', async () => {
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

// The machine was idle when last heard, so the cancel had nothing known to end. If it held on, it
// would stop an unnamed job begun later from elsewhere, or turn against the start of "T2". The
// record therefore shows the start and no stop.
test('a cancel that a resting machine has not heard does not end what another phone begins later', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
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
  expect(heard).toEqual(['start']);
});

// The link breaks while the phone believes that it is still sending, but the whole upload has
// arrived. Neither the broken transfer nor the lost cancel may be read as proof that nothing came
// of it, so what the machine reports after the link is back is stopped.
test.each([
  ['job', 'cancel', 'BEFORE_START', 'T1'],
  ['frame', 'stopFrame', 'FRAME_WORKING', ''],
] as const)(
  'a %s of which the machine has got more than the phone knows is stopped, though its cancel was lost',
  async (kind, cancel, state, taskId) => {
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    report('IDLE');
    await pass(5000);
    const upload = kind === 'job' ? delivery.beginJob() : delivery.beginFrame();
    // The transfer is told of no progress and gets no answer, and its callback for a whole upload
    // does nothing. So the phone's side has no sign that the machine has everything.
    const send = () => new PhoneTransfer(upload.signal, () => {}).settle(never());
    const sent = settled(
      kind === 'job' ? delivery.transferJob(upload, taskId, send) : delivery.transferFrame(upload, send),
    );
    await pass();
    const cancelled = settled(delivery[cancel]());
    // Plays the loss of the link while both the upload and the cancel are open; each must settle,
    // or the next await would hang.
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

// An unanswered order to go on with a paused job would by itself call for a pause. The cancel asks
// for more, so the later "START_PROCESS" must bring a stop. The start is held open until the
// cancel has been given, so that the two wishes overlap.
test('a cancel without an answer stops the paused job that was about to go on, and does not only pause it', async () => {
  let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
  const { delivery, heard, hear, pass, report } = createMachine({ stop: () => stop() });
  report('PAUSE_PROCESS', 'T1');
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
  expect(heard).toEqual(['stop']);
});

// Two refusals for the same task: the first, without `undo`, means a stop, and the second asks for
// a pause. The stronger wish has to stay, whichever came last. The default in `end` records an
// absent `undo` as "stop".
test('a cancelled job is not only paused, though it was told to go on and that gets no answer either', async () => {
  const { ext, report } = createMachine();
  const ended: unknown[] = [];
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, async ({ undo = 'stop' }) => ended.push(undo));
  tasks.refuse({ kind: 'job', taskId: 'T1' });
  tasks.refuse({ kind: 'job', taskId: 'T1', undo: 'pause' }, { isAwaited: true });
  report('START_PROCESS', 'T1');
  expect(ended).toEqual(['stop']);
});

// The pause takes 1000 ms, and the cancel arrives while it is open. Its answer settles the weaker
// wish only, so a stop must follow. If the answer cleared the whole mark, the list would end with
// "pause" and the job would stay.
test('a job that was cancelled while it is paused is stopped, though that pause is all that was answered', async () => {
  const { ext, pass, report } = createMachine();
  const ended: unknown[] = [];
  const end = async ({ undo }: { undo: string }) => {
    ended.push(undo);
    if (undo === 'pause') await sleep(1000);
  };
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, end);
  tasks.refuse({ kind: 'job', taskId: 'T1', undo: 'pause' });
  report('START_PROCESS', 'T1');
  tasks.refuse({ kind: 'job', taskId: 'T1' });
  await pass(1000);
  expect(ended).toEqual(['pause', 'stop']);
});

// The pause got no answer, but the reported "PAUSE_PROCESS" shows that the job is held, and that
// fulfils the wish. A start after that comes from somebody who wants it, so `end` must not be
// called a second time.
test('a job that was paused again without an answer goes on when somebody wants it to', async () => {
  const { ext, pass, report } = createMachine();
  const end = vi.fn(() => Promise.reject(new Error('timeout')));
  const tasks = new TaskWatch(ext, { taskAtWork: () => 'T1' }, end);
  tasks.refuse({ kind: 'job', taskId: 'T1', undo: 'pause' });
  report('START_PROCESS', 'T1');
  report('PAUSE_PROCESS', 'T1');
  await pass(3000);
  report('START_PROCESS', 'T1');
  await pass(3000);
  expect(end).toHaveBeenCalledOnce();
});

// The last frame ended under the name "T1", which the machine still tells. Before the new frame
// one more stop goes out; it is refused, and that does not hold the frame up. When the machine
// then reports the frame, again as "T1", the old mark must not catch it.
test('a new frame is not ended for the last one, whose end got no answer while a job was named', async () => {
  let failure: unknown = new Error('timeout');
  const { ext, delivery, heard, hear, pass, report } = createMachine({ stop: () => Promise.reject(failure) });
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING', 'T1');
  expect(await settled(delivery.stopFrame())).toMatch('may still');
  report('IDLE', 'T1');
  failure = refusal;
  heard.length = 0;
  await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
  report('FRAME_WORKING', 'T1');
  await pass(5000);
  expect(heard).toEqual(['stop', 'frame']);
});

// A running update keeps a job, a frame and a start from the machine, and each fails before its
// request is sent, so `heard` stays empty. A cancel is let through, because stopping has to work
// at any time.
test('nothing begins while firmware is written, and everything can be stopped', async () => {
  const { ext, delivery, heard, hear, order } = createMachine();
  ext.turns.begin('update');
  const refused = 'device firmware is upgrading';
  expect(await order().ended).toBe(refused);
  expect(await settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')))).toBe(refused);
  expect(await settled(delivery.start(hear('start')))).toBe(refused);
  expect(heard).toEqual([]);
  expect(await settled(delivery.cancel())).toBe('done');
  expect(heard).toEqual(['stop']);
});

// The refused frame never ran, so there is nothing of one's own to end. `stopFrame` is then done
// without a request; a stop would hit the job of the other phone, whether that is running or still
// waits for its button.
test.each(['START_PROCESS', 'BEFORE_START'])(
  'who ends a frame that was refused ends no job that another phone has sent since: %s',
  async (state) => {
    const { delivery, heard, hear, report } = createMachine();
    const refuse = hear('frame', () => Promise.reject(refusal));
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), refuse))).toBe('refused');
    report(state, 'of another phone');
    expect(await settled(delivery.stopFrame())).toBe('done');
    expect(heard).toEqual(['frame']);
  },
);

// Three job states times two ways to tell a frame make 6 cases. "BEFORE_START" stands for a frame
// only on a machine that tells of frames as of jobs, so `framesAsJob` follows from the row.
test.each(
  ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'].flatMap((state) => [
    { state, frame: 'FRAME_WORKING' },
    { state, frame: 'BEFORE_START' },
  ]),
)(
  'a screen that ends its frame once more ends no own job that has taken its place: $state behind $frame',
  async ({ state, frame }) => {
    const framesAsJob = frame === 'BEFORE_START';
    const { ext, delivery, heard, hear, order, report } = createMachine({ framesAsJob });
    ext.deviceInfo = { connected: true };
    await delivery.orderFrame(delivery.beginFrame(), hear('frame'));
    report(frame);
    // The frame has ended here, and the screen does not know that yet. Its later `stopFrame` is
    // the second end of the same frame, and by then the machine has the job.
    report('IDLE');
    const job = order();
    job.answer();
    expect(await job.ended).toBe('done');
    report(state, 'T1');
    expect(await settled(delivery.stopFrame())).toBe('done');
    expect(heard).toEqual(['frame', 'T1']);
  },
);

// The look takes 500 ms, so the end of the frame is still being confirmed when the job is
// answered. That wish covers the frame alone, and "T1" may wait at the machine in peace. A cancel
// given in the same gap is aimed at the job and must not be swallowed by the open stop.
test.each([
  { wish: 'who ends his frame while his job is being ordered wants that', isCancelled: false },
  { wish: 'unless he cancels it meanwhile', isCancelled: true },
])('$wish', async ({ isCancelled }) => {
  const { delivery, heard, hear, order, pass, report } = createMachine({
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
  expect(heard).toEqual(isCancelled ? ['stop'] : []);
});

// The frame was changed while it ran, yet one reported end is enough for `stopFrame` to be done
// without a request. The wish is kept all the same, as the last line shows.
test('nor who ends one that was changed, and that somebody else has ended before', async () => {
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
  // The change may have been taken up late.
  ext.deviceInfo = { connected: true, currentStatus: 'FRAME_WORKING' };
  // The frame state is set directly here, so the task of the other phone is still named. The frame
  // is ended nevertheless, and within the assignment itself, as no time passes in between.
  expect(heard).toEqual(['frame', 'frame', 'stop']);
});

// Taking up "T1" while the machine works for another phone must not lead to the belief that a
// frame runs there. Ending one's frame then needs no request, and the other job burns on.
test('nor one that has taken the place of a job which is only now found to be the own', async () => {
  const { delivery, heard, report } = createMachine();
  report('START_PROCESS', 'of another phone');
  delivery.takeUp('T1');
  expect(await settled(delivery.stopFrame())).toBe('done');
  expect(heard).toEqual([]);
});

// The run of the head holds the order back after it was given. What the machine reports meanwhile
// has to be checked again just before sending; otherwise the order would replace a job that began
// during the wait.
test.each(['frame', 'job'])(
  'no %s takes the place of what another phone has begun since its checks',
  async (kind) => {
    const { ext, delivery, heard, hear, order, report } = createMachine();
    const move = ext.runs.begin(MOVE);
    const ordered =
      kind === 'job' ? order().ended : settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')));
    report('START_PROCESS', 'of another phone');
    await move.end();
    expect(await ordered).toMatch('another job');
    expect(heard).toEqual([]);
  },
);

// The order waits for the run of the head in both rounds. In the first, "T1" goes out once the
// move has ended. In the second, the cancel ends the waiting job at once, before the move is over,
// and its stop remains the only request.
test('nothing begins while the head moves, nor after that what was cancelled meanwhile', async () => {
  const { ext, delivery, heard, order, pass } = createMachine();
  for (const isCancelled of [false, true]) {
    const move = ext.runs.begin(MOVE);
    const job = order();
    await pass(1000);
    expect(heard).toEqual([]);
    if (isCancelled) {
      await delivery.cancel();
      expect(await job.ended).toBe('the job was cancelled');
    }
    await move.end();
    await pass();
    expect(heard).toEqual([isCancelled ? 'stop' : 'T1']);
    // In the cancelled round no request is waiting for this answer, and the outcome must stay as
    // it is.
    job.answer();
    expect(await job.ended).toBe(isCancelled ? 'the job was cancelled' : 'done');
    heard.length = 0;
  }
});

// Both frames run under the same signal, so the second is sent behind the first rather than beside
// it: while "first" is open, nothing else is heard. A job that is ordered meanwhile cancels both,
// and a stop goes ahead of it because the first frame may have reached the machine.
test.each([
  ['a frame that is changed while it is sent is sent again', false],
  ['a job takes the place of both', true],
])('%s', async (_, isReplaced) => {
  const { ext, delivery, heard, hear, order, pass } = createMachine();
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
  expect(await Promise.all(frames)).toEqual([end, end]);
  await job?.ended;
  // Only the two ends of the record are compared, as the number of stops between them is not what
  // this test settles.
  expect([heard[0], heard.at(-1)]).toEqual(['first', isReplaced ? 'T1' : 'changed']);
  expect(heard.includes('stop')).toBe(isReplaced);
});

// A job that waits has sent nothing yet, but its turn is already taken. So the update fails at
// once as busy, even with `waits`, and the job goes out when the head rests.
test('no update begins while a job waits for the head', async () => {
  const { ext, heard, order, pass } = createMachine();
  const move = ext.runs.begin(MOVE);
  const job = order();
  await pass();
  expect(() => ext.turns.begin('update', { waits: true })).toThrow(
    expect.objectContaining({ code: 'COMMON_BUSY' }),
  );
  await move.end();
  await pass();
  expect(heard).toEqual(['T1']);
  job.answer();
  expect(await job.ended).toBe('done');
});

// The lost end of the frame is made up for before the job is sent. In the opposite order, "T1" and
// then "stop", the repeated stop would end the job that has just arrived.
test('a job that waits for the head also waits for the frame that was to be ended meanwhile', async () => {
  let stop = () => Promise.reject(new Error('timeout'));
  const { ext, delivery, heard, order, pass } = createMachine({ stop: () => stop() });
  const move = ext.runs.begin(MOVE);
  const job = order();
  await pass();
  expect(await settled(delivery.stopFrame())).not.toBe('done');
  stop = async () => ({}) as never;
  heard.length = 0;
  await move.end();
  await pass();
  expect(heard).toEqual(['stop', 'T1']);
  job.answer();
  expect(await job.ended).toBe('done');
});

// What was told between the start and the pause decides who is behind the next "START_PROCESS". If
// nothing was told, it may be the late effect of the app's own start, so it is paused once more.
// If the job had already gone on and been paused, that start is used up, and the next one comes
// from the machine's button.
test.each([
  ['goes on only behind the pause is held again', [], 1],
  [
    'had gone on before its lid was opened works at the touch of its button',
    ['START_PROCESS', 'PAUSE_PROCESS'],
    0,
  ],
])('a machine that %s', async (_, told, pauses) => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('PAUSE_PROCESS', 'T1');
  await delivery.start(hear('start'));
  for (const state of told) report(state, 'T1');
  await delivery.pause();
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(Array(pauses).fill('pause'));
});

// The reported pause answers the first tap, which came before the order to go on. It may not
// answer the second, because the start that is still open can undo it. So the second pause waits
// for the start's answer and then sends a request of its own.
test('a pause behind a tap to go on is not told as done with the pause before that', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  ext.apis = { pause: hear('pause', never) } as never;
  const first = delivery.pause();
  let answer = () => {};
  const started = settled(delivery.start(hear('start', () => new Promise<void>((done) => (answer = done)))));
  await pass();
  const onPaused = vi.fn();
  const second = delivery.pause().then(onPaused);
  // Another name, so that the record shows whether the second tap has led to a request of its own
  // or was settled by the first.
  ext.apis = { pause: hear('pause again') } as never;
  report('PAUSE_PROCESS', 'T1');
  await first;
  await pass();
  expect(onPaused).not.toHaveBeenCalled();
  answer();
  await Promise.all([started, second]);
  expect(heard.at(-1)).toBe('pause again');
});

describe('an order without an answer', () => {
  // The state in which the order was given decides how it is undone. On a machine that can be
  // asked for its state, "IDLE" means that nothing would be lost by a stop. A job that was paused
  // has already been worked on, so it is only held again. The late start gets the same treatment.
  it.each([
    ['IDLE', 'stop'],
    ['PAUSE_PROCESS', 'pause'],
  ])('that was given at %s is followed by a %s, and so is its late start', async (state, undo) => {
    const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
    report(state, 'T1');
    const lost = () => Promise.reject(new Error('timeout'));
    expect(await settled(delivery.start(hear('start', lost)))).toMatch('may still start');
    await pass();
    expect(heard).toEqual(['start', undo]);
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['start', undo, undo]);
  });

  // The mark is still there a minute later, and the first start uses it up. The reported pause
  // that follows shows that the job was held, so the second start is taken as the wish of somebody
  // at the machine and left alone.
  it('has a job that goes on a minute later paused, but only once: then somebody at the machine wants it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine({ tellsState: true });
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass(60_000);
    heard.length = 0;
    for (const state of ['START_PROCESS', 'PAUSE_PROCESS', 'START_PROCESS']) {
      report(state, 'T1');
      await pass(1000);
    }
    expect(heard).toEqual(['pause']);
  });

  // The loss of the link must not turn the milder undo into a stop. In the third row the start was
  // not even seen, but the job may have begun, so a stop could ruin a workpiece. After the link is
  // back, the job is paused.
  it.each([
    ['goes on with a paused job', 'PAUSE_PROCESS', 'PAUSE_PROCESS'],
    ['was seen to begin a job', 'BEFORE_START', 'START_PROCESS'],
    ['has begun a job unseen', 'BEFORE_START', 'BEFORE_START'],
  ])('%s: that is only paused, though the link was lost with the answer', async (_, before, told) => {
    const { ext, delivery, heard, hear, pass, report } = createMachine();
    report(before, 'T1');
    const started = settled(delivery.start(hear('start', never)));
    await pass();
    report(told, 'T1');
    ext.emit('disconnect');
    ext.connected = false;
    report('DISCONNECT', 'T1');
    expect(await started).toMatch('may still start');
    await pass();
    ext.connected = true;
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  // The upload got no answer, but the machine has visibly begun the job and the user goes on with
  // it. That start replaces the doubt about the upload, and from beginning to end no stop may be
  // sent. A lost stop would show in the record as well.
  it('costs no job that has begun unheard, and that its user goes on with', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine({
      stop: () => Promise.reject(new Error('timeout')),
    });
    report('IDLE');
    const job = order();
    await pass();
    job.fail(new Error('timeout'));
    expect(await job.ended).toMatch('may still start');
    report('START_PROCESS', 'T1');
    await pass(3000);
    report('PAUSE_PROCESS', 'T1');
    expect(await settled(delivery.start(hear('start')))).toBe('done');
    expect(heard).not.toContain('stop');
  });

  // The same "IDLE" that calls for a stop on a machine with `tellsState` brings just a pause here.
  // This machine can't be asked, so its last state may be out of date and a job may be running
  // already.
  it.each(['IDLE', 'BEFORE_START'])(
    'does not ruin what may have begun unheard since the machine told "%s"',
    async (state) => {
      const { delivery, heard, hear, pass, report } = createMachine();
      report(state, 'T1');
      await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
      await pass();
      expect(heard).toEqual(['start', 'pause']);
    },
  );

  // The job was seen at work while its upload was still open, and was then paused. When the upload
  // fails without an answer, its undo would be a stop; the seen start and the pause have to soften
  // that, so a job that goes on later is held.
  it('leaves an upload paused that has begun, though the pause got no answer either', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    report('START_PROCESS', 'T1');
    const paused = settled(delivery.pause());
    report('PAUSE_PROCESS', 'T1');
    await pass(12_000);
    job.fail(new Error('timeout'));
    expect(await Promise.all([paused, job.ended])).toEqual(Array(2).fill(expect.stringMatching('may still')));
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  // First a lost start leaves the wish to pause, then the cancel adds the wish to stop. Only the
  // stronger one may act on the later start: a single stop, with no pause ahead of it.
  it('is stopped when it goes on behind an answered cancel, and not only paused', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('PAUSE_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await settled(delivery.cancel());
    heard.length = 0;
    report('START_PROCESS', 'T1');
    await pass();
    expect(heard).toEqual(['stop']);
  });

  // The lost start named no task, so its mark could fit anything. The order for "T2" is a newer
  // wish and has to replace it; otherwise the first "BEFORE_START", still without a name, would be
  // taken for the late start.
  it('does not cost the next job, whose state may come ahead of its task', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    order('T2');
    await pass();
    heard.length = 0;
    report('BEFORE_START');
    report('BEFORE_START', 'T2');
    expect(heard).toEqual([]);
  });

  // A job that was running before the order is not the fruit of that order. Holding it is
  // harmless, while a stop would throw away the work already done.
  it('does not cost the job that runs already', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('START_PROCESS', 'T1');
    await settled(delivery.start(hear('start', () => Promise.reject(new Error('timeout')))));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  // The start is reported while the request is still open, and then the request fails. The state
  // from before the order, "BEFORE_START", must not be used to judge what may be lost: the job has
  // begun and is held, not stopped.
  it('holds the job that it has started all the same, and does not ruin it', async () => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('BEFORE_START', 'T1');
    const start = async () => {
      report('START_PROCESS', 'T1');
      throw new Error('timeout');
    };
    await settled(delivery.start(hear('start', start)));
    await pass();
    expect(heard).toContain('pause');
    expect(heard).not.toContain('stop');
  });

  // A frame costs nothing when it ends, so a lost answer is followed by a stop and not by a pause.
  // The first one is refused and a second follows within 10 seconds; as that one is answered,
  // there is no third.
  it('is followed by the end of the frame that has begun, though the machine refuses that at first', async () => {
    const refusals = [refusal];
    const stop = async () => {
      if (refusals.length) throw refusals.pop();
    };
    const { ext, delivery, heard, pass, report } = createMachine({ stop });
    ext.deviceInfo = { connected: true };
    const frame = async () => {
      report('FRAME_WORKING');
      throw new Error('timeout');
    };
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), frame))).toMatch('may still');
    await pass(10_000);
    expect(heard).toEqual(['stop', 'stop']);
  });

  // The other job appears while the own request is open. `lost` is not recorded itself, so an
  // empty list shows that no stop and no pause has followed the failure.
  it.each(['job', 'frame'])('leaves the job alone that another phone has begun since: a %s', async (kind) => {
    const { delivery, heard, pass, report } = createMachine();
    const lost = async () => {
      report('START_PROCESS', 'of another phone');
      throw new Error('timeout');
    };
    const ended =
      kind === 'job'
        ? delivery.orderJob(delivery.beginJob(), 'T1', lost)
        : delivery.orderFrame(delivery.beginFrame(), lost);
    expect(await settled(ended)).toMatch('may still');
    await pass(5000);
    expect(heard).toEqual([]);
  });

  // The first order has left a mark on "T1" that would stop its late start. Sending the same task
  // again takes that mark back, even before the second order is answered.
  it('is wanted again with the next order for its task', async () => {
    const { heard, order, pass, report } = createMachine();
    const first = order();
    await pass();
    first.fail(new Error('timeout'));
    await first.ended;
    await pass();
    order();
    await pass();
    heard.length = 0;
    report('START_PROCESS', 'T1');
    expect(heard).toEqual([]);
  });
});

// A refusal leaves no doubt: nothing has begun, so there is nothing to undo. A lost answer would
// have been followed by a stop here.
test('what the machine refuses fails as it says, and nothing follows it', async () => {
  const { heard, order, pass } = createMachine();
  const job = order();
  await pass();
  job.fail(refusal);
  expect(await job.ended).toBe('refused');
  await pass(5000);
  expect(heard).toEqual(['T1']);
});

// The first stop goes out as soon as the new job is ordered, but it may overtake the old one on
// its way. So another one follows behind the old job's answer, and only then is "new" sent.
test('a newer job waits until the machine has been stopped behind the one before', async () => {
  const { heard, order, pass } = createMachine();
  const old = order('old');
  await pass();
  order('new');
  await pass();
  expect(heard).toEqual(['old', 'stop']);
  old.answer();
  await pass();
  expect(heard).toEqual(['old', 'stop', 'stop', 'new']);
});

// A job sent behind an unconfirmed stop could be ended by that stop. The wait for it is limited,
// though: within 20 seconds the job fails with a message and has not reached the machine.
test('while a stop is not confirmed no other job begins, and not for ever', async () => {
  const { delivery, heard, order, pass } = createMachine({ stop: never });
  void settled(delivery.cancel());
  const job = order();
  await pass(20_000);
  expect(await job.ended).toBe('the machine has not confirmed the last stop');
  expect(heard).not.toContain('T1');
});

// Where the LAN is silent, a copy of the stop goes through the cloud within the first second.
// `undefined` means that the cancel is still open at that point. A refusal is an answer, so it
// ends the cancel and is not tried again by another way.
test.each([
  ['silent LAN', never, async () => ({}), 'done'],
  ['silent LAN and cloud', never, never, undefined],
  ['LAN that refuses', () => Promise.reject(refusal), async () => ({}), 'refused'],
])('a stop by a %s', async (_, stop, cloudStop, outcome) => {
  const { delivery, heard, pass } = createMachine({ stop, cloudStop });
  let end: unknown;
  void settled(delivery.cancel()).then((how) => {
    end = how;
  });
  await pass(1000);
  expect(end).toBe(outcome);
  // Takes in both ways, as "stop" and "cloud /new/stop" have the same ending.
  const stops = heard.filter((name) => name.endsWith('stop'));
  expect(stops).toEqual(outcome === 'refused' ? ['stop'] : ['stop', 'cloud /new/stop']);
});

// In the first row the LAN stays silent and the cloud is back after 2000 ms, so the copy must
// leave at once to meet the limit of 2300 ms. In the second there is no cloud within that time,
// and the LAN answers after 2200 ms; giving up on it earlier would fail a stop that works.
test.each([
  ['takes the cloud as soon as that is there again', never, 2000, ['stop', 'cloud /new/stop']],
  ['waits for a slow LAN where there is no cloud', () => sleep(2200), 60_000, ['stop']],
])('a stop behind a sleep %s', async (_, stop, cloudIsBackAfter, expected) => {
  const { ext, delivery, heard, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  Object.assign(ext.connector!, { isCloudConnected: false });
  setTimeout(() => Object.assign(ext.connector!, { isCloudConnected: true }), cloudIsBackAfter);
  const cancelled = withTimeout(delivery.cancel(), 2300);
  await pass(2300);
  await cancelled;
  expect(heard).toEqual(expected);
});

// The first stop is still waiting for a cloud when the second one is answered. From then on the
// machine is known to have stopped and the copy has lost its purpose. If it were sent when the
// cloud is back, behind "T2", it would end the wrong job.
test('a stop that was lost on the LAN does not end the next job when the cloud is there again', async () => {
  const answers = [never];
  const stop = () => (answers.shift() ?? (async () => ({})))();
  const { ext, delivery, heard, order, pass } = createMachine({ stop, cloudStop: async () => ({}) });
  Object.assign(ext.connector!, { isCloudConnected: false });
  void settled(delivery.cancel());
  await pass(2000);
  expect(await settled(delivery.cancel())).toBe('done');
  order('T2');
  await pass(4000);
  Object.assign(ext.connector!, { isCloudConnected: true });
  await pass(1000);
  expect(heard).toEqual(['stop', 'stop', 'T2']);
});

// The LAN answers at 1500 ms, which settles the cancel, but the copy left at about 1000 ms and
// needs 3000 ms. It can hit the machine until 4000 ms, so "T2" is still held back at 3900 ms and
// goes out in the next 100 ms.
test('the next job waits for the copy of a stop that is still on its way through the cloud', async () => {
  const { delivery, heard, order, pass } = createMachine({
    stop: () => sleep(1500),
    cloudStop: () => sleep(3000),
  });
  const cancelled = settled(delivery.cancel());
  await pass(1500);
  expect(await cancelled).toBe('done');
  const job = order('T2');
  await pass(2400);
  expect(heard).toEqual(['stop', 'cloud /new/stop']);
  await pass(100);
  expect(heard.at(-1)).toBe('T2');
  job.answer();
  expect(await job.ended).toBe('done');
});

// The reverse case: the cloud settles the cancel by 1000 ms, while the LAN request is open until
// 3000 ms. "T2" is still held back at 2900 ms and is sent by 3000 ms.
test('the next job waits for a stop that a slow LAN still carries when the cloud has brought it', async () => {
  const { delivery, heard, order, pass } = createMachine({
    stop: () => sleep(3000),
    cloudStop: async () => ({}),
  });
  const cancelled = settled(delivery.cancel());
  await pass(1000);
  expect(await cancelled).toBe('done');
  order('T2');
  await pass(1900);
  expect(heard).toEqual(['stop', 'cloud /new/stop']);
  await pass(100);
  expect(heard.at(-1)).toBe('T2');
});

test('it also waits for the copy that a second tap on stop may still need, and no longer once it is withdrawn', async () => {
  // The first stop is answered at 700 ms, too early to need a copy. The second leaves at 500 ms
  // and is answered at 1900 ms, so it gets one, which then travels for 3000 ms. At 2700 ms the job
  // still waits for that copy. The third stop, answered at once, belongs to the cancel that
  // withdraws the job.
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

describe('a cancelled upload', () => {
  // Each row gives the reports that follow the answered upload of "T1" and the number of stops
  // that cancelling it may cost. One is right while the job may still be there, including when the
  // last news concerns the job before. None is right once another task is told at work or paused,
  // or the own one has ended.
  it.each([
    ['waits on the machine', [['BEFORE_START', 'T1']], 1],
    [
      'is there, of which only its state was told at first',
      [
        ['BEFORE_START', 'T0'],
        ['BEFORE_START', 'T1'],
      ],
      1,
    ],
    ['has given way to the job of another phone', [['START_PROCESS', 'T2']], 0],
    ['has given way to one that is heard of once it is paused', [['PAUSE_PROCESS', 'T2']], 0],
    ['has ended', [['START_PROCESS', 'T1'], ['FINISH_PROCESS']], 0],
    ['may still be there, as only the job before has ended', [['CANCEL_PROCESS', 'T1']], 1],
    [
      'was named ahead of the end of the job before',
      [['BEFORE_START', 'T1'], ['CANCEL_PROCESS'], ['BEFORE_START', 'T1']],
      1,
    ],
  ])('whose job %s', async (_, reports, stops) => {
    const { delivery, heard, order, pass, report } = createMachine();
    // "T0" is the job before, so later news can be about it even if it comes without a name or
    // under the new one.
    report('BEFORE_START', 'T0');
    const job = order();
    await pass();
    job.answer();
    await job.ended;
    for (const [state, taskId] of reports) report(state!, taskId);
    await delivery.cancelUpload();
    expect(heard.filter((name) => name === 'stop')).toHaveLength(stops);
  });

  // The refusal shows that "T1" is not on the machine, and "T2" is at work there. Cancelling the
  // upload then has nothing to end, and a stop would hit the other phone's job.
  it('that was refused, as another phone was faster, leaves the job of that alone', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    report('START_PROCESS', 'T2');
    job.fail(refusal);
    expect(await job.ended).toBe('refused');
    await delivery.cancelUpload();
    expect(heard).toEqual(['T1']);
  });

  // The transfer succeeds without having announced that it was sent whole. Its success has to be
  // proof enough that the job may be on the machine, so the cancel needs a stop.
  it('of whose last bytes the phone has told nothing', async () => {
    const { delivery, heard } = createMachine();
    await delivery.transferJob(delivery.beginJob(), 'T1', async () => ({}));
    await delivery.cancelUpload();
    expect(heard).toEqual(['stop']);
  });

  // The answer to "T1" arrives after "T2" has taken its place. It must not make "T1" the current
  // upload again, or the cancel would be judged by the wrong job and "T2" would stay.
  it('ends, though the one that it has replaced is answered behind it', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    let answer!: (value: unknown) => void;
    const sending = new Promise((resolve) => {
      answer = resolve;
    });
    const former = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
    await pass();
    const job = order('T2');
    job.answer();
    await job.ended;
    answer({});
    await former;
    report('BEFORE_START', 'T2');
    await delivery.cancelUpload();
    expect(heard).toEqual(['T2', 'stop']);
  });

  // The cancel waits for the phone to break off "T1", and "T2" is sent and answered in the
  // meantime. When the old transfer finally fails, the cancel must not go on to stop the machine,
  // which holds the new job by then.
  it('leaves the next one alone, which was sent while the phone broke it off', async () => {
    const { delivery, heard, order, pass } = createMachine();
    let fail!: (error: Error) => void;
    const sending = new Promise<never>((_, reject) => (fail = reject));
    const sent = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
    await pass();
    const cancelled = delivery.cancelUpload();
    const next = order('T2');
    await pass();
    next.answer();
    expect(await next.ended).toBe('done');
    fail(new Error('canceled'));
    await Promise.all([cancelled, sent]);
    expect(heard).toEqual(['T2']);
  });

  // At 40 per cent the phone breaks the transfer off and no stop is needed at first, but a job
  // that starts all the same is stopped. At 100 per cent breaking off would come too late, so the
  // machine is stopped and the phone's cancel is not used.
  it.each([
    // It may have been more.
    [40, ['cancel', 'stop'], 'done'],
    [100, ['stop', 'stop'], 'done'],
  ])('of which the phone has sent %i per cent', async (progress, expected, outcome) => {
    const { delivery, heard, hear, pass, report } = createMachine();
    let answer!: (value: unknown) => void;
    const upload = delivery.beginJob();
    const sent = settled(
      delivery.transferJob(upload, 'T1', (onWhole) => {
        const transfer = new PhoneTransfer(upload.signal, onWhole);
        const sending = new Promise((resolve, reject) => {
          answer = resolve;
          // Breaking off makes the sending fail, as a real transfer would. The later `answer({})`
          // then changes nothing, since a promise settles once.
          transfer.onCancel(hear('cancel', async () => reject(new Error('error'))));
        });
        transfer.follow(progress);
        return transfer.settle(sending);
      }),
    );
    await pass();
    const cancelled = settled(delivery.cancelUpload());
    await pass();
    answer({});
    expect(await cancelled).toBe(outcome);
    expect(await sent).toBe('the job was cancelled');
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(expected);
  });
});

// The order is withdrawn directly, so no cancel sends a stop of its own, and the sender can't
// break off. The answer shows that the job has arrived, so it is stopped as soon as the machine
// tells of it waiting.
test('a job that was withdrawn, and that a phone without progress has sent all the same, does not stay for the button', async () => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  let answer = () => {};
  const sending = new Promise<void>((resolve) => (answer = resolve));
  const sent = settled(delivery.transferJob(delivery.beginJob(), 'T1', () => sending));
  await pass();
  ext.orders.withdraw('job');
  answer();
  expect(await sent).toBe('the job was cancelled');
  report('BEFORE_START', 'T1');
  await pass();
  expect(heard).toEqual(['stop']);

  // The mark was for "T1" and must not touch the next job, which is told in the same state.
  const next = delivery.orderJob(delivery.beginJob(), 'T2', hear('T2'));
  await pass();
  await next;
  report('BEFORE_START', 'T2');
  await pass(5000);
  expect(heard).toEqual(['stop', 'T2']);
});

// The former frame is answered after the newer one has been sent. Its cancelled order would call
// for a stop, but what the machine now shows is the newer frame. On this machine a frame has no
// name to tell the two apart, so the order of sending has to decide.
test('a frame that was sent in place of another is not stopped when that one is answered behind it', async () => {
  const { delivery, heard, hear, pass, report } = createMachine({ framesAsJob: true });
  let answer = () => {};
  const sending = new Promise<void>((resolve) => (answer = resolve));
  const former = settled(delivery.transferFrame(delivery.beginFrame(), () => sending));
  await pass();
  const frame = delivery.orderFrame(delivery.beginFrame(), hear('changed'));
  await pass();
  answer();
  await Promise.all([former, frame]);
  report('BEFORE_START');
  await pass(5000);
  expect(heard).toEqual(['changed']);
});

// An order that is already withdrawn has to fail before it replaces anything. If `beginJob` or
// `beginFrame` ended the current one first and checked the signal afterwards, the newer order
// would be lost with the old.
test('an order that was withdrawn during its checks ends neither the newer job nor the newer frame', () => {
  const { ext, delivery } = createMachine();
  const withdrawn = (['job', 'frame'] as const).map((kind) => ext.orders.begin(kind));
  ext.orders.withdraw('job', 'frame');
  const newer = [delivery.beginJob(), delivery.beginFrame()];
  expect(() => delivery.beginJob(withdrawn[0])).toThrow();
  expect(() => delivery.beginFrame(withdrawn[1])).toThrow();
  expect(newer.map(({ isCancelled }) => isCancelled)).toEqual([false, false]);
});

// Two taps in the same turn lead to one request. The later start is sent, as the record shows, and
// refused; but the machine reports the job at work, so what the user wanted is true and the call
// succeeds.
test('a second tap on start shares the first, and a job that runs has been started', async () => {
  const { delivery, heard, hear, report } = createMachine();
  await Promise.all([delivery.start(hear('start')), delivery.start(hear('start'))]);
  report('START_PROCESS', 'T1');
  await delivery.start(hear('start', () => Promise.reject(refusal)));
  expect(heard).toEqual(['start', 'start']);
});

// The check takes 300 ms and the halt comes at 100 ms, before any request to start. The start has
// to look at its order again behind the check; if it did not, the job would go on right after the
// user was told that it is held or ended.
test.each(['cancel', 'pause'] as const)(
  'a %s while a start is checked keeps it from the machine',
  async (halt) => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('PAUSE_PROCESS', 'T1');
    const started = settled(delivery.start(hear('start'), 'T1', () => sleep(300)));
    await pass(100);
    expect(await settled(delivery[halt]())).toBe('done');
    await pass(300);
    expect(await started).toBe('the job was cancelled');
    expect(heard).not.toContain('start');
  },
);

describe('whoever leaves a machine', () => {
  // Both steps belong to a lost link in these tests: listeners hear of it, and the extension does
  // its own part.
  const leave = (ext: ReturnType<typeof createMachine>['ext']) => {
    ext.emit('disconnect');
    ext.onDisconnect();
  };
  /** Up to the given percentage; the machine never answers. */
  const send = ({ delivery, hear }: ReturnType<typeof createMachine>, percentage: number) => {
    // The request has no answer, so the transfer ends only by being broken off or by the link. The
    // record shows "phone stops" when the phone itself was told to cease sending.
    const upload = delivery.beginJob();
    const sending = delivery.transferJob(upload, 'T1', (onWhole) => {
      const transfer = new PhoneTransfer(upload.signal, onWhole);
      transfer.onCancel(hear('phone stops'));
      transfer.follow(percentage);
      return transfer.settle(never());
    });
    return settled(sending);
  };

  // The sender gets the reason "disconnect" rather than a failure of the transfer. 40 per cent is
  // only what the phone knows of, so a start of "T1" after the return is still stopped.
  it('breaks off what the phone still sends, and a job that comes of it all the same is stopped', async () => {
    const machine = createMachine();
    const { ext, heard, pass, report } = machine;
    const sent = send(machine, 40);
    await pass();
    leave(ext);
    expect(await sent).toBe('disconnect');
    expect(heard).toEqual(['phone stops']);
    ext.connected = true;
    report('START_PROCESS', 'T1');
    expect(heard).toEqual(['phone stops', 'stop']);
  });

  // With everything sent, the cancel goes to the machine and leaves the transfer open for its
  // answer. Leaving must end that wait as well, or both promises would stay unsettled.
  it('also breaks off what he has cancelled and the machine is slow to take in', async () => {
    const machine = createMachine();
    const { ext, delivery, heard, pass } = machine;
    const sent = send(machine, 100);
    await pass();
    const cancelled = settled(delivery.cancelUpload());
    await pass();
    expect(heard).toEqual(['stop']);
    leave(ext);
    await Promise.all([sent, cancelled]);
    expect(heard).toContain('phone stops');
  });

  // Leaving alone keeps the cancelled task in mind, so its start after the return is stopped.
  // `forget` drops it, and the same start is let through, since the machine may belong to another
  // user's session by then.
  it.each([
    ['for good', true, []],
    ['for a while', false, ['stop']],
  ])('%s has what he cancelled without an answer stopped later: %s', async (_, isForgotten, later) => {
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { ext, delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    report('START_PROCESS', 'T1');
    expect(await settled(delivery.cancel())).toMatch('may still');
    leave(ext);
    if (isForgotten) delivery.forget();
    // The next user's screens know the machine, too.
    if (isForgotten) expect(await settled(delivery.cancel())).toBe('device not connected');
    stop = async () => ({});
    heard.length = 0;
    ext.connected = true;
    ext.emit('connected');
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toEqual(later);
  });
});

// The start has to fail while anything known of the machine speaks for another task. First both
// the report and the configs name "T2"; then the configs name nothing, and the report alone is
// enough. Once "T1" is reported, it goes out, though the configs still name no task.
test('a start is for the task that the user is shown, whatever else the machine has by now', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  const start = () => settled(delivery.start(hear('start'), 'T1'));
  const configs: { taskId?: string } = { taskId: 'T2' };
  Object.assign(ext.apis!, { getConfigs: async () => configs });
  report('BEFORE_START', 'T2');
  expect(await start()).toBe('the machine has another job by now');
  configs.taskId = undefined;
  expect(await start()).toBe('the machine has another job by now');
  report('BEFORE_START', 'T1');
  expect(await start()).toBe('done');
  expect(heard).toEqual(['start']);
});

// The machine goes on naming "T1" although "T2" was sent behind it. In both rows that name is old,
// so it must not be read as another job that stands in the way of the start.
test.each<[string, (machine: ReturnType<typeof createMachine>) => void]>([
  [
    'that it has ended',
    ({ report }) => {
      report('START_PROCESS', 'T1');
      report('FINISH_PROCESS');
    },
  ],
  ['of before the app’s start', ({ ext }) => void Object.assign(ext.deviceInfo, { taskId: 'T1' })],
])('a job is started on a machine that names the one %s until the next begins', async (_, begin) => {
  const machine = createMachine();
  const { ext, delivery, heard, hear, order, pass } = machine;
  // The configs repeat the old name for the whole test, as a machine does that changes it only
  // when the next job begins.
  Object.assign(ext.apis!, { getConfigs: async () => ({ taskId: 'T1' }) });
  begin(machine);
  order('T2').answer();
  await pass();
  expect(await settled(delivery.start(hear('start')))).toBe('done');
  expect(heard).toEqual(['T2', 'start']);
});

// "T1" is there when the start is ordered and gone when its check has ended. The task therefore
// has to be compared again behind the check, just before the request.
test('nothing begins in the place of the job for which a start is checked', async () => {
  const { delivery, heard, hear, report } = createMachine();
  report('BEFORE_START', 'T1');
  const check = async () => report('BEFORE_START', 'T2');
  expect(await settled(delivery.start(hear('start'), 'T1', check))).toBe(
    'the machine has another job by now',
  );
  expect(heard).toEqual([]);
});

// The user is still shown "T1" when "T2" appears, so a tap at that moment is meant for "T1" and
// fails. After 3 seconds the reported end has settled and "T2" may be started, although this phone
// has not sent it.
test('a phone whose job was ended elsewhere can start the next one, once its user has seen that', async () => {
  const { ext, delivery, heard, hear, order, pass, report } = createMachine();
  const start = () => settled(delivery.start(hear('start')));
  Object.defineProperty(ext, 'job', { value: { state: { taskId: 'T1' } } });
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  report('CANCEL_PROCESS', 'T1');
  report('BEFORE_START', 'T2');
  expect(await start()).toBe('the machine has another job by now');
  await pass(3000);
  expect(await start()).toBe('done');
  expect(heard).toEqual(['T1', 'start']);
});

// The same reports as in the test above, but "T1" is sent anew behind its end. The end belongs to
// the run before, so 3 seconds later the phone still waits for its own job, and a start must not
// set "T2" going.
test('a job that is sent again right behind its end is not taken for ended', async () => {
  const { delivery, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  report('CANCEL_PROCESS', 'T1');
  order('T1').answer();
  await pass(3000);
  report('BEFORE_START', 'T2');
  expect(await settled(delivery.start(hear('start')))).toBe('the machine has another job by now');
});

// The new upload is begun and not sent, as when it fails on the way. The machine may then start
// the earlier job again at the press of its button, so a start meant for "T2" must fail by itself,
// whether or not the end of "T1" was told with its name.
test.each(['T1', ''])(
  'a job whose upload has failed does not start the one before, told as "%s"',
  async (told) => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    order('T1').answer();
    await pass();
    report('FINISH_PROCESS', told);
    delivery.beginJob();
    expect(await settled(delivery.start(hear('start'), 'T2'))).toBe(
      'the job has not been sent to the machine',
    );
    order('T2').answer();
    await pass();
    expect(await settled(delivery.start(hear('start'), 'T2'))).toBe('done');
    expect(heard).toEqual(['T1', 'T2', 'start']);
  },
);

// After the refusal of "T2" the machine still holds "T1". A start is judged by the task it is
// meant for: for "T2" it fails without a request, and for "T1" it goes through.
test('nor does a job that the machine has refused', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  order('T1').answer();
  await pass();
  report('BEFORE_START', 'T1');
  const refused = order('T2');
  await pass();
  refused.fail(refusal);
  await refused.ended;
  expect(await settled(delivery.start(hear('start'), 'T2'))).toBe('the job has not been sent to the machine');
  expect(await settled(delivery.start(hear('start'), 'T1'))).toBe('done');
  expect(heard).toEqual(['T1', 'T2', 'start']);
});

// A refusal alone needs no stop, but here the machine shows the refused job waiting all the same.
// Someone could start it at the button without knowing that the app told of a failure, so it is
// cleared away.
test('what the machine could not start at once does not stay for its button, also when it tells of that behind its refusal', async () => {
  const { heard, order, pass, report } = createMachine();
  const refused = order('T1');
  await pass();
  refused.fail(refusal);
  expect(await refused.ended).toBe('refused');
  report('BEFORE_START', 'T1');
  await pass();
  expect(heard).toEqual(['T1', 'stop']);
});

describe('a phone that sleeps', () => {
  /** The page stands still, and the time goes on. */
  const fallAsleep = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

  // The length of the sleep must not wear out the mark, as the phone could hear nothing meanwhile.
  // An unnamed job counts as the cancelled one too: no rest was reported in between, unlike in the
  // tests where a machine idles for 3 seconds.
  it.each([
    [70, 'T1'],
    [700, 'T1'],
    [70, ''],
    [700, ''],
  ])('for %i s still stops what was cancelled without an answer, as task "%s"', async (seconds, taskId) => {
    let stop: () => Promise<object> = () => Promise.reject(new Error('timeout'));
    const { delivery, heard, pass, report } = createMachine({ stop: () => stop() });
    report('START_PROCESS', taskId);
    expect(await settled(delivery.cancel())).toMatch('may still');
    heard.length = 0;
    stop = async () => ({});
    fallAsleep(seconds);
    report('START_PROCESS', taskId);
    await pass(4000);
    expect(heard).toEqual(['stop']);
  });

  // Both sleeps fall into open waits, first of the order and then of the mark it leaves. 70 and
  // 700 seconds of date are gone, while the timers have run for about 3, and the mark must not be
  // thought too old.
  it('still stops the late start of an order that was cancelled before', async () => {
    const { delivery, heard, order, pass, report } = createMachine();
    const job = order();
    await pass();
    const cancelled = settled(delivery.cancel());
    await pass(3000);
    fallAsleep(70);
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
    // The limit of 10 seconds fires behind the sleep, after 1000 and 9000 ms of timers, with the
    // answer just about to arrive. A time-out that follows a sleep must therefore not be taken at
    // once for a lost answer.
    const started = settled(delivery.start(hear('start', () => withTimeout(answered, 10_000))));
    await pass(1000);
    fallAsleep(70);
    // All time-outs run at once, ahead of the answers that wait.
    await pass(9000);
    // Given between the time-out and the late answer. The stop sent now may overtake the start, so
    // another one follows behind the answer, which makes two in the record.
    const cancelled = isCancelled && settled(delivery.cancel());
    answer();
    expect(await started).toBe(outcome);
    if (cancelled) expect(await cancelled).toBe('done');
    await pass(5000);
    expect(heard).toEqual(expected);
  });

  // The frame was begun but not sent before the sleep. 20 seconds later nobody may be watching any
  // more, so it fails rather than setting out by itself. The job that was already at work gets no
  // stop for that.
  it('drops what has not reached the machine, and leaves alone what has', async () => {
    const { delivery, heard, hear, order, pass, report } = createMachine();
    order().answer();
    await pass();
    report('START_PROCESS', 'T1');
    const frame = delivery.beginFrame();
    fallAsleep(20);
    expect(await settled(delivery.orderFrame(frame, hear('frame')))).toMatch('asleep');
    await pass(5000);
    expect(heard).toEqual(['T1']);
    // What is ordered from now on is wanted.
    expect(await settled(delivery.orderFrame(delivery.beginFrame(), hear('frame')))).toBe('done');
  });

  // The sleep falls between the sending of the program and the order to begin. `announceOrder` has
  // to throw there: "order" is written behind it, so the empty record shows that the sender did
  // not get any further.
  it('does not order what is to begin with the program that it has slept over', async () => {
    const { delivery, heard, pass } = createMachine();
    const upload = delivery.beginJob();
    const sent = delivery.transferJob(upload, 'T1', async (onOrder) => {
      fallAsleep(20);
      announceOrder({ signal: upload.signal, onOrder } as OrderedRequest);
      heard.push('order');
    });
    expect(await settled(sent)).toMatch('asleep');
    await pass(5000);
    expect(heard).toEqual([]);
  });

  // The request had left before the sleep, so the machine may already be acting on it. Dropping
  // the order now would call for a stop; instead the late answer counts, and the job is done with
  // one request.
  it('leaves alone what the machine is just being sent', async () => {
    const { heard, order, pass } = createMachine();
    const job = order();
    await pass();
    fallAsleep(20);
    await pass(5000);
    job.answer();
    expect(await job.ended).toBe('done');
    expect(heard).toEqual(['T1']);
  });
});
