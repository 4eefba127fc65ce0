/*
 * Checks what an app shows of a job when the machine's reports come late, repeat old news or are
 * missing. The tests go through connect, which pairs a simulated machine with its extension, and
 * burn, which brings a job to START_PROCESS. Then they act on machine.job behind the extension's
 * back, send a single report with notice, or put a spy on report, through which notice passes too.
 * The machines are started once for all tests, so spies and modes must be undone before the next
 * test uses the same machine.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { type ProcessingTaskRecord, ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { startFastClock } from './fast-clock';
import { beginRest } from './join-extension';
import { laserLines } from './laser-lines';
import { createExtension, linkForTest } from './linked-extension';
import type { Machine } from './machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
beforeAll(() => startFastClock(20));
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  for (const name of ['debug', 'log', 'warn', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  // Vitest runs the returned function after each test.
  return () => vi.unstubAllGlobals();
});

async function connect(name: string) {
  const { sn, Ext } = laserLines.find((line) => line.name === name)!;
  const machine = machines.machineOf(sn);
  const ext = createExtension(Ext);
  const link = await linkForTest(ext, machine);
  // Polls, and passes at once if the status is already there. To prove a return to a status, a
  // test must first wait for the one in between.
  const shows = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
  const burn = async (taskId: string) => {
    // The machine reads program.motion when a processing job starts, so a program must be there
    // before the button is pressed.
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId });
    await shows('BEFORE_START');
    // The button starts the job only from the phase "ready" and without an obstacle; in a running
    // job it would pause it.
    machine.pressButton();
    await shows('START_PROCESS');
  };
  return { ext, machine, link, shows, burn };
}

const ended = { taskId: 'T1' };
const gavroEnded = { action: 'finish', ...ended };

// The reports name T1 while T2 burns, or say "framing", which is what a machine sends for a frame
// and which names no task at all.
test.each<[string, ...report: Parameters<Machine['notice']>]>([
  ['LR360', 'STATUS_CONTROLLER', 'WORK_FINISHED', ended],
  ['LR360', 'STATUS_CONTROLLER', 'WORK_STOPED', ended],
  ['Fennow Max', 'STATUS_CONTROLLER', 'WORK_FINISHED', ended],
  ['Gavro', '/v1/platform/device/process', '', gavroEnded],
  ['Gavro', 'STATUS_CONTROLLER', 'WORK_STOPED', ended],
  ['LR360', 'STATUS_CONTROLLER', 'WORK_STOPED', 'framing'],
  ['Fennow Max', 'STATUS_CONTROLLER', 'WORK_STOPED', 'framing'],
  ['Sablo', 'STATUS_CONTROLLER', 'WORK_STOPED', 'framing'],
  ['LR360', 'STATUS_CONTROLLER', 'WORK_PAUSED', ended],
  ['Fennow Max', 'STATUS_CONTROLLER', 'WORK_PAUSED', ended],
  ['Gavro', '/v1/platform/device/process', '', { ...gavroEnded, action: 'pause' }],
])('a %s is shown at work though it repeats an old halt', async (name, ...report) => {
  const { ext, machine, shows, burn } = await connect(name);
  await burn('T1');
  machine.job.finish();
  await sleep(1000);
  await burn('T2');
  // Collected only once T2 burns, so the states of T1 don't count. A set keeps the order of first
  // appearance: if the old report were believed, an IDLE would stand between the two expected
  // entries.
  const states = new Set<unknown>();
  ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => void states.add(currentStatus));
  machine.notice(...report);
  await sleep(2000);
  // A real pause must still get through, or an extension that ignores all halts would pass.
  machine.job.pause();
  await shows('PAUSE_PROCESS');
  expect([...states]).toEqual(['START_PROCESS', 'PAUSE_PROCESS']);
});

test.each([
  ['LR360', 'WORK_PREPARED', 'BEFORE_START'],
  ['Gavro', 'WORK_PREPARED', 'BEFORE_START'],
  ['LR360', 'WORK_PAUSED', 'PAUSE_PROCESS'],
])('a %s that goes on with its job is shown at work though it repeats %s', async (name, type, told) => {
  const { machine, shows, burn } = await connect(name);
  await burn('T1');
  machine.job.pause();
  await shows('PAUSE_PROCESS');
  machine.job.start();
  await shows('START_PROCESS');
  // The report names the running job itself, so its task id can't give it away as outdated.
  machine.notice('STATUS_CONTROLLER', type, { taskId: 'T1' });
  // The extension believes the report at first. Without this wait the next line would pass on the
  // START_PROCESS from before the report.
  await shows(told);
  await shows('START_PROCESS');
});

test.each(['LR360', 'Gavro'])(
  'a %s is shown at rest though it repeats the start of its job',
  async (name) => {
    const { machine, shows, burn } = await connect(name);
    await burn('T1');
    machine.job.stop();
    await shows('CANCEL_PROCESS');
    // The job has been stopped, yet this start names the right task. It is shown for a while, and
    // then the extension has to find its way back to IDLE.
    machine.notice('STATUS_CONTROLLER', 'WORK_STARTED', { taskId: 'T1' });
    await shows('START_PROCESS');
    await shows('IDLE');
  },
);

test.each(['Sablo', 'LR360'])('a job ends on the screen though a %s does not report it', async (name) => {
  const { ext, machine, shows, burn } = await connect(name);
  await burn('T1');
  // The original method is kept, as calling machine.report inside the spy would call the spy
  // again.
  const { report } = machine;
  const silence = vi.spyOn(machine, 'report').mockImplementation((told) => {
    // Only the reports about work are lost. A MODE_CHANGE still arrives, but it doesn't tell an
    // end from a rest.
    if (!told.type.startsWith('WORK_')) report.call(machine, told);
  });
  onTestFinished(() => silence.mockRestore());
  machine.job.finish();
  await sleep(15_000);
  // The machine may only be resting between two steps.
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  // The end must not show in the first 15 seconds, but has to after about 30.
  await sleep(15_000);
  await shows('IDLE');
  expect(ext.isHeadAtJob).toBe(false);
});

test.each(['Sablo', 'LR360', 'Gavro'])('a %s that goes on unreported is shown at work', async (name) => {
  const { ext, machine, shows, burn } = await connect(name);
  await burn('T1');
  machine.job.pause();
  await shows('PAUSE_PROCESS');
  // Here every report is lost, so the extension can't learn from one that its own order was
  // carried out.
  const silence = vi.spyOn(machine, 'report').mockReturnValue();
  onTestFinished(() => silence.mockRestore());
  await ext.job!.start();
  await shows('START_PROCESS');
});

test.each(['Sablo', 'LR360'])('a %s that rests is shown at work after a second "start"', async (name) => {
  const { ext, machine, burn } = await connect(name);
  await burn('T1');
  await ext.job!.start();
  // The rest begins at once; only the function that beginRest returns waits for the end of the
  // test.
  onTestFinished(beginRest(machine));
  await sleep(8000);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test.each<[string, ...report: Parameters<Machine['notice']>]>([
  ['Sablo Max', 'STATUS_CONTROLLER', 'WORK_FAILED', ended],
  ['Gavro', '/v1/platform/device/state', '', { mode: 'Error' }],
])('the failed job of a %s is not taken for one that rests', async (name, ...report) => {
  const { ext, machine, shows, burn } = await connect(name);
  await burn('T1');
  // Hides what stop reports, so that the failure sent below is the first news of the end.
  const silence = vi.spyOn(machine, 'report').mockReturnValue();
  machine.job.stop();
  silence.mockRestore();
  machine.notice(...report);
  // Idle mode alone could also mean a rest; the failure before it has to settle the matter.
  machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' });
  await shows('IDLE');
  expect(ext.isHeadAtJob).toBe(false);
});

test('a job that a Sablo breaks off with an error does not stay shown as running', async () => {
  const { machine, shows, burn } = await connect('Sablo');
  // A mode lasts until another one is set, so P_ERROR would still hold in the next test with this
  // machine.
  onTestFinished(() => machine.setMode('P_IDLE'));
  await burn('T1');
  const silence = vi.spyOn(machine, 'report').mockReturnValue();
  machine.job.stop();
  silence.mockRestore();
  machine.setMode('P_ERROR');
  await shows('IDLE');
});

test.each(['LR360', 'Fennow Max'])('a %s refuses a reset in a job that began unreported', async (name) => {
  const { ext, machine } = await connect(name);
  const silence = vi.spyOn(machine, 'report').mockReturnValue();
  // Needed even in silence: the spy drops the reports, but the machine still records what it burns
  // and reads the program for that.
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
  machine.job.start();
  silence.mockRestore();
  // The cast reaches a method that the type of ext doesn't offer. Taken off its object, it needs
  // ext as "this".
  const { resetFactory } = ext as unknown as { resetFactory(): Promise<true> };
  await expect(resetFactory.call(ext)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
});

test.each(['LR360', 'Gavro'])(
  "a job that a %s has broken off without a report does not count as finished when another phone's job ends",
  async (name) => {
    // A new factory is an empty database, so no record named "own" is left from another test.
    const store = new ProcessingTaskStore(new IDBFactory());
    BaseProcessManager.setTaskStore(store);
    const { ext, machine, link, shows, burn } = await connect(name);
    const { snCode = '' } = ext.deviceInfo;
    machine.configs.taskId = 'own';
    // The record has to exist before the job burns: its task id and serial number let the
    // extension recognise the job as its own.
    await store.put({ taskId: 'own', snCode, stage: 'START_PROCESS' } as ProcessingTaskRecord);
    await burn('own');
    await vi.waitFor(() => expect(ext.processManager!.state.isLocalTask).toBe(true));
    // Everything up to findLink happens unheard: "own" is broken off and "next" already burns when
    // the extension returns.
    link.loseLink();
    machine.job.stop();
    machine.configs.taskId = 'next';
    machine.job.prepare({ kind: 'processing', taskId: 'next' });
    machine.job.start();
    const told = vi.spyOn(ext, 'emitExtMsg');
    const news = () => told.mock.calls.filter(([message]) => message === 'ext:native:toast');
    await link.findLink();
    await shows('START_PROCESS');
    await sleep(10_000);
    // After this message the user would look at his job, and reach into a laser that burns.
    expect(news()).toEqual([]);
    machine.job.finish();
    await sleep(30_000);
    // Once the bed is free the user is told exactly once, and the stored task is closed as IDLE.
    expect([news().length, (await store.get('own'))?.stage]).toEqual([1, 'IDLE']);
  },
);

// The number is how many toasts are due: one if the job ended without the app, none if the user
// ended it there himself.
test.each([
  ['LR360', 'finished', 1],
  ['Gavro', 'stopped', 1],
  ['LR360', 'cancelled', 0],
  ['LR360', 'taken back', 0],
] as const)(
  'a job that a %s has %s without a report is shown as ended, unless its user knows',
  async (name, end, times) => {
    const store = new ProcessingTaskStore(new IDBFactory());
    BaseProcessManager.setTaskStore(store);
    const { ext, machine, shows, burn } = await connect(name);
    machine.configs.taskId = 'own';
    const { snCode = '' } = ext.deviceInfo;
    await store.put({ taskId: 'own', snCode, stage: 'START_PROCESS' } as ProcessingTaskRecord);
    await burn('own');
    await vi.waitFor(() => expect(ext.processManager!.state.isLocalTask).toBe(true));
    const told = vi.spyOn(ext, 'emitExtMsg');
    const { report } = machine;
    const silence = vi.spyOn(machine, 'report').mockImplementation((news) => {
      if (!news.type.startsWith('WORK_')) report.call(machine, news);
    });
    // The first two act on the machine, the others go through the app's process manager.
    const ends = {
      finished: () => machine.job.finish(),
      stopped: () => machine.job.stop(),
      cancelled: () => ext.processManager!.cancelProcessing(),
      'taken back': () => ext.processManager!.cancelUploadGCode!(),
    };
    await ends[end]();
    await sleep(30_000);
    silence.mockRestore();
    await shows('IDLE');
    // Leaves time for a second toast, which the exact count below would catch.
    await sleep(30_000);
    expect(told.mock.calls.filter(([message]) => message === 'ext:native:toast')).toHaveLength(times);
  },
);
