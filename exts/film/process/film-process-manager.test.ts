/*
 * Drives the film printer's process manager and its lid check against a fake printer, through the
 * moments where taps, reports and queue reads overlap. Each test builds its own printer, sets what
 * that printer last reported or has queued, then calls the manager or the task controller and
 * looks at the calls that reached the printer or the state that is shown. Where a state follows a
 * report with a delay, the test polls for it before it goes on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { useFakeTaskStore } from '@/ext-framework/processing/process-manager/fake-task-store';
import { createFakePrinter } from '../fake-printer';
import { assertLidsClosed } from './print-checks';

beforeEach(useFakeTaskStore);
afterEach(() => vi.unstubAllGlobals());

/** A printer whose queue this app has not looked at yet. */
function meetPrinter(...states: string[]) {
  // The queue and `stop` share this array: a cancel removes its head, so the next read shows the
  // following print first. With T0 and T1, a second cancel that got through would hit T1.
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

test.each([
  ['START_PROCESS', 'fulfilled'],
  ['WAIT_START', 'rejected'],
])('a tap to continue a print in %s is %s', async (state, outcome) => {
  const { ext, manager } = meetPrinter(state);
  await ext.taskController.updateTaskData();
  // The stage decides the outcome, so the tap must not come before it has arrived. A working stage
  // makes the call return early, while WAIT_START is neither working nor paused and ends in an
  // error.
  await vi.waitFor(() => expect(manager.state.stage).toBe(state));
  const [{ status }] = await Promise.allSettled([manager.continueProcess()]);
  expect(status).toBe(outcome);
});

test('a design that is cancelled while it waits for another one is not made ready any more', async () => {
  const { ext, manager } = meetPrinter();
  let end = () => {};
  const making = new Promise<void>((resolve) => {
    end = resolve;
  });
  // Held open until `end()`, this keeps design a in the staging queue's turn, so b is still
  // waiting when the cancel comes.
  const parse = vi.spyOn(ext, 'parseData').mockReturnValue(making as never);
  const discard = vi.spyOn(ext.processUtils.folder, 'discard').mockResolvedValue(undefined as never);
  const made = ['a', 'b'].map((name) => manager.generateGcodeFromVyx(`/app/${name}.vyx`, name));
  // Collected before the cancel, so that both rejections already have a handler when they happen.
  const outcomes = Promise.allSettled(made);
  await vi.waitFor(() => expect(parse).toHaveBeenCalled());
  manager.cancel().catch(() => undefined);
  // Now a leaves parseData with an aborted signal, is discarded and rejects. Then b gets its turn,
  // skips parseData and is discarded too: one parse, two discards.
  end();
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(parse).toHaveBeenCalledOnce();
  expect(discard).toHaveBeenCalledTimes(2);
});

test.each([{ gapState: [1, 0, 0, 0] }, { deviceBusyState: { busyDescription: 'BUSY_GAP_OPEN' } }])(
  'an open lid, reported as %j, does not prevent a cancel, nor is it blamed when the printer refuses that',
  async (told) => {
    const { ext, manager, stop } = meetPrinter('PRINTING');
    ext.deviceInfo = told;
    // Replaces `stop` for one call only, so the refused print stays in the queue for the second
    // cancel.
    stop.mockRejectedValueOnce({ code: 409 });
    await expect(manager.cancelProcessing()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    await manager.cancelProcessing();
    expect(stop).toHaveBeenCalledTimes(2);
  },
);

test.each([
  [undefined, 'COMMON_BUSY'],
  [null, 'COMMON_BUSY'],
  [[0, 0, 0, 0], undefined],
])(
  'with an open lid, a printer that answers %j when it is asked again is refused with %s',
  async (lids, code) => {
    const runningStatus = async () => ({ curMode: { mode: 'P_IDLE' }, gapState: lids });
    const { ext } = createFakePrinter({ runningStatus });
    ext.deviceInfo = { gapState: [1, 0, 0, 0] };
    // Turns the error into a value; a check that passes gives undefined, and so no code.
    const refusal = await assertLidsClosed(ext).catch((error) => error);
    expect(refusal?.code).toBe(code);
  },
);

test('after the loss of the LAN a lid counts as open only if the printer has reported that since', async () => {
  const { ext } = createFakePrinter();
  ext.deviceInfo = { localConnected: true, gapState: [1, 0, 0, 0] };
  ext.onConnectStatusChange(false, true);
  await assertLidsClosed(ext);
  // The open lid is now the second one: a 1 at any position counts.
  ext.deviceMqttMsgParsing({ url: '/device/status', data: { info: { gapState: [0, 1, 0, 0] } } });
  await expect(assertLidsClosed(ext)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
});

test.each([
  [['WAIT_START'], 'WAIT_START'],
  [[], 'IDLE'],
])('a printer that comes back with the tasks %j shows as %s', async (tasks, state) => {
  const { ext } = meetPrinter(...tasks);
  const isShown = () => expect(ext.deviceInfo.currentStatus).toBe(state);
  await ext.taskController.updateTaskData();
  if (tasks.length > 0) await vi.waitFor(isShown);
  // The queue stays the same, so the next read must bring the state back although no task has
  // changed.
  ext.deviceInfo = { currentStatus: 'DISCONNECT' };
  await ext.taskController.updateTaskData();
  await vi.waitFor(isShown);
});

test.each(['PAUSED', 'FINISH_PROCESS'])(
  'a print that was working when the app was closed, and is %s now, shows its whole time',
  async (currentStatus) => {
    const { ext } = createFakePrinter();
    const task = { id: 'T1', clientId: ext.clientId, currentStatus, processingTime: 60 };
    // 60 s become 60,000 ms, more than the clock of a new manager has counted, so the printer's
    // time replaces it.
    ext.taskController.shown.take(task);
    expect(ext.processManager.state.elapsedTimeMs).toBe(60_000);
  },
);

test('a print that is made while the phone still reads the queue does not count as lost', async () => {
  const queue: object[] = [];
  // Answers with a copy, so a read that was made before the push can't gain the task afterwards.
  const { ext } = createFakePrinter({ getDeviceTasks: () => ({ tasks: [...queue], historyTasks: [] }) });
  ext.deviceInfo = { snCode: 'SN1' };
  const { taskController, processingTaskBridge: bridge } = ext;
  const task = {
    id: 'T1',
    clientId: ext.clientId,
    snCode: 'SN1',
    isPVTask: true,
    currentStatus: 'WAIT_PRINT',
  };
  vi.spyOn(bridge, 'getLocalTasks').mockImplementationOnce(async () => {
    // Leaves time for a queue read that runs alongside to be answered without the task. The local
    // list then holds a task which that answer lacks, as if the printer had lost it.
    await sleep(10);
    queue.push(task);
    return { processingTasks: [{ ...task }], historyTasks: [] };
  });
  const lost = vi.spyOn(taskController, 'moveTaskToHistory');
  await taskController.updateTaskData();
  expect(lost).not.toHaveBeenCalled();
});
