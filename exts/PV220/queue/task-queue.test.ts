/*
 * Drives prints from the order to the announcement of their source, against a fake printer that
 * keeps its queue in memory. Every test builds a printer of its own. The tests read the requests
 * in `steps`, the printer's queue in `tasks` and the reports of the transfer in `statuses`. A
 * start answers once the order stands, while packing and sending run on, so a test has to wait for
 * `success` or `failure` before it judges the transfer. `hold` stops a request until it is
 * released, and `refuse` makes one fail, which puts cancels, lost links and new starts of the app
 * at an exact moment.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { askUntilTold, sleep } from '@/common/timing';
import { filesOf } from '../../printer-core/phone';
import { readTaskList, type UvReportedTask } from '../api/task-answers';
import type { CheckedPrinter } from '../checks/checked-printer';
import { findColdHead, needsHeadSwitch } from '../checks/head-rules';
import { UvSku } from '../model/hardware';
import { createQueuePrinter } from './fake-queue-printer';
import type { PrintingPrinter } from './printing-parts';

// A global that one test has stubbed would otherwise stay in place for the tests after it.
afterEach(() => void vi.unstubAllGlobals());

/**
 * The parameters in the folder of kept sources. The tests take this file as the sign that a job
 * can be continued: without it the job counts as one that lies on another phone.
 */
const snapshotOf = (id: string) => `/app/PV220/resume/${id}/prn_param.json`;

test('a print is created, packed, sent and announced', async () => {
  const { ext, steps, tasks, files, statuses } = createQueuePrinter();
  const result = await ext.processManager.startTask({}, {});
  expect(result).toEqual({ code: 0, msg: 'success', taskId: 'T1' });
  // The answer above came before the transfer was over, so its end is awaited separately.
  await vi.waitFor(() => expect(statuses).toContain('success'));
  // Requests for calibration, waveforms and power losses are left out by name. The rest must match
  // exactly, so a step that is repeated or comes out of order fails the test as well.
  expect(steps.filter((name) => !/Cali|Wave|PowerDown/.test(name))).toEqual([
    'startPrintingCheck',
    'createTask',
    'prepareRipSourceZip',
    'processingUpload',
    'notifyTaskInfo',
  ]);
  expect(tasks).toMatchObject([{ id: 'T1', name: 'Sign' }]);
  // The kept copy outlives the transfer, since a power loss may come at any time during the print.
  expect(files.has(snapshotOf('T1'))).toBe(true);
  expect(ext.processManager.getProcessingState()).toMatchObject({ taskId: 'T1', isLocalTask: true });
});

test('a full phone keeps no half of a print’s files to continue with after a power loss', async () => {
  const { ext, files, statuses } = createQueuePrinter();
  // The copy writes the parameters before it fails. That is the dangerous half: the folder would
  // pass for a complete one, though the other files are not there.
  const full = vi.spyOn(ext.fileHelper, 'copy').mockImplementation(async (_, target) => {
    files.set(`${target}/prn_param.json`, {});
    throw new Error('no space left');
  });
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(statuses).toContain('success'));
  // Without this the next expectation would also hold if nothing had ever been copied.
  expect(full).toHaveBeenCalled();
  expect(files.has(snapshotOf('T1'))).toBe(false);
});

// Two kinds of damaged storage: nothing at all, and a list whose only entry is null. Reading
// either must not end the start, nor may the failing write below.
test.each([null, [null]])('a full phone that has kept %j still prints', async (kept) => {
  const { ext, statuses } = createQueuePrinter();
  vi.spyOn(ext.storage, 'get').mockReturnValue(kept);
  vi.spyOn(ext.storage, 'set').mockImplementation(() => {
    throw new Error('the quota has been exceeded');
  });
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  await vi.waitFor(() => expect(statuses).toContain('success'));
});

describe('a cancel wins', () => {
  // The requests of a start in their order, from the check before the task exists to the
  // announcement after which the printer may begin. A cancel has to work in each of these gaps.
  const moments = [
    'startPrintingCheck',
    'createTask',
    'getPrinterCaliFile',
    'prepareRipSourceZip',
    'processingUpload',
    'notifyTaskInfo',
  ];
  test.each(moments)('during %s', async (moment) => {
    const { ext, steps, tasks, statuses, hold } = createQueuePrinter();
    const release = hold(moment);
    const start = ext.processManager.startTask();
    // The cancel must come while the request is under way, not before it, so the test waits until
    // the step has been noted.
    await vi.waitFor(() => expect(steps).toContain(moment));
    await ext.processManager.cancelProcessing();
    release();
    await start;
    // Work that takes turns runs one after the other. Once this empty piece has had its turn, what
    // the cancelled start had queued before it is over.
    await ext.processing.runExclusive('project', async () => undefined);
    await vi.waitFor(() => expect(tasks).toEqual([]));
    // Only what follows the held request counts. When `notifyTaskInfo` itself is held, it stands
    // in the list once already, and the slice begins behind it, so only a second announcement
    // would fail.
    expect(steps.slice(steps.indexOf(moment) + 1)).not.toContain('notifyTaskInfo');
    // The printer's own report of the cancel arrives late. It must not make the task count as this
    // phone's job again.
    ext.updateDeviceInfo({ currentStatus: 'CANCEL_PROCESS', taskId: 'T1' });
    expect(ext.processManager.getProcessingState().isLocalTask).toBe(false);
    // The next print must not pass for the cancelled one.
    expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
    await vi.waitFor(() => expect(statuses).toContain('success'));
  });

  test('also when the printer gets it only after the link is back', async () => {
    const { ext, steps, tasks, printer, hold } = createQueuePrinter();
    const release = hold('processingUpload');
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(steps).toContain('processingUpload'));
    printer.isReachable = false;
    // The transfer is aborted in any case, but the cancel fails for the caller, as the printer
    // still keeps the task.
    await expect(ext.processManager.cancelProcessing()).rejects.toThrow('not confirmed');
    release();
    // The printer has not heard of the cancel yet, so the task is still listed and the phone has
    // to remember that it owes the cancel.
    expect(tasks).toHaveLength(1);
    printer.isReachable = true;
    // No second cancel is ordered here: reading the queue over the restored link is enough to send
    // the one that is owed.
    await ext.taskQueue.updateTaskData();
    await vi.waitFor(() => expect(tasks).toEqual([]));
  });
});

