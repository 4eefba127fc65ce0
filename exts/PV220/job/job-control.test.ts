/*
 * Tests which orders JobControl sends for a continue, a pause and a cancel, and with which errors
 * it refuses them. The calls to the printer's API end in one mock, order, which records name and
 * request and by default answers from the answers table. createControl puts a fake printer and
 * queue around it, in which the print called task is the one that is known. A test sets the scene
 * by options or by changing answers, then looks at the recorded orders, the outcome of the
 * promise, or what givenUp remembers.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import { GivenUpPrints } from '../../printer-core/given-up-prints';
import { LastWord } from '../../printer-core/last-word';
import type { PrintingPrinter } from '../queue/printing-parts';
import { PROCESSING_INDEX } from '../queue/uv-task';
import { ModeWatch } from '../state/mode-watch';
import { JobControl } from './job-control';

const order = vi.fn(async (_name: string, _request?: unknown): Promise<unknown> => ({}));
const answers: Record<string, unknown> = {};
/**
 * Whatever name is read gives a function, so an API without an entry in answers is still callable
 * and gives undefined.
 */
const apis = new Proxy({}, { get: (_, name: string) => (request: unknown) => order(name, request) });
beforeEach(() => {
  order.mockReset().mockImplementation(async (name) => answers[name]);
  // The table is emptied in place, because the mock and the tests share this one object.
  for (const name of Object.keys(answers)) delete answers[name];
  const getDeviceTasks = { print_tasks: [], deviceProTasks: [] };
  // A closed lid and empty lists let the checks pass unless a test changes them.
  Object.assign(answers, { getPeripheralStatus: { lid: false }, getDeviceTasks });
});

/**
 * By default the print is running on a printer that is connected and free. current is the id of
 * the print that the printer works on; any id but task makes assertCurrent refuse.
 */
function createControl({
  status = 'START_PROCESS',
  isTransferring = false,
  isLost = false,
  isBusy = false,
  current = 'task',
  mode = '',
} = {}) {
  const ext = createFakeExt() as PrintingPrinter;
  const taskQueue = {
    givenUp: new GivenUpPrints(Object.assign(createFakeExt(), { storage: createFakeStorage() })),
    deviceHisTasks: [{ id: 'ended' }],
    getProcessingTask: () => ({ id: current }),
    findTaskAhead: () => undefined,
    // An id other than task is not found, which takes taskPreCheck into its branch for unknown
    // prints. processingMode is left out unless a mode is given.
    findTask: async (id: string) =>
      id === 'task' ? { id, currentStatus: status, ...(mode && { processingMode: mode }) } : undefined,
    isRipSourceTransferring: () => isTransferring,
    cancelUploadRipSource: vi.fn(async () => undefined),
    oweCancel: vi.fn(),
    stopTaskRIP: vi.fn(),
    updateTaskData: vi.fn(async () => undefined),
  };
  Object.assign(ext, {
    ...{ apis, taskQueue, modeWatch: new ModeWatch() },
    processManager: { hasTask: (id: string) => id === 'task' },
    isDeviceDisconnected: () => isLost,
    isDeviceAvailable: () => !isBusy,
    resolveActionBlockReason: () => 'it is busy',
  });
  return { control: new JobControl(ext, ext.logger, new LastWord()), taskQueue };
}

/**
 * The arguments as order records them. The request holds an action but no id of a print.
 */
const controlled = (action: string) => ['processingControl', { params: { action } }];

// PAUSE_PROCESS is one of the paused stages in job-control.ts and so gives RESUME; WAIT_START is
// not, and falls to START.
test.each([
  ['PAUSE_PROCESS', 'RESUME'],
  ['WAIT_START', 'START'],
])('a task in %s is continued by %s', async (status, action) => {
  await createControl({ status }).control.resume('task');
  // The checks before the order go through the same mock, so just the last call is compared.
  expect(order.mock.lastCall).toEqual(controlled(action));
});

