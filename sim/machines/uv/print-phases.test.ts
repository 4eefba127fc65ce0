import { expect, onTestFinished, test, vi } from 'vitest';
import { leaveLan, loseWork } from '../join-extension';
import { MachineRefusal } from '../request';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 30_000 });
const { machine, turn } = printer;
const { connectPrepared, states, emptyQueue } = preparePrints(printer);

async function connectPaused() {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await ext.processManager.pauseProcessing();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  return { ext, state };
}

test.each([
  ['cares for its heads ahead of a print', 'clean', { headCare: 60 }, 'CLEAN', 'CANCEL_PROCESS'],
  ['dries a print', 'workdrying', { drying: 60 }, 'DRYING_PROCESS', 'FINISH_PROCESS'],
])('a cancel ends the print while the printer %s', async (_, phase, switches, stage, end) => {
  turn(switches);
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe(phase));
  await vi.waitFor(() => expect(state().stage).toBe(stage));
  expect(ext.isMoving).toBe(true);
  await ext.processManager.cancel();
  await vi.waitFor(() => expect(state().stage).toBe(end));
  await after(70_000);
  expect([await states(), machine.ways.phase!()]).toEqual([[], 'idle']);
});

test.each([
  ['dries a print', 'workdrying', { drying: 20 }],
  ['cares for its heads ahead of a print', 'clean', { headCare: 20 }],
  ['sleeps over a paused print', 'workplay', {}],
])("the printer can't be calibrated or its head moved aside while it %s", async (_, phase, switches) => {
  turn(switches);
  const { ext, state, reconnect } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode?.toLowerCase()).toBe(phase));
  if (phase === 'workplay') {
    await ext.processing.pauseProcessing();
    turn({ asleep: true });
    await reconnect();
    await vi.waitFor(() => expect(state().stage).toBe('PAUSED'));
  }
  await after(1000);
  const refusal = { accepted: false, code: 'DEVICE_BUSY' };
  expect(await ext.scanAlign.startCalibration()).toEqual(refusal);
  expect(await ext.inkGuide.startWhiteInkCycle(false)).toEqual(refusal);
  expect(await ext.inkGuide.parkPrintHead()).toEqual({ success: false, reason: 'DEVICE_BUSY' });
  await ext.processManager.cancel();
  turn({ asleep: false });
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
});

test('nobody is asked to open a printer that prints, or to exchange its plate', async () => {
  const { ext, state } = await connectPrepared();
  const { scanAlign, initCalibration } = ext;
  const opening = 'device.pv220.please_open_doors_before_calibration';
  expect(await scanAlign.prepare()).toMatchObject({ i18nKey: opening });
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const running = 'device.pv220.task_running_wait';
  expect(await scanAlign.prepare()).toEqual({ ok: false, code: 'DEVICE_BUSY', i18nKey: running });
  expect(await initCalibration.prepare()).toEqual({ ok: false, blockKey: running });
  expect(await initCalibration.parkPrintHead()).toEqual({ ok: false, blockKey: running });
  await ext.processManager.cancel();
});

test('a head is not reported to be aside when the print of another phone begins after its last move', async () => {
  const [{ ext }, { ext: other }] = [await connectPrepared(), await connectPrepared()];
  const { motionAbsoluteMove: move } = ext.apis!;
  vi.spyOn(ext.apis!, 'motionAbsoluteMove').mockImplementation(async (request) => {
    const answer = await move(request);
    if (!JSON.stringify(request).includes('"x"')) return answer;
    await other.processManager.startTask();
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toMatch(/^Work/));
    return answer;
  });
  expect(await ext.inkGuide.parkPrintHead()).toEqual({ success: false, reason: 'DEVICE_BUSY' });
  await other.processManager.cancel();
});

test.each<[string, (ext: Awaited<ReturnType<typeof connectPrepared>>['ext']) => Promise<unknown>]>([
  ['a pattern', (ext) => ext.inkGuide.startNeedleBreak()],
  ['an inspection', (ext) => ext.nozzleInspection({ head: 1, plate: 'big' })],
])('a user who was asked to look at %s is told that the print of another phone begins', async (_, start) => {
  turn({ plate: 1, frontDoorOpen: true, rearDoorOpen: true });
  const { ext, next } = await connectPrepared();
  const warned = next('ext:native:toast', { text: 'device.pv220.task_running_wait' });
  void start(ext);
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Calibration'));
  turn({ otherPhonePrints: true });
  await warned;
  expect(ext.runs.isUnderWay()).toBe(false);
});