test('a pause is sent within a second, though the printer does not tell its queue', async () => {
  const { ext, steps, statuses, print } = createQueuePrinter();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(statuses).toContain('success'));
  print();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This promise never settles. A pause that waited for the queue would hang here and never reach
  // the printer.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockReturnValue(new Promise(() => {}));
  // Not awaited, as it may not end while the queue is silent. Only the request that it sends
  // within the second is of interest.
  ext.processManager.pause().catch(() => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  expect(steps).toContain('processingControl');
});

test('a print is followed, though the printer gives it the name of a cancelled or ended one', async () => {
  const { ext, steps, tasks, statuses, printer, hold, print, end } = createQueuePrinter();
  const { processManager, taskQueue } = ext;
  const release = hold('createTask');
  const start = processManager.startTask();
  await vi.waitFor(() => expect(steps).toContain('createTask'));
  // The order is still under way, so the printer makes T1 only for a print that is already
  // cancelled.
  await processManager.cancel();
  release();
  await start;
  await vi.waitFor(() => expect(tasks).toEqual([]));
  // The first round reuses the name of a cancelled order and ends as finished. The second round
  // reuses the name of that finished print and is then cancelled, which must still reach the new
  // task.
  for (const isEnded of [false, true]) {
    // The printer numbers its tasks from this count, so the next one is called T1 again.
    printer.count = 0;
    expect(await processManager.startTask()).toMatchObject({ taskId: 'T1' });
    await vi.waitFor(() => expect(statuses.at(-1)).toBe('success'));
    print();
    await taskQueue.updateTaskData();
    if (isEnded) await processManager.tasks.cancel('T1');
    else end('T1', 'FINISHED');
    expect(tasks).toEqual([]);
    // The phone has to see the queue without T1 once, before the next round brings a new task of
    // that name.
    await taskQueue.updateTaskData();
  }
});

test('the user’s answer to a warning counts only for its own start, also when that fails', async () => {
  const { ext } = createQueuePrinter();
  // The order of these names is the order of the columns in the rows expected below.
  const flags = ['suppressHeadTempCheckOnce', 'suppressHeadTempHighOnce', 'suppressHeadProtectCheckOnce'];
  const seen: unknown[][] = [];
  // Notes the flags as the check sees them, and then fails. A flag that is only put back after a
  // successful start would show up in the next row.
  ext.startPrintingCheck = async () => {
    seen.push(flags.map((flag) => ext.reactiveData[flag]));
    throw { key: 'detectLid', message: 'open' };
  };
  await ext.processManager.startTask({ headTempAction: 'skipHigh', headProtectAction: 'skip' });
  await ext.processManager.startTask({ headTempAction: 'skip' });
  await ext.processManager.startTask();
  // `skipHigh` with `skip` sets the second and third flag, and `skip` alone for the temperature
  // sets the first. The last start gives no answer, and its row of false shows that nothing was
  // left over.
  expect(seen).toEqual([
    [false, true, true],
    [true, false, false],
    [false, false, false],
  ]);
});

test('who prints in spite of two warnings about the heads is not asked for ever', async () => {
  const { ext } = createQueuePrinter();
  const cold = { exit_state: true, work_state: 1, temp: 20 };
  // Both heads are equally cold and differ only in their ink road, so each of the two rules below
  // has something to object to.
  const heads = [1, 2].map((ink_road) => ({ ...cold, ink_road }));
  Object.assign(ext.apis!, { getPrinterHeadInfo: async () => ({ printer_head_param: heads }) });
  Object.assign(ext.deviceInfo, { sku: UvSku.DOUBLE_UV_DTG });
  // Runs the two real rules one after the other. The head switch is judged first, so its warning
  // hides the one about cold heads until it has been answered.
  ext.startPrintingCheck = async (type) => {
    if (await needsHeadSwitch(ext as CheckedPrinter)) throw { key: 'detectHeadProtect' };
    if (await findColdHead(ext as CheckedPrinter)) throw { key: 'detectHeadTemp' };
    return ext.taskQueue.createTask(type);
  };
  const awake = { headProtectAction: 'skip' };
  const tooCold = { headTempAction: 'skip' };
  const codes: number[] = [];
  // The user gives up once, and begins anew.
  for (const answer of [{}, awake, tooCold, {}, awake, tooCold, awake]) {
    codes.push((await ext.processManager.startTask(answer)).code);
  }
  // -2104 stands for the head switch and -2101 for the cold head. The last start succeeds with
  // `awake` alone because the `tooCold` given just before still counts. The empty answer in the
  // middle forgets it: otherwise the fifth start would give 0 instead of -2101.
  expect(codes).toEqual([-2104, -2101, -2104, -2104, -2101, -2104, 0]);
});

test('the shown state of the printer does not grow with its history', async () => {
  const { ext, history } = createQueuePrinter();
  // Reads the queue first, so that the length is that of the state after the newest history has
  // been taken in.
  const sizeOf = async () => {
    await ext.taskQueue.updateTaskData();
    return JSON.stringify(ext.deviceInfo).length;
  };
  const add = (id: string) => history.push({ id, status: 'FINISHED' });
  // Ids of one letter keep the length comparable: an entry that takes the place of another one
  // does not change it.
  for (const id of ['a', 'b']) add(id);
  const size = await sizeOf();
  // A hundred more ended prints. If the state held the whole history, its text would grow with
  // each of them.
  for (let count = 0; count < 100; count++) add('c');
  expect(await sizeOf()).toBe(size);
});