describe('the user is told why a print is refused', () => {
  test('the lid is open', async () => {
    answers.getPeripheralStatus = { lid: true };
    const continued = createControl({ status: 'PAUSE_PROCESS' }).control.resume('task');
    await expect(continued).rejects.toMatchObject({ message: 'device.pv220.close_lid_to_process' });
    // The one call is the question about the lid, so RESUME was not sent.
    expect(order).toHaveBeenCalledTimes(1);
  });

  test.each([
    ['was put in meanwhile holds another ink', { inkType: 'D' }, 'status_ink_mismatch'],
    ['was taken out is still missing', { exist: false }, 'ink_not_in_place'],
  ])('the cartridge that %s', async (_, change, fault) => {
    // Six cartridges, all in place and of ink U. The change hits the first, which is why the
    // message speaks of road 1 and cyan.
    const road = [...'CMYKVW'].map((color) => ({ exist: true, color, inkType: 'U' }));
    const { control } = createControl({ status: 'PAUSE_PROCESS', mode: 'UV_PRINT' });
    answers.getInkTank = { inkRoad1: [{ ...road[0], ...change }, ...road.slice(1)] };
    const message = `device.pv220.ink_road_1：device.pv220.cyan device.pv220.${fault}`;
    await expect(control.resume('task')).rejects.toMatchObject({ message });
    // With the cartridge put right, the same control must continue the print: a refusal leaves
    // nothing behind that blocks the next try.
    answers.getInkTank = { inkRoad1: road };
    await control.resume('task');
    expect(order.mock.lastCall).toEqual(controlled('RESUME'));
  });

  test('the printer is busy, lost, or says no', async () => {
    const pause = (state: object) => createControl(state).control.pause('task');
    await expect(pause({ isBusy: true })).rejects.toEqual({ code: 'COMMON_BUSY', message: 'it is busy' });
    await expect(pause({ isLost: true })).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    // From here on each call to the printer fails, and its own error has to reach the caller.
    order.mockRejectedValue(new Error('no'));
    await expect(pause({})).rejects.toThrow('no');
  });
});