test('a paused print is found again in a sleeping printer that reports its queue first, and its state later', async () => {
  const { ext, state, reconnect } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await ext.pauseProcessing();
  turn({ asleep: true });
  const calls = machine.ways.calls!.new!;
  const path = 'POST /platform/device/state/sync';
  const { [path]: tell } = calls;
  onTestFinished(() => void Object.assign(calls, { [path]: tell }));
  calls[path] = (...request) => {
    setTimeout(() => tell!(...request), 400);
    return {};
  };
  await reconnect();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSED'));
  await ext.processManager.cancel();
  turn({ asleep: false });
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
});

test.each([
  ['CLEAN', { headCare: 10 }],
  ['START_PROCESS', { headCare: 0 }],
])(
  'the next print is named as soon as its %s is reported, and a cancel with that name ends it',
  async (stage, switches) => {
    const { ext, state } = await connectPrepared();
    const { processManager: job } = ext;
    await job.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'), { interval: 1 });
    turn(switches);
    // The native screens are told of each stage once. On a busy computer this may happen before the start has answered.
    const told: unknown[] = [];
    job.onStepChange((now, { taskId }) => told.push([now, taskId]));
    const { taskId: next } = await job.startTask();
    await vi.waitFor(() => expect(told).toContainEqual([stage, next]), { interval: 1 });
    expect(told).not.toContainEqual(['IDLE', next]);
    await job.cancel(next!);
    await after(15_000);
    expect([await states(), machine.ways.phase!()]).toEqual([[], 'idle']);
  },
);

test.each([
  ['purifier', 'PURIFIER DISCONNECT'],
  ['dongle', 'DONGLE DISCONNECT'],
])('a user who prints is told that the %s is gone', async (part, code) => {
  machine.accessories.isPaired = true;
  const { ext, state } = await connectPrepared();
  const raised = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  turn({ [part]: false });
  await vi.waitFor(() => expect(raised).toHaveBeenCalledWith(expect.objectContaining({ code })));
  machine.accessories.isPaired = false;
});

test('a pause while the printer cares for its heads is refused, and the print does not go on after it', async () => {
  turn({ headCare: 10 });
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('CLEAN'));
  await expect(ext.processManager.pause()).rejects.toMatchObject({ message: 'device.pv220.cleaning_2' });
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  expect(await states()).toEqual(['PAUSED']);
});

test.each([
  ['names', (state: object) => state],
  ["doesn't name", (state: object) => ({ ...state, taskId: undefined })],
])(
  "after the own print, the next one of another phone isn't taken for it: its state %s it",
  async (_, tell) => {
    const { ext, state } = await connectPrepared();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    turn({ otherPhonePrints: true });
    const notice = machine.notice.bind(machine);
    vi.spyOn(machine, 'notice').mockImplementation((path, type, info) =>
      notice(path, type, path.endsWith('/device/state') ? tell(info as object) : info),
    );
    // The printer reaches this phase before the app has read the queue.
    const { getDeviceTasks } = ext.apis!;
    vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementation((async () => {
      await after(500);
      return getDeviceTasks();
    }) as typeof getDeviceTasks);
    await vi.waitFor(() => expect(ext.taskQueue.getProcessingTask()?.name).toBe('Door signs'));
    await after(3000);
    expect([machine.ways.phase!(), state().stage]).toEqual(['workplay', 'FINISH_PROCESS']);
  },
);

test('after a lost link the user is not asked to look after his ended print while another phone calibrates', async () => {
  const { ext, state, pullCable, join } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  pullCable();
  await emptyQueue();
  const { ext: other } = await connectPrepared();
  await other.apis!.startCalibration();
  const hasTold = () => vi.mocked(ext.emitExtMsg).mock.calls.some(([name]) => name === 'ext:native:toast');
  await join();
  await after(10_000);
  expect([ext.deviceInfo.currentDeviceMode, hasTold()]).toEqual(['Calibration', false]);
  await other.apis!.cancelCalibration();
  await vi.waitFor(() => expect(hasTold()).toBe(true));
});

test("the lost print of another phone is not reported as the end of this phone's last one", async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('FINISH_PROCESS'));
  const told = vi.spyOn(ext.message, 'info');
  turn({ otherPhonePrints: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'), { interval: 1 });
  loseWork(machine);
  await ext.apis!.syncDeviceState();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  await after(5000);
  expect(told).not.toHaveBeenCalled();
});