test('an upload fails when the printer refuses the print', async () => {
  const { ext } = createQueuePrinter();
  ext.apis!.createTask = async () => Promise.reject(new Error('refused'));
  // The caller gets the key of a text for the user, not the printer's own word `refused`.
  const message = 'device.pv220.create_task_failed';
  expect(await ext.processManager.uploadGCode()).toMatchObject({ code: -1, message });
});

test.each([
  ['no answer', () => Promise.reject(new Error('wsRequest timeout'))],
  ['an answer without its id', async () => ({ id: null })],
])('a print whose order got %s is sent all the same', async (_, answer) => {
  const { ext, tasks, statuses } = createQueuePrinter();
  const { createTask } = ext.apis!;
  // The printer does make the task, and only its answer is spoiled. The phone therefore has to
  // find the id in the printer's queue.
  ext.apis!.createTask = async (request) => {
    await createTask!(request);
    return answer() as never;
  };
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0, taskId: 'T1' });
  await vi.waitFor(() => expect(statuses).toContain('success'));
  // The order must not be repeated when its answer is missing, or the print would lie in the queue
  // twice.
  expect(tasks).toHaveLength(1);
});

test.each([
  { isFaster: true, code: 0, printed: ['Sign', 'Theirs'] },
  { isFaster: false, code: -1, printed: ['Theirs'] },
])('when two phones find the printer free, only the faster one prints: %o', async (row) => {
  const { ext, tasks, add } = createQueuePrinter();
  ext.currentModeData = { mode: 'UV_PRINT' };
  const { createTask } = ext.apis!;
  // The other phone's print is put in just before or just after this one's order, so the place in
  // the queue decides who was faster.
  ext.apis!.createTask = async (request) => {
    if (!row.isFaster) add('Theirs');
    const answer = await createTask!(request);
    if (row.isFaster) add('Theirs');
    return answer as never;
  };
  expect(await ext.processManager.startTask()).toMatchObject({ code: row.code });
  // The slower phone takes its own print back: it was ordered for a free printer, and would
  // otherwise begin unattended after the other one.
  expect(tasks.map(({ name }) => name)).toEqual(row.printed);
});

test('a print whose order was cut off by a lost link is cancelled once the printer is back', async () => {
  const { ext, tasks, printer, add } = createQueuePrinter();
  // Stands before the lost order in the queue, so a cancel that simply took the first task would
  // hit the wrong print.
  add('Sign of another phone');
  const { createTask } = ext.apis!;
  ext.apis!.createTask = async (request) => {
    await createTask!(request);
    // The link breaks after the printer has made the task and before the phone learns its id.
    printer.isReachable = false;
    throw new Error('device disconnected');
  };
  expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
  // The start has failed for the user, yet its task is still there: without a link it cannot be
  // taken back at once.
  expect(tasks).toHaveLength(2);
  printer.isReachable = true;
  await ext.taskQueue.updateTaskData();
  await vi.waitFor(() => expect(tasks).toMatchObject([{ name: 'Sign of another phone' }]));
});

test('the next print is not cancelled in place of a lost order, whenever the queue is read', async () => {
  // Each round delays the answer to the order by one more turn of the microtask queue. The reading
  // of the queue thus ends before, during and after the moment when the phone learns the new id.
  for (let ticks = 0; ticks < 20; ticks++) {
    const { ext, tasks } = createQueuePrinter();
    const { createTask } = ext.apis!;
    // This order never reaches the printer. The phone can't tell that from a lost answer, so it
    // goes on looking for a task to cancel.
    ext.apis!.createTask = () => Promise.reject(new Error('device disconnected'));
    expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
    ext.apis!.createTask = async (request) => {
      const answer = await createTask!(request);
      // The new task is listed already, but the phone has no id for it yet. This is when it could
      // be mistaken for the lost order.
      void ext.taskQueue.updateTaskData();
      for (let tick = 0; tick < ticks; tick++) await undefined;
      return answer as never;
    };
    expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
    // Gives a wrong cancel the time to arrive, as the start may be over before it.
    await sleep(0);
    expect(tasks, `after ${ticks} ticks`).toHaveLength(1);
  }
});

test('another phone’s print with the same name is not cancelled in place of a lost order', async () => {
  const { ext, tasks, printer, add } = createQueuePrinter();
  let ordered = { name: '' };
  ext.apis!.createTask = async (request) => {
    // The order is kept so that the other phone's print can carry the same name and the same data.
    ordered = request!.data as typeof ordered;
    printer.isReachable = false;
    throw new Error('device disconnected');
  };
  expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
  add(ordered.name, ordered);
  tasks[0]!.index = 0;
  printer.isReachable = true;
  await ext.taskQueue.updateTaskData();
  // A wrong cancel would be sent without being awaited, so the test lets it run before it counts
  // the tasks.
  await sleep(0);
  expect(tasks).toHaveLength(1);
});

test.each([
  ['at once', async () => {}, []],
  ['once the phone has read the queue', (ext) => ext.taskQueue.updateTaskData(), []],
  ['once the user has ordered it again', (ext) => ext.processManager.startTask(), ['T1']],
] satisfies [string, (ext: PrintingPrinter) => Promise<unknown>, string[]][])(
  'a print that the printer makes late, after its order has failed, is removed %s',
  async (_, meanwhile, left) => {
    const { ext, tasks } = createQueuePrinter();
    const { createTask } = ext.apis!;
    let arrive = () => {};
    // The first order only fails on the phone. The real request is put aside and reaches the
    // printer when `arrive` is called.
    ext.apis!.createTask = async (request) => {
      arrive = () => void createTask!(request);
      // Only the first order is late. One that the user gives meanwhile goes through at once and
      // becomes T1, so the late print becomes T2.
      ext.apis!.createTask = createTask!;
      throw new Error('wsRequest timeout');
    };
    expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
    await meanwhile(ext);
    arrive();
    // The late print comes on top of those that are to stay: one task in the first two cases, two
    // after a second order. Without this wait the queue could be right simply because nothing had
    // arrived.
    await vi.waitFor(() => expect(tasks).toHaveLength(left.length + 1));
    await ext.taskQueue.updateTaskData();
    await vi.waitFor(() => expect(tasks.map(({ id }) => id)).toEqual(left));
  },
);