test('another phone’s print is neither paused nor continued for a task that waits behind it', async () => {
  const { control } = createControl({ current: 'theirs' });
  await expect(control.pause('task')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await expect(control.resume('task')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // Not even the lid is asked for, since assertCurrent comes before the checks that call the
  // printer.
  expect(order).not.toHaveBeenCalled();
});

test('a paused print does not go on when the phone has slept during the checks before that', async () => {
  vi.useFakeTimers();
  // Registered before the first expectation, so real timers come back even when the test fails.
  onTestFinished(() => void vi.useRealTimers());
  const { control } = createControl({ status: 'PAUSE_PROCESS' });
  // Just the first call sleeps. resume takes its send function when it is called, before the
  // checks, so the sleep falls between that moment and the order.
  order.mockImplementationOnce(async (name) => {
    sleepPhone(20);
    return answers[name];
  });
  await expect(control.resume('task')).rejects.toThrow('asleep');
  expect(order).toHaveBeenCalledOnce();
  // A new call takes a new send function, so the earlier sleep no longer counts.
  await control.resume('task');
  expect(order).toHaveBeenLastCalledWith('processingControl', { params: { action: 'RESUME' } });
});

test('when the order to continue a print gets no answer, the printer’s queue tells whether it has failed', async () => {
  const { control, taskQueue } = createControl({ status: 'PAUSE_PROCESS' });
  order.mockImplementation(async (name) => {
    if (name === 'processingControl') throw new Error('timeout');
    return answers[name];
  });
  // The queue still shows PAUSE_PROCESS, so isPrinting can't turn the lost answer into a success.
  await expect(control.resume('task')).rejects.toThrow('it may still start or go on');
  // Taken before spyOn replaces the method; read afterwards, it would be the spy itself.
  const { findTask } = taskQueue;
  const isPrinting = { id: 'task', currentStatus: 'START_PROCESS' };
  // The first lookup belongs to taskPreCheck and must still show the pause. The later ones show a
  // running print, so resume succeeds although the order timed out again.
  vi.spyOn(taskQueue, 'findTask').mockImplementationOnce(findTask).mockResolvedValue(isPrinting);
  await control.resume('task');
});

test('a print that is continued after its failed cancel is not cancelled at the next start of the app', async () => {
  const { control, taskQueue } = createControl({ status: 'PAUSE_PROCESS' });
  // Two GivenUpPrints on the same storage play two runs of the app: the second reads what the
  // first has saved.
  const phone = Object.assign(createFakeExt(), { storage: createFakeStorage() });
  taskQueue.givenUp = new GivenUpPrints(phone);
  // A begin without a confirm is what a failed cancel leaves behind.
  taskQueue.givenUp.begin('task');
  expect(new GivenUpPrints(phone).has('task')).toBe(true);
  await control.resume('task');
  expect(new GivenUpPrints(phone).has('task')).toBe(false);
});

test('a cancelled print stays cancelled, though the printer has refused to continue it', async () => {
  const { control, taskQueue } = createControl();
  await control.cancel('task');
  order.mockImplementation(async (name) => {
    if (name === 'processingControl') throw { code: 404, message: 'nothing is printed' };
    return answers[name];
  });
  await expect(control.resume('task')).rejects.toMatchObject({ message: 'nothing is printed' });
  // The refused order has started nothing, so the mark that cancel has set must survive it.
  expect(taskQueue.givenUp.has('task')).toBe(true);
});

test('a start or a pause fails when the printer knows no such print', async () => {
  const { control, taskQueue } = createControl();
  const none = () => undefined as never;
  // The app still knows the task through processManager, so assertKnown lets it pass. The pause
  // then fails because findKnownTask finds nothing, and resume because it needs a print to start.
  Object.assign(taskQueue, { getProcessingTask: none, findTask: none, findKnownTask: none });
  await expect(control.pause('task')).rejects.toBeDefined();
  await expect(control.resume('task')).rejects.toThrow('there is no print to start');
});

describe('a cancel', () => {
  test('is sent to the printer once', async () => {
    const cancels = () => order.mock.calls.filter(([name]) => name === 'cancelTask');
    const printing = createControl().control;
    // Both calls run at the same time, and singleFlightByKey gives the second the promise of the
    // first.
    await Promise.all([printing.cancel('task'), printing.cancel('task')]);
    expect(cancels()).toEqual([['cancelTask', { data: { id: 'task' } }]]);
    const { control, taskQueue } = createControl({ isTransferring: true });
    await control.cancel('task');
    expect(taskQueue.cancelUploadRipSource).toHaveBeenCalledTimes(1);
    // Still the one order from above: while the files are being sent, cancel stops the upload and
    // returns before it reaches cancelTask.
    expect(cancels()).toHaveLength(1);
  });

  test('is followed by no pause, which would hold the next print', async () => {
    const { control } = createControl();
    const pauses = () => order.mock.calls.filter(([name]) => name === 'processingControl').length;
    // Changed further down while the pause is still waiting; answers holds the same array, so the
    // printer's list changes with it.
    const deviceProTasks = [{ id: 'task', index: PROCESSING_INDEX, status: 'PRINTING' }];
    answers.getDeviceTasks = { print_tasks: [], deviceProTasks };
    const first = control.pause('task');
    await sleep(50);
    const sent = pauses();
    const halts = [first, control.cancel('task'), control.pause('task')];
    // Leaves time for a further pause to show up, if one were still to be sent.
    await sleep(600);
    // The next print takes the place of the cancelled one; a late pause would now hit it.
    deviceProTasks[0]!.id = 'theirs';
    await Promise.all(halts);
    // Both orders went out before the cancel, and neither the first pause nor the one after the
    // cancel has added a third.
    expect([sent, pauses()]).toEqual([2, 2]);
  });

  test('fails, as a pause does, for a print that the printer does not know', async () => {
    const { control, taskQueue } = createControl();
    // With a print under way, the pause would be refused as busy before it came to assertKnown.
    taskQueue.getProcessingTask = () => undefined as never;
    order.mockImplementation(async (name) => {
      if (name === 'cancelTask') throw { code: 404, message: 'no such task' };
      return answers[name];
    });
    // The same 404 is no failure here, because processManager knows this task; for an unknown one
    // it could mean that another printer has it.
    await control.cancel('task');
    for (const halt of [control.cancel('elsewhere'), control.pause('elsewhere')])
      await expect(halt).rejects.toMatchObject({ message: 'the printer has no such print' });
  });

  test('fails when the printer can’t be reached', async () => {
    const { control, taskQueue } = createControl({ isLost: true });
    await expect(control.cancel('task')).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    // Runs in the finally block of cancel, so the work on the phone stops even though the printer
    // wasn't reached.
    expect(taskQueue.stopTaskRIP).toHaveBeenCalledWith('task');
    // The cancel is noted as owed, since the print may still be going on.
    expect(taskQueue.oweCancel).toHaveBeenCalledWith('task');
    expect(order).not.toHaveBeenCalled();
  });
});
