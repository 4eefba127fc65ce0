import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { createMachine, never, refusal, settled } from './fake-machine';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['goes on only behind the pause is held again', 'PAUSE_PROCESS', [], 1],
  ['was told to go on ahead of its pause is held again', 'START_PROCESS', ['PAUSE_PROCESS'], 1],
  [
    'had gone on before its lid was opened works at the touch of its button',
    'PAUSE_PROCESS',
    ['START_PROCESS', 'PAUSE_PROCESS'],
    0,
  ],
])('a machine that %s', async (_, before, told, pauses) => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report(before, 'T1');
  ext.apis = { pause: never } as never;
  const pausing = before === 'START_PROCESS' && delivery.pause();
  ext.apis = { pause: hear('pause') } as never;
  await delivery.start(hear('start'));
  for (const state of told) report(state, 'T1');
  await pausing;
  await delivery.pause();
  heard.length = 0;
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(Array(pauses).fill('pause'));
});

const refuse = () => Promise.reject(refusal);
const lose = () => sleep(5000).then(() => Promise.reject(new Error('timeout')));

test.each([
  ['refused', [refuse], 'refused'],
  ['lost, and refused the next one', [lose, refuse], 'it may still start'],
])('a job that begins only behind the pause that its machine has %s is held all the same', async (...row) => {
  const [, answers, told] = row;
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  report('BEFORE_START', 'T1');
  await delivery.start(hear('start'));
  ext.apis = { pause: () => answers.shift()!() } as never;
  const paused = settled(delivery.pause());
  await pass(5000);
  expect(await paused).toMatch(told);
  ext.apis = { pause: hear('pause') } as never;
  report('START_PROCESS', 'T1');
  await pass();
  expect(heard).toEqual(['start', 'pause']);
});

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
  ext.apis = { pause: hear('pause again') } as never;
  report('PAUSE_PROCESS', 'T1');
  await first;
  await pass();
  expect(onPaused).not.toHaveBeenCalled();
  answer();
  await Promise.all([started, second]);
  expect(heard.at(-1)).toBe('pause again');
});

test('a second tap on start shares the first, and a job that runs has been started', async () => {
  const { delivery, heard, hear, report } = createMachine();
  await Promise.all([delivery.start(hear('start')), delivery.start(hear('start'))]);
  report('START_PROCESS', 'T1');
  await delivery.start(hear('start', () => Promise.reject(refusal)));
  expect(heard).toEqual(['start', 'start']);
});

test('a tap to go on behind a pause reaches the machine, though the start before it has no answer yet', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('BEFORE_START', 'T1');
  const start = () => settled(delivery.start(hear('start', () => sleep(2000))));
  const first = start();
  await pass(500);
  report('START_PROCESS', 'T1');
  const paused = settled(delivery.pause());
  report('PAUSE_PROCESS', 'T1');
  const second = start();
  await pass(5000);
  expect(await Promise.all([first, paused, second])).toEqual(['done', 'done', 'done']);
  expect(heard.at(-1)).toBe('start');
});

test.each<[string, (machine: ReturnType<typeof createMachine>) => unknown]>([
  ['a cancel', ({ delivery }) => delivery.cancel()],
  ['a stop of the machine', ({ delivery }) => delivery.endWithMachine()],
  ['a sleep of the phone', () => sleepPhone(20)],
])('%s ends a tap to go on that waits for the answer to the start before it', async (_, end) => {
  const machine = createMachine();
  const { delivery, heard, hear, pass, report } = machine;
  report('START_PROCESS', 'T1');
  const start = () => settled(delivery.start(hear('start', () => sleep(2000))));
  void start();
  await pass(500);
  void settled(delivery.pause());
  await pass(500);
  report('PAUSE_PROCESS', 'T1');
  const second = start();
  void end(machine);
  await pass(5000);
  expect(await second).toMatch(/cancelled|asleep/);
  expect(heard.filter((name) => name === 'start')).toHaveLength(1);
});