test('of two prints without a confirmed order, the second one is sent', async () => {
  const { ext, tasks, printer, statuses } = createQueuePrinter();
  const { createTask } = ext.apis!;
  ext.apis!.createTask = async (request) => {
    await createTask!(request);
    // After the first order the count is 1 and the link is gone. After the second it is 2 and the
    // link holds, so only the second print can be looked up.
    printer.isReachable = printer.count > 1;
    throw new Error('wsRequest timeout');
  };
  expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
  printer.isReachable = true;
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0, taskId: 'T2' });
  await vi.waitFor(() => expect(statuses).toContain('success'));
  // T1 is the print whose start had failed. It is cancelled, and the search for it must not take
  // T2 instead.
  expect(tasks).toMatchObject([{ id: 'T2' }]);
});

test('two quick taps on start print once', async () => {
  const { ext, tasks } = createQueuePrinter();
  // Both starts begin before either has been answered, so the second one must be refused by what
  // the first has set at once, not by the printer's queue.
  const results = await Promise.all([ext.processManager.startTask(), ext.processManager.startTask()]);
  expect(results).toMatchObject([{ code: 0 }, { code: -1, msg: 'device.pv220.task_running_wait' }]);
  expect(tasks).toHaveLength(1);
});

test('the prepared job stays as it is until it is packed', async () => {
  const { ext, steps, hold } = createQueuePrinter();
  const release = hold('prepareRipSourceZip');
  await ext.processManager.startTask();
  const estimate = vi.fn(async () => undefined);
  // The estimate would change the prepared job. It has to wait for its turn, which the start keeps
  // until the package is made.
  const estimated = ext.processing.runExclusive('estimate', estimate);
  await vi.waitFor(() => expect(steps).toContain('prepareRipSourceZip'));
  // The start has answered long ago, but its packing is still held. Its turn must not end with its
  // answer.
  expect(estimate).not.toHaveBeenCalled();
  release();
  await estimated;
});

test('a job whose files do not arrive is deleted from the printer', async () => {
  const { ext, tasks, statuses } = createQueuePrinter();
  ext.apis!.processingUpload = async () => Promise.reject(new Error('disk full'));
  // The order itself has succeeded, so the start reports no failure. That of the transfer shows
  // only in the status and in the last error.
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  // Without its source the printer would wait for ever and take no other job, so the task is given
  // up.
  await vi.waitFor(() => expect(tasks).toEqual([]));
  expect(statuses.at(-1)).toBe('failure');
  const { lastError } = ext.processManager.getProcessingState();
  expect(lastError).toBe('[PV220 ProcessManager] uploadRipSource failed: disk full');
});

test('a job whose package a full phone has left empty is not sent', async () => {
  const { ext, steps, tasks, statuses } = createQueuePrinter();
  // A full phone can leave a file without content. Sending it would look like success, so the
  // transfer must fail before the request.
  vi.spyOn(filesOf(ext), 'read2Blob').mockResolvedValue(new Blob());
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  await vi.waitFor(() => expect(tasks).toEqual([]));
  expect(statuses.at(-1)).toBe('failure');
  expect(steps).not.toContain('processingUpload');
});

test('a transfer that was interrupted by the end of the app is done again', async () => {
  const { ext, steps, tasks, hold, startApp } = createQueuePrinter();
  // Only on a roll does a transfer go on after a new start of the app. In the other modes it is
  // given up, as something else may lie in the printer by then.
  ext.currentModeData = { mode: 'ROLL_MATERIAL' };
  const release = hold('processingUpload');
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(steps).toContain('processingUpload'));
  // The new app finds the printer's queue and the phone's files as they were, but knows nothing of
  // the transfer that was running.
  startApp();
  await ext.taskQueue.updateTaskData();
  // The first upload belongs to the old app and is still held. The second one shows that the new
  // app has begun the transfer again.
  await vi.waitFor(() => expect(steps.filter((name) => name === 'processingUpload')).toHaveLength(2));
  release();
  await vi.waitFor(() => expect(steps).toContain('notifyTaskInfo'));
  expect(tasks).toMatchObject([{ id: 'T1' }]);
});

test('a job whose files the phone had kept only in part when the app ended is cancelled', async () => {
  const { ext, files, tasks, steps, startApp } = createQueuePrinter();
  files.set('/app/PV220/preview/uv/layer.png', '');
  const copies = vi.spyOn(ext.fileHelper, 'copy').mockImplementation(async (from, to) => {
    // Copies in the order of the names and stops for ever at the layer. Whatever sorts before it
    // is there when the app ends, and the layer is missing.
    for (const path of [...files.keys()].filter((name) => name.startsWith(from)).sort()) {
      if (path.endsWith('layer.png')) await new Promise(() => undefined);
      files.set(path.replace(from, to), files.get(path));
    }
  });
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(copies).toHaveBeenCalled());
  // The new app gets the real copy back; only the old one is stuck.
  copies.mockRestore();
  startApp();
  await ext.taskQueue.updateTaskData();
  await vi.waitFor(() => expect(tasks).toEqual([]));
  expect(steps).not.toContain('processingUpload');
});

test('a job of another phone is neither shown nor touched', async () => {
  const { ext, tasks, add, end, print, steps } = createQueuePrinter();
  // Made without this app's start, so it counts as the print of another phone.
  const { id } = add('Door signs');
  print();
  await ext.taskQueue.updateTaskData();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: id });
  expect(ext.processManager.getProcessingState().stage).toBe('IDLE');
  await ext.processManager.cancelUpload();
  for (const command of ['pause', 'continueProcess', 'cancel'] as const) {
    // The commands are refused rather than sent, because they would act on the print of somebody
    // else.
    await expect(ext.processManager[command]()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  }

  // This phone's print waits for that one.
  await ext.processManager.startTask();
  // This phone's print waits behind the other one, so there is still nothing of its own to show.
  expect(ext.processManager.getProcessingState().stage).toBe('IDLE');
  expect(tasks.map(({ id }) => id)).toEqual([id, 'T2']);
  end(id, 'FINISHED');
  await ext.taskQueue.updateTaskData();
  // Checked at the very end: none of the commands, nor the end of the other print, may have led to
  // a cancel.
  expect(steps).not.toContain('cancelTask');
});

