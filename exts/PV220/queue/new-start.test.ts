/*
 * Checks what becomes of a print when the app restarts, the link fails or the printer doesn't tell
 * its queue: whose print it is, whether a pause or cancel reaches it, whether an interrupted
 * upload is sent again, and when its files are deleted. A typical test starts a print on the fake
 * printer, waits until the upload is reported as a success, moves the printer along and calls
 * startApp. Then it looks at the tasks, steps and files that are left. Where time matters,
 * Date.now is shifted instead of waiting.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { removePrepared } from '@/ext-framework/contract/prepared-files';
import { type ProcessingTaskRecord, ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { deviceStateHandler } from '../state/device-state';
import { createQueuePrinter } from './fake-queue-printer';
import type { UvTask } from './uv-task';

// Without this, a shifted clock or a stubbed global would reach into the next test.
afterEach(() => void vi.unstubAllGlobals().restoreAllMocks());

const snapshotOf = (id: string) => `/app/PV220/resume/${id}/prn_param.json`;

describe('while the printer does not report its queue', () => {
  const commands = ['pause', 'cancel'] as const;

  // Leaves T1 printing beside an app that has just started and can't read the queue. The real
  // answer is put aside, so that recover can bring it back.
  async function begin() {
    const fake = createQueuePrinter();
    const { ext, print, startApp, tasks } = fake;
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses).toContain('success'));
    print();
    startApp();
    const { getDeviceTasks } = ext.apis!;
    ext.apis!.getDeviceTasks = async () => Promise.reject(new Error('busy'));
    const recover = () => void Object.assign(ext.apis!, { getDeviceTasks });
    // A pause shows as a processingControl step, a cancel as an empty queue. Either counts, so the
    // same check serves both commands.
    return { ...fake, recover, isStopped: () => fake.steps.includes('processingControl') || !tasks.length };
  }

  test.each(commands)('%s ends the print that it reports', async (command) => {
    const { ext, isStopped } = await begin();
    // With the queue refused, this report is what tells the app that T1 is printing.
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    await ext.processManager[command]();
    expect(isStopped()).toBe(true);
  });

  test('a pause reaches it soon, though a late report of the transfer hides the print', async () => {
    const { ext, isStopped } = await begin();
    // Here the question is never answered at all, which is harder than a refusal: the pause has to
    // stop waiting by itself.
    ext.apis!.getDeviceTasks = () => new Promise(() => undefined);
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    ext.processManager.tasks.pause('T1').catch(() => undefined);
    ext.updateDeviceInfo({ currentStatus: 'TRANSFERRING' });
    // The limit of 4 seconds is part of what is tested, as the pause must not wait for the queue
    // for long.
    await vi.waitFor(() => expect(isStopped()).toBe(true), 4000);
  });

  test('a pause for a print that has ended unnoticed does not hold the next one', async () => {
    const { ext, isStopped } = await begin();
    ext.apis!.getDeviceTasks = () => new Promise(() => undefined);
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    const pausing = ext.processManager.tasks.pause('T1');
    // The printer goes on to T2 while the pause for T1 is still waiting. As a pause names no
    // print, sending it now would hold T2.
    ext.updateDeviceInfo({ taskId: 'T2' });
    await expect(pausing).rejects.toThrow();
    expect(isStopped()).toBe(false);
  });

  test('a cancel ends the print that it reports, though an older print of that name has ended', async () => {
    const { ext, isStopped } = await begin();
    // Names can repeat, so an entry in the history doesn't prove that the reported T1 has ended.
    ext.taskQueue.deviceHisTasks = [{ id: 'T1' } as UvTask];
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    await ext.processManager.tasks.cancel('T1');
    expect(isStopped()).toBe(true);
  });

  test.each(commands)('%s fails as long as no print is known', async (command) => {
    const { ext, isStopped, recover } = await begin();
    // The refusal itself reaches the caller, and nothing is sent to the printer on a guess.
    await expect(ext.processManager[command]()).rejects.toThrow('busy');
    expect(isStopped()).toBe(false);
    // The same command works once the queue can be read, so the failed attempt must leave nothing
    // behind that blocks it.
    recover();
    await ext.processManager[command]();
    expect(isStopped()).toBe(true);
  });
});

describe('when the phone has lost its record of a print', () => {
  // Unlike the begin above, this doesn't restart the app, so that each test can damage the record
  // first.
  async function begin() {
    const fake = createQueuePrinter();
    await fake.ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses).toContain('success'));
    fake.print();
    return fake;
  }

  const losses: Record<string, (fake: ReturnType<typeof createQueuePrinter>) => unknown> = {
    async 'neither its database nor its storage has taken it'({ ext }) {
      await BaseProcessManager.getTaskStore().clearAll();
      ext.taskQueue.sources.remove('T1');
    },
    'its database does not open'() {
      // The request that open returns never reports success or failure, so the database stays
      // silent instead of throwing.
      const silent = { open: () => ({}) } as unknown as IDBFactory;
      BaseProcessManager.setTaskStore(new ProcessingTaskStore(silent));
    },
    'the record is damaged': () =>
      BaseProcessManager.getTaskStore().put({ taskId: 'T1', stage: 'PRINTING' } as ProcessingTaskRecord),
  };
  test.each(Object.entries(losses))(
    '%s, a new start of the app still shows the print and can cancel it',
    async (_, lose) => {
      const fake = await begin();
      const { ext, startApp, tasks } = fake;
      // The loss has to come before the restart, so that the new process manager never sees an
      // intact record.
      await lose(fake);
      startApp();
      await ext.taskQueue.readTasks();
      // The print must still count as this phone's, though its record is lost.
      expect(ext.processManager.state).toMatchObject({ stage: 'PRINTING', taskId: 'T1', isLocalTask: true });
      await ext.processManager.cancel();
      expect(tasks).toEqual([]);
    },
  );

  test('a cancel fails while the phone can’t tell whose print it is', async () => {
    const { ext, startApp, steps, files } = await begin();
    const store = new ProcessingTaskStore();
    vi.spyOn(store, 'getAll').mockRejectedValue(new Error('refused'));
    BaseProcessManager.setTaskStore(store);
    // With the database refusing as well, the stored source and the kept files are the remaining
    // signs of whose print T1 is. Without them the question is open, which must not be taken for
    // either answer.
    ext.taskQueue.sources.remove('T1');
    files.delete(snapshotOf('T1'));
    startApp();
    await expect(ext.processManager.cancel()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(steps).not.toContain('cancelTask');
  });
});

// The last column lists the tasks that remain. While T1 prints, the waiting T2 is cancelled after
// the restart, which leaves T1 and other. Once T1 has ended and T2 has begun, the old cancel no
// longer counts, so T2 stays. The task named other, which this phone has not made, stays in both
// cases.
test.each([
  ['that waits', false, ['T1', 'other']],
  ['that has begun, and been left to print since', true, ['T2', 'other']],
])(
  'a print %s: whether a cancel without a link ends it at the next start of the app',
  async (_, begins, left) => {
    const { ext, printer, print, refuse, startApp, steps, tasks, statuses, end } = createQueuePrinter();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(statuses).toContain('success'));
    print();
    const { taskId } = await ext.processManager.startTask();
    // The data of T2 must have been sent, or the test would end an unfinished upload instead of a
    // waiting print.
    await vi.waitFor(() => expect(ext.taskQueue.isRipSourceTransferring(taskId!)).toBe(false));
    tasks[1]!.status = 'WAIT_PRINT';
    // Put straight into the printer's list, so the phone has no record of having made it.
    tasks.push({ ...tasks[1]!, id: 'other', index: 2 });
    await ext.taskQueue.readTasks();
    printer.isReachable = false;
    for (const id of [taskId!, 'other'])
      await expect(ext.processManager.cancel(id)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    // The printer is reached again for a moment, but refuses the cancel.
    printer.isReachable = true;
    // The cancel must outlast a refusal as well as a lost link. The refusal counts once, so the
    // attempt after the restart can succeed.
    refuse('cancelTask');
    await ext.taskQueue.readTasks();
    await vi.waitFor(() => expect(steps).toContain('cancelTask'));
    printer.isReachable = false;
    const { now } = Date;
    // An hour passes. The real clock was taken out before, as the replacement would otherwise call
    // itself.
    vi.spyOn(Date, 'now').mockImplementation(() => now() + 3_600_000);
    if (begins) {
      end('T1', 'FINISHED');
      print();
    }
    startApp();
    printer.isReachable = true;
    await ext.taskQueue.readTasks();
    // Leaves time for a cancel of the wrong task to show.
    await sleep(100);
    expect(tasks.map(({ id }) => id)).toEqual(left);
  },
);

test('a print still belongs to this phone after another printer of the model was connected first', async () => {
  const { ext, print, startApp, tasks, statuses, files } = createQueuePrinter();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(statuses).toContain('success'));
  print();
  // The extension exists before it knows its printer.
  ext.deviceInfo = { snCode: '' };
  startApp();
  ext.deviceInfo = { snCode: 'SN2' };
  // The second printer knows nothing of T1, so its queue is empty during the clean-up.
  const printing = tasks.splice(0);
  await ext.taskQueue.cleanUpUnseen();
  // T1 is missing from the queue of SN2, but it was sent to SN1. Its files may not be deleted on
  // the word of another printer.
  expect(files.has(snapshotOf('T1'))).toBe(true);

  tasks.push(...printing);
  ext.deviceInfo = { snCode: 'SN1' };
  startApp();
  // Back at SN1, the phone must still know T1 as its own in order to cancel it.
  await ext.processManager.cancel();
  expect(tasks).toEqual([]);
});

test('a print has its own times, not those of the one before, also after a new start of the app', async () => {
  const { ext, print, end, startApp, statuses } = createQueuePrinter();
  ext.updateReactiveData('printInfo', { estimateTime: 7300 });
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(statuses).toContain('success'));
  await ext.processManager.getEstimatedTime();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  const { now } = Date;
  // T1 takes two hours. The clock stays ahead from here on, also for T2.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 7_200_000);
  ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
  end('T1', 'FINISHED');

  ext.updateReactiveData('printInfo', { estimateTime: 600 });
  await ext.processManager.startTask();
  // T2 must show its own 600 seconds, not the 7300 of T1.
  const own = { taskId: 'T2', estimatedTimeSec: 600, isLocalTask: true };
  expect(ext.processManager.state).toMatchObject(own);
  print();
  startApp();
  await ext.taskQueue.readTasks();
  await vi.waitFor(() => expect(ext.processManager.state).toMatchObject(own));
  // A start time taken over from T1 would give about 7,200,000 ms here, far above this limit.
  expect(ext.processManager.state.elapsedTimeMs).toBeLessThan(60_000);
});

test('the next print of the queue counts as this phone’s, with its own estimate, while it is made ready', async () => {
  const { ext, print, end } = createQueuePrinter();
  ext.updateReactiveData('printInfo', { estimateTime: 7300 });
  await ext.processManager.startTask();
  print();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
  ext.updateReactiveData('printInfo', { estimateTime: 600 });
  // T2 joins the queue while T1 is still printing, so the app has two estimates to keep apart.
  await ext.processManager.startTask();

  end('T1', 'FINISHED');
  ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS' });
  // The app hears of T2 through this report alone, before it is told that T2 is printing.
  deviceStateHandler(ext, { mode: 'WorkReady', taskId: 'T2' });
  const own = { stage: 'BEFORE_START', taskId: 'T2', estimatedTimeSec: 600, isLocalTask: true };
  await vi.waitFor(() => expect(ext.processManager.state).toMatchObject(own));
});

test('a print that is sent again is packed with the calibration of its own printer', async () => {
  const one = createQueuePrinter();
  const other = createQueuePrinter();
  // The packing stub is global and belongs to the printer made last, so this one hold stops the
  // packing for both.
  const release = other.hold('prepareRipSourceZip');
  const sources = [one, other].map(({ ext, files, add }) => {
    const { id } = add('Sign');
    files.set(snapshotOf(id), { public: {} });
    // Tells the queue where the kept job lies, as this task was added at the printer and not
    // started by the app.
    ext.taskQueue.resumeSourceDirByTaskId.set(id, `/app/PV220/resume/${id}`);
    return ext.taskQueue.uploadRipSource({ id });
  });
  await vi.waitFor(() => expect(other.steps).toContain('prepareRipSourceZip'));
  // Gives the second upload time to run ahead, if nothing kept it back.
  await sleep(20);
  // The phone packs what lies in the folder that both printers share.
  expect(other.steps).not.toContain('getWaveFile');
  release();
  // Once the first is packed, both must come through: the second one was only waiting, not
  // dropped.
  expect(await Promise.all(sources)).toMatchObject([{ code: 0 }, { code: 0 }]);
});

describe('the files of a print that has ended while the app was closed', () => {
  // T1 ends after the restart, and the new app isn't told. X1 stands for a job of another printer:
  // it has files here, but is not in this printer's queue.
  async function printUnseen() {
    const fake = createQueuePrinter();
    const { ext, startApp, end, files } = fake;
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses).toContain('success'));
    files.set(snapshotOf('X1'), "another printer's");
    startApp();
    end('T1', 'FINISHED');
    const isKept = () => ['T1', 'X1'].map((id) => files.has(snapshotOf(id)));
    return { ...fake, isKept };
  }

  test('are deleted, and another phone’s print with the same name does not count as this phone’s', async () => {
    const { ext, isKept, tasks } = await printUnseen();
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([false, true]);
    // A new print that happens to have the name of the finished one. It is shown as the print at
    // work, but the phone must have forgotten that T1 was its own.
    tasks.push({ id: 'T1', status: 'PRINTING', index: 0 });
    await ext.taskQueue.readTasks();
    expect(ext.taskQueue.getProcessingTask()?.id).toBe('T1');
    expect(ext.processManager.isOwnTask('T1')).toBe(false);
  });

  test('stay for a print that a power loss has interrupted, until the printer gives it up', async () => {
    const { ext, printer, isKept, startApp } = await printUnseen();
    // The printer has T1 in its history, yet could still continue it after the power loss, for
    // which the files are needed.
    printer.interrupted = { id: 'T1' };
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([true, true]);
    startApp();
    // With no interrupted job left, the same clean-up deletes the files of T1, but still not those
    // of X1.
    printer.interrupted = {};
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([false, true]);
  });

  test.each(['getDeviceTasks', 'powerDownInfo'])('stay while the printer refuses %s', async (question) => {
    const { ext, isKept } = await printUnseen();
    // No answer is not the same as an empty one. If either question fails, nothing may be deleted.
    Object.assign(ext.apis!, { [question]: async () => Promise.reject(new Error('busy')) });
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([true, true]);
  });
});

test('are all deleted, also after 300 prints and a new start', async () => {
  const { ext, startApp, end, files, statuses } = createQueuePrinter();
  // Calibration files are left out of the comparison, as they are kept for the printer and not for
  // one print.
  const kept = () => [...files.keys()].filter((path) => !path.includes('/calibration/'));
  const before = kept();
  for (let at = 1; at <= 300; at++) {
    // Otherwise the success of the print before would end the wait below at once.
    statuses.length = 0;
    const { taskId } = await ext.processManager.startTask();
    // The usual pause of 50 ms between two looks could add up to 15 seconds over 300 prints.
    await vi.waitFor(() => expect(statuses).toContain('success'), { interval: 1 });
    end(taskId!, 'FINISHED');
    // The app hears of every second end.
    if (at % 2) await ext.taskQueue.updateTaskData();
    else startApp();
  }
  // The last round, 300, only restarts the app, so the end of that print is noticed here at the
  // earliest.
  await ext.taskQueue.cleanUpUnseen();
  expect(kept()).toEqual(before);
});

describe('a print whose upload was interrupted by the end of the app', () => {
  interface Case {
    /**
     * The step at which the upload hangs when the app ends.
     */
    moment: string;
    when?: string;
    mode?: string;
    /** Minutes until the next start. */
    away?: number;
    /**
     * Runs while the upload hangs, before the restart.
     */
    before?(fake: ReturnType<typeof createQueuePrinter>): Promise<unknown>;
    isSent: boolean;
  }
  // A task is sent again if the app had come as far as packing or uploading it. An absence of an
  // hour, another mode, a cancel or a sign-out rules that out, and then the task is taken from the
  // queue.
  const cases: Case[] = [
    { moment: 'startPrintingCheck', when: 'which the printer makes later', isSent: false },
    { moment: 'getPrinterCaliFile', isSent: false },
    { moment: 'prepareRipSourceZip', isSent: true },
    { moment: 'processingUpload', isSent: true },
    { moment: 'processingUpload', when: 'for an hour', away: 60, isSent: false },
    {
      moment: 'processingUpload',
      when: 'while something else may have been laid in',
      mode: 'UV_PRINT',
      isSent: false,
    },
    {
      moment: 'processingUpload',
      when: 'after a cancel that the printer has not heard',
      // The cancel fails for want of a link, so only the phone knows of it when the app starts
      // again.
      async before({ ext, printer }) {
        printer.isReachable = false;
        await expect(ext.processManager.cancel()).rejects.toThrow();
        printer.isReachable = true;
      },
      isSent: false,
    },
    {
      moment: 'processingUpload',
      when: 'after its user has signed out',
      before: ({ ext }) => removePrepared(ext.fileHelper!, { appDataPath: '/app', models: ['PV220'] }),
      isSent: false,
    },
  ];
  test.each(cases)('at $moment $when is sent again after the restart: $isSent', async (row) => {
    const { moment, mode = 'ROLL_MATERIAL', away = 0, before, isSent } = row;
    const fake = createQueuePrinter();
    const { ext, steps, tasks, hold, startApp } = fake;
    ext.currentModeData = { mode };
    if (moment === 'startPrintingCheck') {
      // The printer makes the task, but its answer never arrives. So the app ends without having
      // learned the id of the task.
      const { createTask } = ext.apis!;
      ext.apis!.createTask = async (request) => {
        await createTask!(request);
        return new Promise(() => {});
      };
    } else hold(moment);
    // Not awaited, as the held step keeps it from ever finishing.
    void ext.processManager.startTask();
    // Both must be true before the app ends: the step has been reached, and the printer has the
    // task.
    await vi.waitFor(() => expect([steps.includes(moment), tasks.length]).toEqual([true, 1]));
    await before?.(fake);
    startApp();
    // Has to follow startApp, which clears all holds. It stops the second upload right after the
    // data, so that the state can be seen as TRANSFERRING.
    hold('notifyTaskInfo');
    const { now } = Date;
    vi.spyOn(Date, 'now').mockImplementation(() => now() + away * 60_000);
    // The first upload was logged as processingUpload, so "sent" can only come from the new start.
    Object.assign(ext.apis!, { processingUpload: async () => steps.push('sent') });
    await ext.taskQueue.readTasks();
    if (isSent) {
      await vi.waitFor(() => expect(steps.at(-1)).toBe('notifyTaskInfo'));
      expect(ext.processManager.state).toMatchObject({
        stage: 'TRANSFERRING',
        taskId: 'T1',
        isLocalTask: true,
      });
    } else await vi.waitFor(() => expect(tasks).toEqual([]));
    expect(steps.includes('sent')).toBe(isSent);
  });

  test('is not sent after a cancel, though the printer has not received that', async () => {
    const { ext, steps, tasks, printer, hold, startApp } = createQueuePrinter();
    ext.currentModeData = { mode: 'ROLL_MATERIAL' };
    hold('processingUpload');
    void ext.processManager.startTask();
    await vi.waitFor(() => expect(steps).toContain('processingUpload'));
    startApp();
    // Holding the first look at the files opens a gap in the middle of the new start, into which
    // the cancel falls.
    const look = vi.spyOn(ext.fileHelper, 'exists');
    let found = (_isThere: boolean) => {};
    look.mockReturnValueOnce(new Promise((resolve) => (found = resolve)));
    await ext.taskQueue.readTasks();
    await vi.waitFor(() => expect(look).toHaveBeenCalled());
    printer.isReachable = false;
    await expect(ext.processManager.cancel('T1')).rejects.toThrow();
    printer.isReachable = true;
    // The files turn out to be there, so nothing but the cancel can keep them from being sent.
    found(true);
    await sleep(100);
    // The one upload is that from before the restart.
    expect(steps.filter((name) => name === 'processingUpload')).toHaveLength(1);
    // With the link back, the next look at the queue carries out the cancel that the printer has
    // missed.
    await ext.taskQueue.readTasks();
    await vi.waitFor(() => expect(tasks).toEqual([]));
  });
});