test('a tap to start that waits for the answer to the job is taken back by a pause', async () => {
  const { delivery, heard, hear, order, pass, report } = createMachine();
  const job = order();
  report('BEFORE_START', 'T1');
  const started = settled(delivery.start(hear('start')));
  await pass();
  const paused = settled(delivery.pause());
  job.answer();
  await pass(5000);
  expect(await Promise.all([started, paused])).toEqual(['the job is over', 'done']);
  expect(heard).not.toContain('start');
});

test('a second tap to go on that comes behind a pause is held again', async () => {
  const { delivery, heard, hear, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  const started = settled(delivery.start(hear('start', () => sleep(1000))));
  await pass();
  const paused = settled(delivery.pause());
  report('PAUSE_PROCESS', 'T1');
  await pass(1000);
  expect(await Promise.all([started, paused])).toEqual(['done', 'done']);
  heard.length = 0;
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['pause']);
});

test.each([
  ['begins', 'BEFORE_START'],
  ['goes on, behind a rest that nobody has heard of,', 'START_PROCESS'],
])('a job that %s right ahead of the refusal of its pause is paused', async (_, before) => {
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

test('a job that its machine has named only behind the start is held behind a refused pause, too', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  await delivery.start(hear('start'));
  report('BEFORE_START', 'T1');
  ext.apis = { pause: refuse } as never;
  expect(await settled(delivery.pause())).toBe('refused');
  ext.apis = { pause: hear('pause') } as never;
  report('START_PROCESS', 'T1');
  expect(heard).toEqual(['start', 'pause']);
});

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

test('a job that is still being checked beside a frame does not begin behind the pause of that', async () => {
  const { ext, delivery, heard, hear, report } = createMachine();
  ext.deviceInfo = { connected: true };
  report('FRAME_WORKING');
  const ordered = ext.orders.begin('job');
  expect(await settled(delivery.pause())).toBe('done');
  const send = async () => delivery.orderJob(delivery.beginJob(ordered), 'T1', hear('T1'));
  expect(await settled(send())).toBe('the job was cancelled');
  expect(heard).toEqual(['pause']);
});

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
  Object.assign(ext.apis!, { getConfigs: async () => ({ taskId: 'T1' }) });
  begin(machine);
  order('T2').answer();
  await pass();
  expect(await settled(delivery.start(hear('start')))).toBe('done');
  expect(heard).toEqual(['T2', 'start']);
});

test.each(['checked', 'asked for'])(
  'nothing begins in the place of the job that is %s ahead of its start',
  async (moment) => {
    const { ext, delivery, heard, hear, report } = createMachine();
    report('BEFORE_START', 'T1');
    const replaceAt = (now: string) => now === moment && report('BEFORE_START', 'T2');
    const getConfigs = async () => {
      replaceAt('asked for');
      return { taskId: 'T1' };
    };
    Object.assign(ext.apis!, { getConfigs });
    const check = async () => void replaceAt('checked');
    expect(await settled(delivery.start(hear('start'), 'T1', check))).toBe(
      'the machine has another job by now',
    );
    expect(heard).toEqual([]);
  },
);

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

test.each([
  ['the job that it was for is replaced', false],
  ['it is cancelled', true],
])('a pause without an answer is not sent again once %s', async (_, isCancelled) => {
  const { delivery, ext, heard, hear, order, pass, report } = createMachine();
  Object.assign(ext.apis!, { pause: hear('pause', never) });
  const job = order('T1');
  await pass();
  if (isCancelled) job.answer();
  report('START_PROCESS', 'T1');
  void settled(delivery.pause());
  await pass(1000);
  if (isCancelled) await delivery.cancel();
  else order('T2').answer();
  await pass();
  report('START_PROCESS', 'T2');
  heard.length = 0;
  await pass(14_000);
  expect(heard).not.toContain('pause');
});

test('a pause that was lost is sent again though the cancel behind it was refused', async () => {
  const { delivery, ext, heard, hear, order, pass, report } = createMachine({ stop: refuse });
  Object.assign(ext.apis!, { pause: hear('pause', never) });
  order('T1').answer();
  await pass();
  report('START_PROCESS', 'T1');
  void settled(delivery.pause());
  await pass(1000);
  expect(await settled(delivery.cancel())).toBe('refused');
  await pass(3000);
  expect(heard).toEqual(['T1', 'pause', 'stop', 'pause']);
});