test('the app follows the job that is being printed, and then the next one', async () => {
  const { ext, print, end } = createQueuePrinter();
  const state = () => ext.processManager.getProcessingState();
  await ext.processManager.startTask();
  print();
  await ext.taskQueue.updateTaskData();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  await ext.processManager.startTask();
  // The second order must not take over the display while T1 is still being printed.
  expect(state()).toMatchObject({ stage: 'START_PROCESS', taskId: 'T1', isLocalTask: true });

  end('T1', 'FINISHED');
  print();
  await ext.taskQueue.updateTaskData();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T2' });
  await vi.waitFor(() =>
    expect(state()).toMatchObject({ stage: 'START_PROCESS', taskId: 'T2', isLocalTask: true }),
  );
});

test.each([
  ['that was printed completely, counts as finished', { printNum: 3, frameIndex: 3 }, 'FINISH_PROCESS'],
  ['whose copies are not counted, counts as finished', { printNum: 3 }, 'FINISH_PROCESS'],
  ['that ended between two copies, counts as cancelled', { printNum: 3, frameIndex: 2 }, 'CANCEL_PROCESS'],
])('a print that the printer lists as cancelled, and %s', async (_, copies, stage) => {
  const { ext, tasks, print, end } = createQueuePrinter();
  await ext.processManager.startTask();
  await ext.processManager.startTask();
  // The passes are complete in all three cases, so only the copies decide: 3 of 3 is finished, 2
  // of 3 is cancelled, and without a count of copies the full passes are enough.
  Object.assign(tasks[0]!, { currentPrintPass: 20, totalPrintPass: 20, ...copies });
  print();
  await ext.taskQueue.updateTaskData();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  const stages: string[] = [];
  // The stages are collected as they come, since the app turns to the next print and the state no
  // longer shows how the first one ended.
  ext.processManager.onStepChange((stage) => void stages.push(stage));
  end('T1', 'CANCELED');
  print();
  await ext.taskQueue.updateTaskData();
  expect(stages).toContain(stage);
});

test('an ended print does not keep the printer busy when its queue could not be read at once', async () => {
  const { ext, add, end, print } = createQueuePrinter();
  const { id } = add('Door signs');
  print();
  await ext.taskQueue.updateTaskData();
  end(id, 'FINISHED');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Only the next reading fails. The phone then has to ask again by itself, as nothing else tells
  // it of the end.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockRejectedValueOnce(new Error('timeout'));
  await ext.taskQueue.updateTaskData();
  // After a failed reading the old state stays, as a lost answer does not prove that the print has
  // ended.
  expect(ext.taskQueue.getProcessingTask()).toMatchObject({ id });
  await vi.advanceTimersByTimeAsync(5000);
  expect(ext.taskQueue.getProcessingTask()).toBeUndefined();
});

test('a print is not ended when it is missing in the printer’s queue once', async () => {
  const { ext, print, steps } = createQueuePrinter();
  await ext.processManager.startTask();
  print();
  await ext.taskQueue.updateTaskData();
  // A valid answer without any task, given once. From a single one the phone must not conclude
  // that the print is gone.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockResolvedValueOnce(readTaskList({ history_tasks: [] }));
  await ext.taskQueue.updateTaskData();
  expect(steps).not.toContain('cancelTask');
  expect(ext.taskQueue.getProcessingTask()).toMatchObject({ id: 'T1' });
});

test.each([
  ['is back after a lost answer, is not ended', 'back', false],
  ['was reported as ended, does not count as cancelled', 'told', false],
  ['is listed without its id, goes on', 'unnamed', false],
  ['is gone for good, is reported as ended, with its printer', 'gone', true],
])('a print that is missing in the queue, and that %s', async (_, what, isEnded) => {
  const { ext, print, steps } = createQueuePrinter();
  const said = vi.spyOn(ext, 'showMessage');
  await ext.processManager.startTask();
  print();
  await ext.taskQueue.updateTaskData();
  // On another clock than it began with, the print would take the change for a sleep of the phone.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  if (what === 'told') Object.assign(ext, { endedTaskId: 'T1' });
  // The user has turned to another machine. The message must therefore name the printer it is
  // about, which is where `Mine: ` comes from.
  Object.assign(ext.appContext, { instanceId: 'PV220:SN2' });
  ext.updateDeviceInfo({ name: 'Mine' });
  const asked = vi.spyOn(ext.apis!, 'getDeviceTasks');
  // The printer still lists a running print but leaves out its id. It must not be taken for a
  // missing one.
  const print_tasks = what === 'unnamed' ? [{ status: 'PRINTING', index: 0 } as UvReportedTask] : [];
  if (what === 'unnamed') ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  asked.mockResolvedValue(readTaskList({ print_tasks, history_tasks: [] }));
  // Not awaited, because the repeated questions wait for timers that only the next lines move on.
  void ext.taskQueue.updateTaskData();
  await vi.advanceTimersByTimeAsync(3000);
  // An answer without any lists counts as lost, so it must not add to the proof that the print is
  // gone. After five more seconds the real queue is back.
  if (what === 'back') asked.mockResolvedValue({});
  await vi.advanceTimersByTimeAsync(5000);
  if (what === 'back') asked.mockRestore();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(steps.includes('cancelTask')).toBe(isEnded);
  const texts = said.mock.calls.map(([{ contentI18nKey }]) => contentI18nKey);
  // Compares the whole list, so a second message about the same end would fail too.
  expect(texts).toEqual(isEnded ? ['Mine: device.pv220.cancel_printing'] : []);
});

