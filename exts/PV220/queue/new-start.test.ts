import { afterEach, describe, expect, test, vi } from 'vitest';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { createQueuePrinter } from './fake-queue-printer';

afterEach(() => void vi.unstubAllGlobals());

const snapshotOf = (id: string) => `/app/PV220/resume/${id}/prn_param.json`;

describe('while the printer does not tell its queue', () => {
  const commands = ['pause', 'cancel'] as const;

  async function begin() {
    const fake = createQueuePrinter();
    const { ext, print, startApp, tasks } = fake;
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses.at(-1)).toBe('success'));
    print();
    startApp();
    const { getDeviceTasks } = ext.apis!;
    ext.apis!.getDeviceTasks = async () => Promise.reject(new Error('busy'));
    const recover = () => void Object.assign(ext.apis!, { getDeviceTasks });
    return { ...fake, recover, isStopped: () => fake.steps.includes('processingControl') || !tasks.length };
  }

  test.each(commands)('%s ends what it reports to print', async (command) => {
    const { ext, isStopped } = await begin();
    ext.updateDeviceInfo({ currentStatus: 'START_PROCESS', taskId: 'T1' });
    await ext.processManager[command]();
    expect(isStopped()).toBe(true);
  });

  test.each(commands)('%s fails as long as nobody knows of a print', async (command) => {
    const { ext, isStopped, recover } = await begin();
    await expect(ext.processManager[command]()).rejects.toThrow('busy');
    expect(isStopped()).toBe(false);
    recover();
    await ext.processManager[command]();
    expect(isStopped()).toBe(true);
  });
});

test('a cancel is not told as done when the phone has lost whose print it is', async () => {
  const fake = createQueuePrinter();
  const { ext, print, startApp, steps } = fake;
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(fake.statuses.at(-1)).toBe('success'));
  print();
  const store = new ProcessingTaskStore();
  vi.spyOn(store, 'getAll').mockRejectedValue(new Error('refused'));
  BaseProcessManager.setTaskStore(store);
  startApp();
  await expect(ext.processManager.cancel()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  expect(steps).not.toContain('cancelTask');
});

describe('what a print was made of, that has ended while the app was closed', () => {
  async function printUnseen() {
    const fake = createQueuePrinter();
    const { ext, startApp, end, files } = fake;
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(fake.statuses.at(-1)).toBe('success'));
    files.set(snapshotOf('X1'), "another printer's");
    startApp();
    end('T1', 'FINISHED');
    const isKept = () => ['T1', 'X1'].map((id) => files.has(snapshotOf(id)));
    return { ...fake, isKept };
  }

  test('goes', async () => {
    const { ext, isKept } = await printUnseen();
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([false, true]);
    expect(ext.processManager.isOwnTask('T1')).toBe(false);
  });

  test('stays for a print that a power loss has cut off, until that is given up', async () => {
    const { ext, printer, isKept, startApp } = await printUnseen();
    printer.interrupted = { id: 'T1' };
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([true, true]);
    startApp();
    printer.interrupted = {};
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([false, true]);
  });

  test.each(['getDeviceTasks', 'powerDownInfo'])('stays while the printer refuses %s', async (question) => {
    const { ext, isKept } = await printUnseen();
    Object.assign(ext.apis!, { [question]: async () => Promise.reject(new Error('busy')) });
    await ext.taskQueue.cleanUpUnseen();
    expect(isKept()).toEqual([true, true]);
  });
});

test('after 300 prints and a new start the phone keeps nothing of them', async () => {
  const { ext, startApp, end, files, statuses } = createQueuePrinter();
  const kept = () => [...files.keys()].filter((path) => !path.includes('/calibration/'));
  const before = kept();
  for (let at = 1; at <= 300; at++) {
    statuses.length = 0;
    const { taskId } = await ext.processManager.startTask();
    await vi.waitFor(() => expect(statuses.at(-1)).toBe('success'), { interval: 1 });
    end(taskId!, 'FINISHED');
    // The app hears of every second end.
    if (at % 2) await ext.taskQueue.updateTaskData();
    else startApp();
  }
  await ext.taskQueue.cleanUpUnseen();
  expect(kept()).toEqual(before);
});
