import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakePrinter } from '../fake-printer';

beforeEach(() => vi.stubGlobal('indexedDB', new IDBFactory()));
afterEach(() => vi.unstubAllGlobals());

/** A printer whose queue this app has not looked at yet. */
function meetPrinter(...states: string[]) {
  const tasks = states.map((currentStatus, index) => ({ id: `T${index}`, currentStatus, index }));
  const stop = vi.fn(() => void tasks.shift());
  const { ext } = createFakePrinter({
    getDeviceTasks: () => ({
      tasks: tasks.map((task) => ({ ...task, clientId: ext.clientId })),
      historyTasks: [],
    }),
    cancelPrint: stop,
  });
  ext.deviceInfo = { snCode: 'SN1' };
  return { ext, stop, manager: ext.processManager };
}

test('two taps on cancel, right after a new start of the app, stop one print', async () => {
  const { manager, stop } = meetPrinter('PRINTING', 'PRINTING');
  await Promise.all([manager.cancelProcessing(), manager.cancelProcessing()]);
  expect(stop).toHaveBeenCalledOnce();
});

test('a lid that was just closed is in the way of no cancel', async () => {
  const { ext, manager, stop } = meetPrinter('PRINTING');
  ext.deviceInfo = { gapState: [1, 0, 0, 0] };
  await expect(manager.cancelProcessing()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  ext.apis!.runningStatus = async <T>() => ({ curMode: {}, gapState: [0, 0, 0, 0] }) as T;
  await manager.cancelProcessing();
  expect(stop).toHaveBeenCalledOnce();
});

test.each([
  [['WAIT_START'], 'WAIT_START'],
  [[], 'IDLE'],
])('a printer that comes back with the tasks %j shows as %s', async (tasks, state) => {
  const { ext } = meetPrinter(...tasks);
  const isShown = () => expect(ext.deviceInfo.currentStatus).toBe(state);
  await ext.taskController.updateTaskData();
  if (tasks.length > 0) await vi.waitFor(isShown);
  ext.deviceInfo = { currentStatus: 'DISCONNECT' };
  await ext.taskController.updateTaskData();
  await vi.waitFor(isShown);
});