test('a second cancel ends the next job', async () => {
  const { ext, tasks, print } = createQueuePrinter();
  await ext.processManager.startTask();
  print();
  await ext.taskQueue.updateTaskData();
  await ext.processManager.startTask();
  // The first cancel ends the running T1 and leaves T2. The second one must find T2 as the next
  // job, though the user names no task.
  for (const left of [['T2'], []]) {
    await ext.processManager.cancelProcessing();
    await ext.taskQueue.updateTaskData();
    expect(tasks.map(({ id }) => id)).toEqual(left);
  }
});

describe('a job that a power loss has cut off', () => {
  // Prints a job to the end of its transfer and then makes the printer list it as cancelled, with
  // a record of the pass it had reached. The phone still has the job's files, which the tests need
  // in order to continue it.
  async function cutOff(mode = 'ROLL_MATERIAL') {
    const fake = createQueuePrinter();
    const { ext, printer, tasks, files } = fake;
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses).toContain('success'));
    Object.assign(tasks[0]!, { processingMode: mode, printNum: 3 });
    fake.end('T1', 'CANCELED');
    printer.interrupted = { id: 'T1', powerDownPass: 7, powerDownFinishDotCurPass: 120 };
    // Meanwhile another design lies open.
    files.set('/app/PV220/preview/prn_param.json', { processingMode: 'UV_PRINT', public: {} });
    Object.assign(ext.appContext, { projectName: 'Another one' });
    // Watched only from here on, so messages of the first print are not counted.
    const offers = vi.spyOn(ext, 'emitExtMsg');
    return { ...fake, offers };
  }

  test('is offered once and goes on from its pass under its name', async () => {
    const { ext, offers, files, tasks } = await cutOff();
    await ext.taskQueue.checkPowerDownResumeTask();
    // The second question finds the same interruption, but the user has been asked already.
    await ext.taskQueue.checkPowerDownResumeTask();
    expect(offers.mock.calls).toEqual([
      [
        'ext:powerDown:resume',
        expect.objectContaining({ taskId: 'T1', taskName: 'Sign', isRollMaterial: true }),
      ],
    ]);
    expect(await ext.taskQueue.prepareResume()).toEqual({ success: true, reason: '' });
    // The rest is printed as a new task: the old T1 has ended for the printer, so the continued
    // one gets the id T2.
    expect(await ext.taskQueue.startPowerDownResume()).toEqual({ started: true, reason: '', taskId: 'T2' });
    expect(tasks).toMatchObject([{ id: 'T2', name: 'Sign' }]);
    // The pass 7 of the printer's record is where the new print begins. The mode shows that the
    // kept job has replaced the UV_PRINT design that lay open.
    expect(files.get('/app/PV220/preview/prn_param.json')).toMatchObject({
      processingMode: 'ROLL_MATERIAL',
      public: { continuePassNumber: 7, powerDownFinishDotCurPass: 120, onlyWorkDes: false },
    });
    // Nothing is left of the old task.
    await ext.taskQueue.checkPowerDownResumeTask();
    await vi.waitFor(() => expect(files.has(snapshotOf('T1'))).toBe(false));
    // Filtered by type, as preparing and starting may send other messages through the same
    // channel.
    expect(offers.mock.calls.filter(([type]) => type === 'ext:powerDown:resume')).toHaveLength(1);
  });

  test.each([
    ['lost', () => Promise.reject(new Error('timeout'))],
    ['empty', async () => undefined],
  ])(
    'is offered, and has its layers, though any one answer of the printer or the phone is %s',
    async (_, answer) => {
      const { ext, offers, slice, startApp, files } = await cutOff();
      files.set('/app/PV220/resume/T1/slice_param.json', []);
      const phone = filesOf(ext);
      // Taken before the spy is set, so that the replacement can still ask the real file service.
      const { exists } = phone;
      const asked = new Set<string>();
      const ask = async (path: string) => {
        // Each parameter file gets one bad answer, and the question after that is answered truly.
        // All other paths are answered truly at once.
        if (asked.has(path) || !path.endsWith('_param.json')) return exists(path);
        asked.add(path);
        return answer();
      };
      // The file service repeats its question in the same way.
      vi.spyOn(phone, 'exists').mockImplementation((path) => askUntilTold(() => ask(path)));
      for (const name of ['powerDownInfo', 'getDeviceTasks'] as const) {
        // The offer is made only once in a run of the app, so each request that fails is tried
        // with a new start.
        startApp();
        offers.mockClear();
        vi.spyOn(ext.apis!, name).mockImplementationOnce(answer as never);
        await ext.taskQueue.checkPowerDownResumeTask();
        // The name stands beside the count only to show in a failure which request was the bad
        // one.
        expect([name, offers.mock.calls.length]).toEqual([name, 1]);
      }
      expect(await ext.taskQueue.prepareResume()).toMatchObject({ success: true });
      expect(slice).toHaveBeenCalled();
    },
  );

  test('is offered once the user is back at its printer, not while he works with another machine', async () => {
    const { ext, offers, printer } = await cutOff();
    const turnTo = (instanceId: string) => Object.assign(ext.appContext, { instanceId });
    // The user leaves while the printer's answer is still on its way, so it is not enough to
    // compare the machines before asking.
    vi.spyOn(ext.apis!, 'powerDownInfo').mockImplementationOnce(async () => {
      turnTo('another');
      return printer.interrupted as never;
    });
    const offered = [];
    for (const look of [1, 2]) {
      if (look === 2) turnTo(ext.instanceId);
      await ext.taskQueue.checkPowerDownResumeTask();
      offered.push(offers.mock.calls.length);
    }
    // The counts add up over both looks. The first look must not use up the offer, or the second
    // would stay silent.
    expect(offered).toEqual([0, 1]);
  });

  test.each([
    ['ROLL_MATERIAL', []],
    ['ROTATE_ATTACHMENT', ['ext:native:toast']],
  ])('is reported as ended only when it can’t be continued: %s', async (processingMode, told) => {
    const { ext, printer, tasks, statuses } = createQueuePrinter();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(statuses).toContain('success'));
    Object.assign(tasks[0]!, { processingMode });
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    const messages = vi.spyOn(ext, 'emitExtMsg');
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    ext.updateDeviceInfo({ connected: false, currentStatus: 'DISCONNECT' });
    // The record appears while the link is down, as the phone cannot be told of a power loss by a
    // printer without power.
    printer.interrupted = { id: 'T1', powerDownPass: 7 };
    ext.updateDeviceInfo({ connected: true, currentStatus: 'IDLE' });
    await vi.advanceTimersByTimeAsync(5000);
    // A job on a roll can still be continued, so no end is announced. A turned object can't be, so
    // the user is told with a single toast.
    expect(messages.mock.calls.map(([type]) => type)).toEqual(told);
  });

  test.each(['createTask', 'prepareRipSourceZip', 'processingUpload', 'notifyTaskInfo'])(
    'can go on once more when %s has failed',
    async (request) => {
      const { ext, offers, tasks, statuses, refuse } = await cutOff();
      refuse(request);
      const resume = async () => {
        offers.mockClear();
        // The first print has left its own `success` here, which would pass for that of the
        // continued one.
        statuses.length = 0;
        await ext.taskQueue.checkPowerDownResumeTask();
        expect(offers).toHaveBeenCalledWith(
          'ext:powerDown:resume',
          expect.objectContaining({ taskId: 'T1' }),
        );
        await ext.taskQueue.prepareResume();
        return ext.taskQueue.startPowerDownResume();
      };
      const { started } = await resume();
      // A refused order already shows in the answer of the start. When packing, upload or
      // announcement fails, the start has succeeded and only the status tells.
      if (started) await vi.waitFor(() => expect(statuses.at(-1)).toBe('failure'));
      await vi.waitFor(() => expect(tasks).toEqual([]));
      // The failed attempt must have left the kept files and the printer's record in place, or
      // there would be nothing to continue.
      expect(await resume()).toMatchObject({ started: true });
      await vi.waitFor(() => expect(statuses).toContain('success'));
      expect(tasks).toMatchObject([{ name: 'Sign' }]);
    },
  );

  test('heats the cooled heads again, without asking the user about them', async () => {
    const { ext, statuses } = await cutOff();
    const heat = vi.spyOn(ext.deviceControl, 'startHeating');
    for (const isLeft of [true, false]) {
      vi.spyOn(ext, 'startPrintingCheck').mockImplementationOnce(async () => {
        // After a power loss the heads have cooled for certain, so the warning is suppressed
        // before the check even runs.
        expect(ext.reactiveData.suppressHeadProtectCheckOnce).toBe(true);
        // As leaving the printer does.
        if (isLeft) ext.deviceControl.stops++;
        throw { key: 'detectHeadTemp', message: 'device.pv220.head_temp_low_wait_35' };
      });
      expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: false });
      // In the first round the stop came during the check, so heating must not begin in the user's
      // absence. The second round has no stop, and the count goes from 0 to 1.
      expect(heat).toHaveBeenCalledTimes(isLeft ? 0 : 1);
    }
    statuses.length = 0;
    expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: true });
    // Its late end would pass for that of the next test's print.
    await vi.waitFor(() => expect(statuses).toContain('success'));
  });

  test('does not go on after a cancel, however early that comes', async () => {
    const { ext, tasks, hold } = await cutOff();
    // The very first question of the start is held, so the cancel comes when there is no task yet
    // that it could name.
    const release = hold('powerDownInfo');
    const starting = ext.taskQueue.startPowerDownResume();
    await ext.processManager.cancel();
    release();
    expect(await starting).toMatchObject({ started: false, reason: 'CANCEL' });
    expect(tasks).toEqual([]);
  });

  test('does not go on by itself when the phone has slept since the tap', async () => {
    const { ext, tasks, hold } = await cutOff();
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const release = hold('powerDownInfo');
    const starting = ext.taskQueue.startPowerDownResume();
    // Lets the start run up to the held request, so that the sleep falls between the tap and the
    // order.
    await vi.advanceTimersByTimeAsync(0);
    sleepPhone(20);
    release();
    expect(await starting).toMatchObject({ started: false, reason: expect.stringContaining('asleep') });
    expect(tasks).toEqual([]);
  });

  test('is offered again when the phone could not prepare it', async () => {
    const { ext, offers } = await cutOff();
    vi.spyOn(ext.processing, 'updateEstimatedTime').mockRejectedValueOnce(new Error('full'));
    await ext.taskQueue.checkPowerDownResumeTask();
    // The failure is given back as a reason instead of being thrown, and the offer is set free for
    // the next check.
    expect(await ext.taskQueue.prepareResume()).toEqual({ success: false, reason: 'full' });
    await ext.taskQueue.checkPowerDownResumeTask();
    expect(offers).toHaveBeenCalledTimes(2);
  });

  test('does not get the layers of another design that the phone could not delete', async () => {
    const { ext, files } = await cutOff();
    // Left over from the open design. If the job went on in spite of the failed deletion, it would
    // be printed with these layers.
    files.set('/app/PV220/preview/slice_param.json', [{ output_dir: 'another' }]);
    const slices = vi.spyOn(ext.processing, 'getSlicePicture');
    for (const name of ['emptyDirSync', 'removeSync'] as const)
      vi.spyOn(filesOf(ext), name).mockRejectedValueOnce(new Error('timeout'));
    expect(await ext.taskQueue.prepareResume()).toEqual({ success: false, reason: 'timeout' });
    expect(slices).not.toHaveBeenCalled();
  });

  test('is not printed in place of the open design when the user goes back to that', async () => {
    const { ext, tasks } = await cutOff();
    await ext.taskQueue.prepareResume();
    // The preparation has put the interrupted job in the place of the open design. An ordinary
    // start must refuse, as the user would expect his design and get the other job.
    expect(await ext.processManager.startTask()).toMatchObject({ code: -1 });
    expect(tasks).toEqual([]);
  });

  test('is continued only once, though the printer refuses to forget the power loss', async () => {
    const { ext, tasks, statuses, offers, hold, refuse } = await cutOff();
    await ext.taskQueue.checkPowerDownResumeTask();
    await ext.taskQueue.prepareResume();
    const release = hold('processingUpload');
    expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: true });
    // The first one is still uploading. A second tap must not bring the same rest into the queue
    // again.
    expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: false });
    refuse('clearPowerDownInfo');
    offers.mockClear();
    statuses.length = 0;
    release();
    await vi.waitFor(() => expect(statuses).toContain('success'));
    // Nothing is offered while a print is on its way, so the check below would prove nothing
    // before this is over.
    await vi.waitFor(() => expect(ext.taskQueue.isBringingPrint).toBe(false));
    await ext.taskQueue.checkPowerDownResumeTask();
    // The printer still has its record, so the phone itself must remember that the job has been
    // continued.
    expect(offers).not.toHaveBeenCalledWith('ext:powerDown:resume', expect.anything());
    expect(tasks).toHaveLength(1);
  });

  test('is offered as soon as another print has failed on its way', async () => {
    const { ext, offers, hold, refuse } = await cutOff();
    const offer = ['ext:powerDown:resume', expect.objectContaining({ taskId: 'T1' })];
    refuse('processingUpload');
    // Held first and refused after that, so there is a time in which the other print is still on
    // its way.
    const release = hold('processingUpload');
    await ext.processManager.startTask();
    await ext.taskQueue.checkPowerDownResumeTask();
    expect(offers).not.toHaveBeenCalledWith(...offer);
    release();
    // Nobody asks again here: the failed transfer itself has to lead to the offer that was put
    // off.
    await vi.waitFor(() => expect(offers).toHaveBeenCalledWith(...offer));
  });

  test('is not continued in place of another job that was interrupted since the user looked at it', async () => {
    const { ext, printer, tasks, history, files } = await cutOff();
    await ext.taskQueue.checkPowerDownResumeTask();
    await ext.taskQueue.prepareResume();
    history.push({ id: 'T9', status: 'CANCELED' });
    files.set(snapshotOf('T9'), { public: {} });
    printer.interrupted = { id: 'T9', powerDownPass: 2 };
    await ext.taskQueue.checkPowerDownResumeTask();
    // Tapped twice, as the first refusal must not clear the way for the second: the user has still
    // looked only at T1, while the printer now names T9.
    for (let taps = 0; taps < 2; taps++)
      expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: false });
    expect(tasks).toEqual([]);
    // When the user is back at a design, he is asked about the other job.
    Object.assign(ext, { updateCurrentModeData: async () => undefined, parseData: async () => undefined });
    // Opening a design ends the preparation of T1. After that T9 is offered in its own right and
    // may be started.
    await ext.processManager.generateGcodeFromVyx('/design.vyx', 'canvas');
    await ext.taskQueue.checkPowerDownResumeTask();
    expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: true });
  });

  test('is not printed again when the printer no longer offers to continue it', async () => {
    const { ext, printer, tasks } = await cutOff();
    await ext.taskQueue.checkPowerDownResumeTask();
    // The printer has forgotten the interruption since the offer. Without its record the pass is
    // unknown, and the job would be printed anew from the beginning.
    printer.interrupted = {};
    expect(await ext.taskQueue.startPowerDownResume()).toMatchObject({ started: false });
    expect(tasks).toEqual([]);
  });

  test.each([
    [
      'lies on another phone',
      (files: Map<string, unknown>) => void files.delete(snapshotOf('T1')),
      'UV_PRINT',
    ],
    ['turned the object', () => undefined, 'ROTATE_ATTACHMENT'],
  ])('is not offered when it %s', async (_, change, mode) => {
    const { ext, files, offers } = await cutOff(mode);
    change(files);
    await ext.taskQueue.checkPowerDownResumeTask();
    expect(offers).not.toHaveBeenCalled();
  });
});