test('a pause beside a cancel is sent at once, and again when the machine refuses to stop what it has begun late', async () => {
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
  expect(heard.slice(3)).toContain('pause');
});

test('a pause of a job whose answer comes only behind its cancel does not hold the next one', async () => {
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
  job.answer();
  await pass(14_000);
  expect(heard).toEqual(['T1', 'pause', 'stop', 'T2']);
});

test('the late end of an old job takes no pause from the next one', async () => {
  const { delivery, heard, order, pass, report } = createMachine({ isStopped: async () => true });
  order('T1').answer();
  await pass();
  expect(await settled(delivery.cancel())).toBe('done');
  const next = order('T2');
  await pass();
  void settled(delivery.pause());
  await pass();
  report('START_PROCESS', 'T1');
  await pass();
  heard.length = 0;
  next.answer();
  report('START_PROCESS', 'T2');
  await pass();
  expect(heard).toEqual(['pause']);
});

test.each([500, 8000])(
  'a pause that a machine answers between two steps holds the next one, %i ms later',
  async (ms) => {
    const { delivery, heard, hear, pass, report } = createMachine();
    report('START_PROCESS', 'T1');
    report('IDLE');
    const paused = settled(delivery.pause());
    await pass(ms);
    heard.length = 0;
    report('START_PROCESS', 'T1');
    report('PAUSE_PROCESS', 'T1');
    await pass(1000);
    expect(await paused).toBe('done');
    await delivery.start(hear('start'));
    report('START_PROCESS', 'T1');
    await pass(3000);
    expect(heard).toEqual(['pause', 'start']);
  },
);

test.each([
  [500, 'done'],
  [5000, 'refused'],
])(
  'a job whose machine refuses the pause as it rests is held at its next step, %i ms later',
  async (ms, told) => {
    const isPaused = async () => ext.deviceInfo.currentStatus === 'PAUSE_PROCESS';
    const { ext, delivery, heard, hear, pass, report } = createMachine({ isPaused });
    const answers = [async () => report('PAUSE_PROCESS', 'T1'), refuse];
    Object.assign(ext.apis!, { pause: hear('pause', async () => answers.pop()?.()) });
    report('START_PROCESS', 'T1');
    report('IDLE');
    const paused = settled(delivery.pause());
    await pass(ms);
    report('START_PROCESS', 'T1');
    await pass(1000);
    expect([await paused, heard]).toEqual([told, ['pause', 'pause']]);
  },
);

test('a job that was paused between two steps goes on at the touch of the machine’s button', async () => {
  const { delivery, heard, pass, report } = createMachine();
  report('START_PROCESS', 'T1');
  report('IDLE');
  void settled(delivery.pause());
  await pass(500);
  report('PAUSE_PROCESS', 'T1');
  await pass(60_000);
  report('START_PROCESS', 'T1');
  await pass(5000);
  expect(heard).toEqual(['pause']);
});

test.each([
  ['answered late', 1000, 'T1'],
  ['answered by a machine that names no task as it rests', 0, ''],
])('a pause between two steps, %s, holds nothing that was told to go on since', async (_, ms, taskAtRest) => {
  const { ext, delivery, heard, hear, pass, report } = createMachine();
  Object.assign(ext.apis!, { pause: hear('pause', () => sleep(ms)) });
  report('START_PROCESS', 'T1');
  report('IDLE', taskAtRest);
  void settled(delivery.pause());
  await pass(500);
  await delivery.start(hear('start'));
  await pass(3000);
  report('START_PROCESS', 'T1');
  await pass(5000);
  expect(heard).toEqual(['pause', 'start']);
});

test('the start that belongs to an upload gives way with it to the next one', async () => {
  const { delivery, heard, hear, pass } = createMachine();
  const start = hear('start', () => sleep(5000));
  const started = settled(delivery.start(start, '', undefined, delivery.beginJob()));
  await pass();
  delivery.beginJob();
  await pass(20_000);
  expect(heard).toContain('stop');
  expect(await started).toMatch('replaced');
});