test.each([
  ['is woken for it', true],
  ["doesn't wake: it is dropped and told", false],
])('a printer that has gone to sleep while it was sent a print %s', async (_, wakes) => {
  const { ext, state } = await connectPrepared();
  const { processingUpload } = ext.apis!;
  vi.spyOn(ext.apis!, 'processingUpload').mockImplementation((async (request) => {
    turn({ asleep: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
    return processingUpload(request);
  }) as typeof processingUpload);
  if (!wakes) vi.spyOn(ext.apis!, 'deviceWakeup').mockResolvedValue(undefined as never);
  const told = vi.spyOn(ext.message, 'warning');
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe(wakes ? 'START_PROCESS' : 'CANCEL_PROCESS'));
  expect(told.mock.calls).toEqual(wakes ? [] : [['device.pv220.head_sleeping_wake']]);
  expect(await states()).toHaveLength(Number(wakes));
  turn({ asleep: false });
  await vi.waitFor(() => expect(machine.ways.phase!()).not.toBe('initial'));
});

test('with an open door a print is resumed from the phone only if this app has paused it: a hand may be inside', async () => {
  const { ext, state } = await connectPaused();
  const { processManager } = ext;
  turn({ frontDoorOpen: true });
  leaveLan(ext, machine);
  await processManager.continueProcess();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const atPrinter = { params: { action: 'PAUSE' } } as never;
  await machine.ways.calls!.new!['POST /project/device/control']!(machine, atPrinter);
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  // Changes nothing.
  await processManager.pause().catch(() => undefined);
  await expect(processManager.continueProcess()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  expect(await states()).toEqual(['PAUSED']);
  turn({ frontDoorOpen: false });
  await processManager.continueProcess();
  expect(await states()).toEqual(['PRINTING']);
});

test('a paused print goes on though the printer has gone to sleep meanwhile', async () => {
  const { ext, state } = await connectPaused();
  turn({ asleep: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  await ext.processManager.continueProcess();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
});

const STATE = '/v1/platform/device/state';
const PROCESS = '/v1/platform/device/process';
test.each<[string, (taskId: string) => unknown]>([
  [
    'leaves it out of its queue',
    async () => {
      const calls = machine.ways.calls!.new!;
      const path = 'GET /project/task/list';
      const { [path]: list } = calls;
      calls[path] = () => ({ print_tasks: [], history_tasks: [], totalPrintTaskCount: 0 });
      machine.notice('/v1/project/task/task-list-update', '', {});
      await after(3000);
      calls[path] = list!;
    },
  ],
  ['is idle between two steps', (taskId) => machine.notice(STATE, '', { mode: 'Idle', taskId })],
  ['tells its end too early', (taskId) => machine.notice(PROCESS, '', { action: 'finish', taskId })],
])('a print goes on, and is shown so, though the printer %s', async (name, tell) => {
  const { ext, state } = await connectPrepared();
  const { taskId } = await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const told: string[] = [];
  ext.processManager.onStepChange((stage) => void told.push(stage));
  await tell(taskId!);
  await after(8000);
  expect([machine.ways.phase!(), state().stage]).toEqual(['workplay', 'START_PROCESS']);
  expect(told).toEqual([
    'START_PROCESS',
    ...(name.includes('end') ? ['FINISH_PROCESS', 'START_PROCESS'] : []),
  ]);
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a print stays shown while the printer rests between two steps, and no other phone moves the head then', async () => {
  turn({ rest: 20 });
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const told: string[] = [];
  ext.processManager.onStepChange((stage) => void told.push(stage));
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  const { ext: other } = await printer.connect();
  await other.taskQueue.readTasks();
  expect([other.isDeviceAvailable({ action: 'clean' }), other.isMoving]).toEqual([false, true]);
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('workplay'));
  expect(told).not.toContain('IDLE');
});

test('closing the screen of a photo that was refused because of a print does not pause that print while it rests', async () => {
  turn({ rest: 60 });
  const { ext } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  expect(await ext.setBackgroundImg()).toMatchObject({ success: false });
  expect(await ext.cancelCisScan()).toBe(false);
  expect(await states()).toEqual(['PRINTING']);
});

test('if a printer never goes on with a print that its queue still lists, the user can look after it', async () => {
  turn({ rest: 600 });
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('BEFORE_START'));
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  await after(5000);
  expect(ext.isDeviceAvailable({ action: 'clean' })).toBe(false);
  await after(200_000);
  expect(ext.isDeviceAvailable({ action: 'clean' })).toBe(true);
});

test.each([
  ['all the same', true],
  ['though it doesn’t tell its queue then', false],
])('a cancel that the printer refuses while it rests ends the print %s', async (_, isTold) => {
  turn({ rest: 5 });
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  const calls = machine.ways.calls!.new!;
  const path = 'POST /project/task/cancel';
  const { [path]: cancel } = calls;
  onTestFinished(() => void Object.assign(calls, { [path]: cancel }));
  calls[path] = (...request) => {
    if (machine.ways.phase!() === 'idle') throw new MachineRefusal(404, 'nothing is printed');
    return cancel!(...request);
  };
  const queue = vi.spyOn(ext.apis!, 'getDeviceTasks');
  if (!isTold) queue.mockRejectedValue(new Error('timeout'));
  const cancelled = ext.processManager.cancel();
  if (isTold) await cancelled;
  else await expect(cancelled).rejects.toThrow('may still start or go on');
  queue.mockRestore();
  if (!isTold) await vi.waitFor(async () => expect(await states()).toHaveLength(0));
  expect(await states()).toEqual([]);
});

/** Connects while a print rests between two steps and the printer's queue is empty. */
async function restUnlisted(prints = 1) {
  turn({ rest: 10 });
  const { ext, state, ...phone } = await connectPrepared();
  for (let count = 0; count < prints; count++) await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  const calls = machine.ways.calls!.new!;
  const before = { ...calls };
  const list = () => void Object.assign(calls, before);
  onTestFinished(list);
  calls['GET /project/task/list'] = () => ({ print_tasks: [], history_tasks: [] });
  return { ext, calls, list, ...phone };
}

test.each(['behind', 'ahead of'])(
  'a cancel at a rest in which the printer knows of no print also wins when the app is closed %s its answer',
  async (when) => {
    const { ext, calls, list, stored, pullCable } = await restUnlisted();
    calls['POST /project/task/cancel'] = () => {
      if (when === 'ahead of') return new Promise(() => undefined);
      throw new MachineRefusal(404, 'nothing is printed');
    };
    const cancelling = ext.processManager.cancel().catch(() => undefined);
    await (when === 'behind' ? cancelling : after(500));
    const kept = new Map(stored);
    pullCable();
    list();
    expect(await states()).toEqual(['PRINTING']);
    await printer.connect({}, kept);
    // By now the next step has begun, and without the cancel the print would still run.
    await after(15_000);
    expect(await states()).toEqual([]);
  },
);

test('after a start of the app during such a rest the prints are shown as they go on, and can be cancelled', async () => {
  const { list, stored, pullCable } = await restUnlisted(2);
  pullCable();
  const { ext } = await printer.connect({ rest: 10 }, stored);
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('workplay'));
  list();
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().isLocalTask).toBe(true));
  expect(ext.taskQueue.deviceProTasks.map(({ id }) => ext.processManager.isOwnTask(id))).toEqual([
    true,
    true,
  ]);
  await ext.processManager.cancel();
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a pause that the printer ignores during such a rest is not reported as done because the printer is idle', async () => {
  const { ext, calls, list } = await restUnlisted();
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockRejectedValue(new Error('timeout'));
  calls['POST /project/device/control'] = () => ({});
  const paused = ext.processManager.pause();
  await after(150);
  machine.notice(STATE, '', { mode: 'Idle' });
  await expect(paused).rejects.toThrow('may still start or go on');
  list();
  expect(await states()).toEqual(['PRINTING']);
});

test.each([0, 6000])(
  'a cancel wins also %i ms after the app has read that the printer knows of no print',
  async (ms) => {
    const { ext, calls, list } = await restUnlisted();
    calls['POST /project/task/cancel'] = () => {
      throw new MachineRefusal(404, 'nothing is printed');
    };
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
    await ext.taskQueue.readTasks();
    await after(ms);
    await expect(ext.processManager.pause()).rejects.toBeDefined();
    await ext.processManager.cancel();
    list();
    expect(await states()).toEqual(['PRINTING']);
    await after(15_000);
    expect(await states()).toEqual([]);
  },
);

test('a paused print that a sleeping printer has lost does not stay on the screen', async () => {
  const { ext, state } = await connectPaused();
  turn({ asleep: true });
  onTestFinished(() => turn({ asleep: false }));
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockResolvedValue({ deviceProTasks: [], history_tasks: [] });
  await ext.taskQueue.updateTaskData();
  await vi.waitFor(() => expect(state().stage).toBe('CANCEL_PROCESS'));
});