test.each([
  ['UV_PRINT', false, undefined],
  ['ROLL_MATERIAL', false, { z_coord: 60 }],
  ['ROLL_MATERIAL', true, undefined],
])(
  'after a print in %s, ended: %s, the next start knows the measured height %o',
  async (mode, isEnded, height) => {
    const { ext, printer, end } = createQueuePrinter();
    ext.currentModeData = { mode };
    printer.height = { z_coord: 60 };
    await ext.processManager.startTask();
    if (isEnded) end('T1', 'FINISHED');
    let known: unknown;
    // Only looks at what the second start knows, and then refuses, so no further print gets under
    // way.
    ext.startPrintingCheck = async () => {
      known = ext.deviceControl.getLiftHeightData();
      return { code: -1, msg: '' };
    };
    await ext.processManager.startTask();
    // The height is kept only while a print on a roll goes on, as the roll stays in place. After
    // its end, or in another mode, something else may lie there, and it has to be measured again.
    expect(known).toEqual(height);
  },
);

test('a prepared design is not printed on another printer or by another user', async () => {
  // Both printers belong to the same app, and the second one prepares its design last.
  const [first, second] = [createQueuePrinter(), createQueuePrinter()];
  for (const { ext } of [first, second]) {
    Object.assign(ext, { updateCurrentModeData: async () => undefined, parseData: async () => undefined });
    await ext.processManager.generateGcodeFromVyx('/design.vyx', 'canvas');
  }
  const refusal = { code: -1, msg: 'device.pv220.image_handle_error' };
  // The second preparation has taken the place of the first, so the first printer would print what
  // was made for the other one.
  expect(await first.ext.processManager.startTask()).toMatchObject(refusal);
  expect(await second.ext.processManager.startTask()).toMatchObject({ code: 0 });
  // After this the same printer refuses the design that it had just accepted, so the next user
  // can't print what the last one prepared.
  second.ext.processManager.forget();
  expect(await second.ext.processManager.startTask()).toMatchObject(refusal);
});
