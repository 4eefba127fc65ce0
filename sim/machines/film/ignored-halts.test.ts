/*
 * Drives the app's film printer code against a simulated printer and checks what it does when an
 * order is confirmed but ignored, lost, answered late or carried out late. A test brings a print,
 * move or calibration to a known stage, replaces one handler in the shared `calls` table or flips
 * a switch of `machine`, gives the order through `ext`, and then compares the printer's real phase
 * with what the app shows. The printer outlives the single test, so a replaced handler must be put
 * back and a print that is still there must be ended, or the next test starts from a wrong state.
 * Later tests take away the LAN with `leaveLan`, so that the app has to judge by what the cloud
 * brings.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { followWork } from '@/exts/film/reports/job-notices';
import { startFastClock } from '../fast-clock';
import { leaveLan, type Passage } from '../join-extension';
import { MachineRefusal } from '../request';
import type { PrintTask } from './print-queue';
import { startFilmPrinters } from './test-app';

/**
 * The job time is far above the waits below, the longest being 10_000 and 195_000 in one test. A
 * print therefore does not run out during them; the test that needs a natural end lowers
 * `machine.times.job` itself.
 */
const { machineOf, startApp, closeApp, reconnect, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
/**
 * Handlers are keyed by method and path, such as 'GET /task/start'. A test that calls one directly
 * acts on the printer behind the app's back.
 */
const calls = machine.ways.calls!.new!;

beforeEach(() => startFastClock());

/**
 * Resolves only once the app shows the stage, so a caller can give its next order at once. With
 * `isBegun` false the print is left at WAIT_START, where it is cancelled by another request than a
 * running one.
 */
async function startPrint(isBegun = true) {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('WAIT_START'));
  if (isBegun) {
    await ext.processManager.start();
    await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  }
  return { ext, stage };
}

const pause = ({ processManager }: FilmPrinterExt) => processManager.pause();
const cancel = ({ processManager }: FilmPrinterExt) => processManager.cancel();

/** Makes the printer confirm an order at once, but carry it out only seconds later. */
function takeUpLate(path = 'GET /task/start'): void {
  // The handler is read when the function is called, so the call must come before the order that
  // is to be late.
  const { [path]: carryOut } = calls;
  calls[path] = (...request) => {
    // The order was answered long ago when this runs, so nobody is left to receive a rejection.
    // Without the catch it would surface as an unhandled one and fail the run.
    setTimeout(() => void Promise.resolve(carryOut!(...request)).catch(() => undefined), 10_000);
    return {};
  };
  // Runs after a failed test as well, which keeps the delay out of the tests that follow.
  onTestFinished(() => void Object.assign(calls, { [path]: carryOut }));
}

type Run = (ext: FilmPrinterExt) => unknown;
// Each row names the order for the title, the path to delay, the API method that carries the stop,
// and the two commands.
test.each<[string, string, 'motionStop' | 'completePrintCalib', Run, Run]>([
  ['move', 'motion/always_go', 'motionStop', (ext) => ext.motionAlwaysGo('x', 1), (ext) => ext.motionStop()],
  [
    'calibration',
    'calibration/start',
    'completePrintCalib',
    (ext) => ext.startAutoCalibration(),
    (ext) => ext.cancelCalibration(),
  ],
])('a %s that a slow printer begins only after its stop is stopped again', async (...row) => {
  const [, path, name, start, stop] = row;
  const ext = await startApp('PV210');
  // The spy still calls the real method; it only counts the stops that go out.
  const stops = vi.spyOn(ext.apis!, name);
  takeUpLate(`POST /${path}`);
  await start(ext);
  await stop(ext);
  // The first stop meets a printer that has not begun. The motion or calibration starts 10 seconds
  // after its order, so the phase can return to idle only through the second stop, which the app
  // must send by itself.
  await vi.waitFor(() => expect(stops).toHaveBeenCalledTimes(2));
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
});

// The handler to disable differs by row: the head is stopped by its own request, while the film is
// stopped through the same path that moves it.
test.each<[string, string, Run, Run]>([
  ['head', 'POST /motion/stop', (ext) => ext.motionAlwaysGo('x', 1), (ext) => ext.motionStop()],
  ['film', 'POST /motion/always_go', (ext) => ext.roasterFeedPapel(100), (ext) => ext.roasterStopMotion()],
])('the user is told when a %s goes on after he has stopped it', async (_, path, start, stop) => {
  const ext = await startApp('PV210');
  const said = vi.spyOn(ext, 'showMessage');
  await start(ext);
  await vi.waitFor(() => expect(ext.deviceInfo.deviceBusyState).toMatchObject({ busyDescription: /BUSY/ }));
  const { [path]: carryOut } = calls;
  // Confirms the stop without doing anything, so the answer looks like success while the motion
  // goes on.
  const ignored = vi.fn(() => ({}));
  calls[path] = ignored;
  await stop(ext);
  await vi.waitFor(() => expect(said.mock.lastCall?.[0].key).toBe('device.common.not_stopped'));
  // One repetition is made before the user is told: the stop he asked for and one more, both
  // ignored.
  expect(ignored).toHaveBeenCalledTimes(2);
  calls[path] = carryOut!;
  await stop(ext);
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  // From here a message would be a false alarm, because the second stop was really carried out.
  // The 12 seconds leave time for a check that still runs from the first stop to speak up.
  said.mockClear();
  await sleep(12_000);
  expect(said).not.toHaveBeenCalled();
});

// The third column is the printer's own phase name while the work runs; it is checked before the
// stop, so that an idle printer at the end means something.
test.each<[string, string, Run, Run]>([
  ['way home', 'busy_head_go_home', (ext) => ext.resetHead(), (ext) => ext.motionStop()],
  ['ink pump', 'busy_ink_extraction', (ext) => ext.inkExtraction(), (ext) => ext.cancelInkExtraction()],
  [
    'powder',
    'powder loop',
    (ext) => ext.powderLoop('start', 'loop'),
    (ext) => ext.powderLoop('stop', 'loop'),
  ],
])('a stop of the %s that a busy printer has lost is sent again', async (_, phase, start, stop) => {
  const ext = await startApp('PV210');
  await start(ext);
  expect(machine.ways.phase!()).toBe(phase);
  machine.setSwitches({ silent: true });
  // Not awaited yet, since the printer is silent and the order must get lost first. After 2
  // seconds it listens again, and the same promise has to lead to an idle printer without another
  // command from the test.
  const stopped = stop(ext);
  await sleep(2000);
  machine.setSwitches({ silent: false });
  await stopped;
  expect(machine.ways.phase!()).toBe('idle');
});

test.each([
  ['at work', true, 'POST /processing/stop'],
  ['that waits', false, 'GET /task/cancel'],
])('the cancel of a print %s that a busy printer has lost is sent again', async (_, isBegun, path) => {
  const { ext } = await startPrint(isBegun);
  const { [path]: carryOut } = calls;
  // Puts the real handler back before it returns a promise that never settles. Only the first
  // request is lost this way, and a repetition reaches the working printer.
  calls[path] = () => {
    calls[path] = carryOut!;
    return new Promise(() => undefined);
  };
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

/**
 * Two ways to fail: `forget` answers but does nothing, `lose` leaves the request without an
 * answer. The app can notice the first only by looking at what the printer does afterwards.
 */
const forget = () => ({});
const lose = () => new Promise(() => undefined);
test.each([
  ['cancel of a print that waits', 'confirms and forgets', forget, 'GET /task/cancel', cancel, 'idle'],
  ['pause', 'confirms and forgets', forget, 'POST /processing/pause', pause, 'paused'],
  ['pause', 'has lost', lose, 'POST /processing/pause', pause, 'paused'],
])('the %s that a busy printer %s is sent again', async (...row) => {
  const [, , fail, path, command, phase] = row;
  // Comparing the command itself picks the starting point: a pause needs a print that has begun,
  // the cancel in this table one that still waits.
  const { ext } = await startPrint(command === pause);
  // After a pause the print still lies in the shared printer, so it is ended whatever the outcome.
  onTestFinished(async () => void (await cancel(ext)));
  const { [path]: carryOut } = calls;
  calls[path] = () => {
    calls[path] = carryOut!;
    return fail();
  };
  await command(ext);
  expect(machine.ways.phase!()).toBe(phase);
});

// The columns are the status in the queue, the stage that the app shows for it, the ignored
// request, the command, and the queue once the command works. A pause leaves ['PAUSED'], a cancel
// leaves nothing.
test.each([
  ['PRINTING', 'START_PROCESS', 'POST /processing/pause', pause, ['PAUSED']],
  ['PRINTING', 'START_PROCESS', 'POST /processing/stop', cancel, []],
  ['PAUSED', 'PAUSE_PROCESS', 'POST /processing/stop', cancel, []],
  ['WAIT_START', 'WAIT_START', 'GET /task/cancel', cancel, []],
])(
  'a printer that is at %s (%s), confirms %s and ignores it does not count as stopped, even if it does not report',
  async (status, shown, path, command, left) => {
    const { ext, stage } = await startPrint(status !== 'WAIT_START');
    if (status === 'PAUSED') await pause(ext);
    await vi.waitFor(() => expect(stage()).toBe(shown));
    const queue = async () =>
      (await ext.taskController.getDeviceTasks()).tasks.map(({ currentStatus }) => currentStatus);

    const { [path]: carryOut } = calls;
    const { isMachineSilent } = ext.processManager;
    // In the second round the printer also refuses questions from the moment the order arrives, so
    // the app cannot find out whether it was obeyed. It must then fail just as it does when it
    // sees the print go on.
    for (const refusesQuestions of [false, true]) {
      const answers = [{ refusesQuestions }];
      calls[path] = () => {
        // `answers` holds one entry. The first request pops it and sets the switch; a repeated one
        // pops undefined, which spreads to nothing and leaves the switches alone.
        machine.setSwitches({ ...answers.pop() });
        return {};
      };
      await expect(command(ext)).rejects.toThrow('it may still start or go on');
      machine.setSwitches({ refusesQuestions: false });
      // The app has to hear the printer again before the queue is read, otherwise the comparison
      // would meet the state of the refusal.
      await vi.waitFor(() => expect(isMachineSilent.value).toBe(false));
      // A failed order must change neither side: the print keeps its status in the queue, and the
      // app does not show the stage that was asked for.
      expect([await queue(), stage()]).toEqual([[status], shown]);
    }
    calls[path] = carryOut!;
    await command(ext);
    expect(await queue()).toEqual(left);
    // Ends the print that the pause row leaves behind.
    await ext.processManager.cancel();
  },
);

// The first row changes nothing and keeps the LAN. The second leaves it but lets replies through,
// unlike `takeCloud` below, which does not set `bringsReplies`.
test.each([
  ['printer', (_: FilmPrinterExt) => undefined],
  ['cloud', (ext: FilmPrinterExt) => leaveLan(ext, machine, { bringsReplies: true })],
])('a print is paused, goes on and is ended, even when the %s answers slowly', async (_, takeRoad) => {
  const { ext } = await startPrint();
  takeRoad(ext);
  onTestFinished(() => machine.setSwitches({ answerDelay: 0 }));
  // Set only after the print has begun, so the 3 seconds slow down the orders under test and not
  // the way there.
  machine.setSwitches({ answerDelay: 3000 });
  // A second tap changes nothing.
  for (let taps = 0; taps < 2; taps++) await ext.processManager.pause();
  // The same call that begins a waiting print lets a paused one go on.
  await ext.processManager.start();
  expect(machine.ways.phase!()).not.toBe('paused');
  await ext.processManager.cancel();
  expect(machine.ways.phase!()).toBe('idle');
});

test('a printer that confirms a pause but goes on cutting does not count as paused', async () => {
  const { ext } = await startPrint();
  const { printTasks } = (await calls['GET /task/list']!(machine, {} as never)) as {
    printTasks: PrintTask[];
  };
  // Cutting is neither printing nor paused. With the pause handler replaced by an empty
  // confirmation, the app must not take "no longer printing" for "paused", and the order has to
  // reject.
  printTasks[0]!.status = 'CUTTING';
  const path = 'POST /processing/pause';
  const { [path]: carryOut } = calls;
  calls[path] = () => ({});
  await expect(pause(ext)).rejects.toThrow('it may still start or go on');
  calls[path] = carryOut!;
  await cancel(ext);
});

/**
 * An answer without a single print; `restart` gives it in place of the printer's list, so the new
 * app cannot learn of its print by asking.
 */
const hidden = { tasks: [], historyTasks: [], noTaskData: true };

const takeCloud = (ext: FilmPrinterExt) => leaveLan(ext, machine);

test('through the cloud alone a print is paused, goes on and is ended, and the user is told', async () => {
  const { ext, stage } = await startPrint(false);
  takeCloud(ext);
  await ext.processManager.start();
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  // The stage alone could come from the app's own record, so the question about a running task is
  // checked as well before the pause.
  await vi.waitFor(async () => expect(await ext.hasDeviceProcessingTask()).toBe(true));
  await pause(ext);
  expect(machine.ways.phase!()).toBe('paused');
  await ext.processManager.continueProcess();
  // In the phone's record the print is still waiting.
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
  // The cancel has left nothing to start, and the user must get an error instead of a silent
  // success.
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
});

test('what a printer does through the cloud alone is shown, even when its notices are lost', async () => {
  const { ext, stage } = await startPrint(false);
  takeCloud(ext);
  // The printer's notices are swallowed here, so the stages below have to come from another source
  // than `takeNotice`.
  vi.spyOn(ext.socketHandler, 'takeNotice').mockReturnValue();
  await ext.processManager.start();
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  await pause(ext);
  // Read without waiting: the stage must already be right when the pause resolves.
  expect(stage()).toBe('PAUSE_PROCESS');
  await ext.processManager.continueProcess();
  expect(machine.ways.phase!()).not.toBe('paused');
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

test('through the cloud alone the list of prints shows no running or paused print as waiting', async () => {
  const { ext } = await startPrint(false);
  await vi.waitFor(() => expect(ext.taskController.deviceTasks).toHaveLength(1));
  takeCloud(ext);
  const told = vi.fn();
  // Records the status of the first listed print at each change, or undefined when the list is
  // empty.
  ext.processingTaskBridge.onTaskListSnapshotChange(({ processing }) => told(processing[0]?.currentStatus));
  await ext.processManager.start();
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith('PRINTING'));
  await pause(ext);
  // No wait here either, so the list has to be updated before the pause resolves. A print that is
  // still listed as waiting would fail.
  expect(told).toHaveBeenLastCalledWith('PAUSED');
  await cancel(ext);
});

/** Restarts the app, which then reaches the printer through the cloud alone. */
async function restart(before: FilmPrinterExt) {
  // Closing the app gives no order to end the print. It stays in the printer, which is what the
  // new app has to discover.
  closeApp(before);
  // Only the question for the task list gets the empty answer; other requests go through
  // unchanged.
  const pass: Passage = async (entry, _, send) => (entry.name === 'getDeviceTasks' ? hidden : send());
  const ext = await startApp('PV210', { pass });
  takeCloud(ext);
  return { ext, stage: () => ext.processManager.getProcessingState().stage };
}

test('a start that only the cloud has answered is not reported as begun', async () => {
  const { ext, stage } = await startPrint(false);
  takeCloud(ext);
  const path = 'GET /task/start';
  const { [path]: carryOut } = calls;
  // The start is confirmed but not carried out. An app that trusts the answer would show
  // START_PROCESS within the 5 seconds, although the print still waits.
  calls[path] = () => ({});
  await ext.processManager.start();
  await sleep(5000);
  expect(stage()).toBe('WAIT_START');
  calls[path] = carryOut!;
  // The ignored start must not block a second try.
  await ext.processManager.start();
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  await cancel(ext);
});

test.each([
  ['START_PROCESS', async () => undefined],
  ['PAUSE_PROCESS', pause],
])(
  'after a new start of the app its print is seen and ended through the cloud alone, but goes on by no guess (%s)',
  async (shown, reach) => {
    const { ext: before } = await startPrint();
    await reach(before);
    // Kept to prove below that the refused start has not touched the printer: a paused print stays
    // paused, a running one runs on.
    const phase = machine.ways.phase!();
    const { ext, stage } = await restart(before);
    await vi.waitFor(() => expect(stage()).toBe(shown));
    // The print is listed although the printer's task list came back empty.
    expect(ext.processingTaskBridge.getTaskListSnapshot().processing).toHaveLength(1);
    await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(machine.ways.phase!()).toBe(phase);
    await cancel(ext);
    expect(machine.ways.phase!()).toBe('idle');
  },
);

test('a print that only the cloud reports can be cancelled after a gap of the network', async () => {
  const { ext, stage } = await startPrint();
  takeCloud(ext);
  // The gap is played by hand: the disconnect handler runs, then `connected` is set and the task
  // loop started again, as nothing else does it here.
  ext.onDisconnect();
  await vi.waitFor(() => expect(stage()).toBe('DISCONNECT'));
  ext.connected = true;
  ext.taskController.startTaskLoop();
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

test('a print that only the phone remembers is shown no longer than the printer can take for it', async () => {
  const { ext: before } = await startPrint();
  const { ext, stage } = await restart(before);
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  vi.spyOn(ext.socketHandler, 'takeNotice').mockReturnValue();
  // Ends the print at the printer while its notices are swallowed, so the app still believes in
  // it.
  await calls['POST /processing/stop']!(machine, {} as never);
  // The printer may only be resting between two steps.
  await sleep(10_000);
  expect(stage()).toBe('START_PROCESS');
  // With the 10 seconds before, the printer has now rested for 205. The app keeps the print at
  // first and must have dropped it by then, so its limit lies somewhere between the two.
  await sleep(195_000);
  expect(stage()).toBe('IDLE');
  machine.setSwitches({ otherPhonePrints: true } as object);
  await sleep(5000);
  // A print of another phone now runs, and the app must not take it for the one that it has just
  // given up.
  expect([machine.ways.phase!(), stage()]).toEqual(['printing', 'IDLE']);
  machine.setSwitches({ otherPhonePrints: false } as object);
  await calls['POST /processing/stop']!(machine, {} as never);
});

test("a print that only the phone remembers is not shown once the printer reports another phone's, and can't be resumed after a pause", async () => {
  const { ext: before } = await startPrint();
  const { ext, stage } = await restart(before);
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  vi.spyOn(ext.socketHandler, 'takeNotice').mockReturnValue();
  await pause(ext);
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  // `takeNotice` is muted, so the notice goes straight to `followWork`. Its task and client ids
  // belong to nobody here, which shows that the printer is busy with other work and the remembered
  // print is over.
  followWork(ext, 'WORK_PAUSED', { taskId: 'other', clientId: 'other' });
  await vi.waitFor(() => expect(stage()).toBe('IDLE'));
  await calls['POST /processing/stop']!(machine, {} as never);
});

test('through the cloud alone a pause that is confirmed late does not bring a cancelled print back', async () => {
  const { ext, stage } = await startPrint();
  takeCloud(ext);
  // The pause may be overtaken by the cancel and reject; only the final state counts. The 5
  // milliseconds let it set out first.
  const paused = pause(ext).catch(() => undefined);
  await sleep(5);
  await cancel(ext);
  await paused;
  // Both sides are compared, because a late confirmation could leave the printer idle and yet turn
  // the shown stage back to paused.
  expect([machine.ways.phase!(), stage()]).toEqual(['idle', 'CANCEL_PROCESS']);
});

test('through the cloud alone the next print of this phone can be started, too, but not after a lost link', async () => {
  const { ext, stage } = await startPrint();
  const sent: string[] = [];
  // Three more prints queue up behind the running one, which makes the four tasks awaited below.
  // `sent` keeps their ids in order.
  for (let count = 0; count < 3; count++) {
    await prepare(ext);
    sent.push((await ext.processManager.startRipProcessForKws())!.taskId);
  }
  await vi.waitFor(() => expect(ext.taskController.deviceTasks).toHaveLength(4));
  takeCloud(ext);
  // Some printers list a print for a while after its end.
  const { deviceTasks } = ext.taskController;
  // The ended print is put in front of the list, so code that simply takes the first entry as the
  // current or next print would pick the wrong one.
  deviceTasks.unshift({ ...deviceTasks[0]!, id: 'before', currentStatus: 'FINISH_PROCESS' });
  // Cancels the last of the queue by its id. The running print must not be affected, which the
  // stage confirms after a short wait.
  await ext.processManager.cancel(sent[2]);
  await sleep(100);
  expect(stage()).toBe('START_PROCESS');
  await cancel(ext);
  // With the running print gone, the app moves on to the oldest one that waits, `sent[0]`, and
  // offers it for a start.
  await vi.waitFor(() => expect(ext.processManager.state).toMatchObject({ taskId: sent[0] }));
  expect(stage()).toBe('WAIT_START');
  await ext.processManager.start();
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  expect(machine.ways.phase!()).toBe('printing');

  // After this gap the print `sent[0]` can still be cancelled, but `sent[1]` may not be started,
  // since the app can no longer know which print comes next. The last cancel takes `sent[1]` back.
  ext.onDisconnect();
  ext.connected = true;
  await cancel(ext);
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

test('through the cloud alone a print that begins right after the one before is shown as begun', async () => {
  const { ext } = await startPrint();
  await prepare(ext);
  const next = (await ext.processManager.startRipProcessForKws())!.taskId;
  await vi.waitFor(() => expect(ext.taskController.deviceTasks).toHaveLength(2));
  const { taskId } = ext.processManager.state;
  takeCloud(ext);
  const { clientId } = ext;
  // The end of one print and the start of the next arrive without a pause between them. The app
  // must give up the old id and take the new one instead of remaining at the finished print.
  followWork(ext, 'WORK_FINISHED', { taskId, clientId });
  followWork(ext, 'WORK_STARTED', { taskId: next, clientId });
  await vi.waitFor(() => expect(ext.processManager.state.taskId).toBe(next));
  expect(ext.processManager.state.stage).toBe('START_PROCESS');
  // Those notices were told only to the app, so the printer still holds both prints and needs one
  // stop for each.
  await calls['POST /processing/stop']!(machine, {} as never);
  await calls['POST /processing/stop']!(machine, {} as never);
});

test('through the cloud alone a print that waits is cancelled only when the printer says so', async () => {
  const { ext } = await startPrint(false);
  takeCloud(ext);
  const path = 'GET /task/cancel';
  const { [path]: carryOut } = calls;
  calls[path] = () => ({});
  // Without the LAN the confirmation proves nothing, so the cancel rejects while the print still
  // waits in the printer.
  await expect(cancel(ext)).rejects.toThrow('it may still start or go on');
  calls[path] = carryOut!;
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

test.each([
  ['refuses', () => Promise.reject(new MachineRefusal(404, 'no task'))],
  ['does not answer', () => new Promise<never>(() => undefined)],
])(
  'through the cloud alone a cancel that an idle printer %s is done only when that can be no rest',
  async (_, answer) => {
    const { ext, stage } = await startPrint();
    takeCloud(ext);
    const path = 'POST /processing/stop';
    const { [path]: carryOut } = calls;
    // Taken before the spy replaces it; the mock calls this original and would otherwise call
    // itself without end.
    const { status } = machine.ways;
    const told = vi.spyOn(machine.ways, 'status');
    onTestFinished(async () => {
      told.mockRestore();
      calls[path] = carryOut!;
      // The print was never really stopped, as the printer only claimed to be idle. It is ended
      // with the real handler, past the app.
      await carryOut!(machine, {} as never);
    });
    told.mockImplementation(() => ({ ...(status!() as object), curMode: { mode: 'P_IDLE' } }));
    // Sends the altered status as a notice, so the app hears of P_IDLE now and its idle time
    // starts to count.
    machine.notice('PERIPHERALS', 'VALUE_CHANGE', machine.ways.status!());
    calls[path] = answer;
    // An idle printer may just be resting between two steps, so the first cancel is not yet
    // believed. After 190 seconds of idleness that is ruled out, and the print counts as cancelled
    // although the printer still refuses or keeps silent.
    await expect(cancel(ext)).rejects.toThrow('it may still start or go on');
    expect(stage()).toBe('START_PROCESS');
    await sleep(190_000);
    // A cancel without an answer has been sent again by now.
    await cancel(ext).catch(() => undefined);
    expect(stage()).toBe('CANCEL_PROCESS');
  },
);

test('a cancel also ends a print whose beginning the cloud has not reported yet', async () => {
  const { ext } = await startPrint(false);
  takeCloud(ext);
  const { socketHandler } = ext;
  // Bound before the spy is set, so that the delayed call reaches the real method and not the
  // mock.
  const take = socketHandler.takeNotice.bind(socketHandler);
  // Each notice comes 3 seconds late. The cancel is therefore given while the app has not yet
  // heard of the beginning, and an order meant for a waiting print alone would leave this one
  // running.
  vi.spyOn(socketHandler, 'takeNotice').mockImplementation((notice) => void setTimeout(take, 3000, notice));
  await ext.processManager.start();
  await cancel(ext);
  expect(machine.ways.phase!()).toBe('idle');
});

test('after a lost link no print is started through the cloud alone: the next one may be that of another phone', async () => {
  const { ext } = await startPrint(false);
  takeCloud(ext);
  // The link is lost and back at once, yet that is enough: in between another phone could have
  // sent a print, and a start might begin that one.
  ext.onDisconnect();
  ext.connected = true;
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  await cancel(ext);
});

test('after a lost link the user is not asked to look after his ended print while the printer works for another phone', async () => {
  const { ext, stage } = await startPrint();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const hasTold = () => told.mock.calls.some(([name]) => name === 'ext:native:toast');
  // During the gap the user's print ends and one of another phone begins, so the printer is busy
  // again when the app returns.
  await reconnect(ext, async () => {
    await calls['POST /processing/stop']!(machine, {} as never);
    machine.setSwitches({ otherPhonePrints: true } as object);
  });
  await vi.waitFor(() => expect(stage()).toBe('CANCEL_PROCESS'));
  await sleep(10_000);
  expect([machine.ways.phase!(), hasTold()]).toEqual(['printing', false]);
  machine.setSwitches({ otherPhonePrints: false } as object);
  await calls['POST /processing/stop']!(machine, {} as never);
  // Only now is the printer free, and the message that was held back has to appear within 20
  // seconds.
  await sleep(20_000);
  expect(hasTold()).toBe(true);
});

test('cancelling a print that has ended while only the cloud was there does not cancel another one', async () => {
  const { job } = machine.times;
  // Must be set before the print starts, so that it ends by itself while the app hears only the
  // cloud.
  machine.times.job = 60_000;
  const { ext, stage } = await startPrint();
  const { taskId } = ext.processManager.state;
  takeCloud(ext);
  await vi.waitFor(() => expect(stage()).toBe('FINISH_PROCESS'));
  expect(ext.processingTaskBridge.getTaskListSnapshot().processing).toEqual([]);
  // Back to the long time before the other phone's print begins, or that one could end by itself
  // and spoil the last check.
  machine.times.job = job;
  machine.setSwitches({ otherPhonePrints: true } as object);
  // A cancel by the id of the ended print resolves, one without an id rejects because the app has
  // nothing left to cancel. Neither may reach the print of the other phone.
  await ext.processManager.cancel(taskId);
  await expect(cancel(ext)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  expect(machine.ways.phase!()).toBe('printing');
  machine.setSwitches({ otherPhonePrints: false } as object);
  await calls['POST /processing/stop']!(machine, {} as never);
});

test('a cancel that only the cloud has reported is not repeated, and ends no print of another phone', async () => {
  const { ext } = await startPrint();
  takeCloud(ext);
  // The app ignores the cloud's notices as long as it believes that the LAN works.
  vi.spyOn(ext.socketHandler, 'takeNotice').mockReturnValue();
  await cancel(ext);
  machine.setSwitches({ otherPhonePrints: true } as object);
  // Time for a repeated cancel to go out. The stop request names no print, so a second one would
  // end whatever is running, here the other phone's print.
  await new Promise((resolve) => setTimeout(resolve, 12_000));
  expect(machine.ways.phase!()).toBe('printing');
  machine.setSwitches({ otherPhonePrints: false } as object);
  await calls['POST /processing/stop']!(machine, {} as never);
});

test('a print whose cancel is answered too late is not reported as going on', async () => {
  const { ext } = await startPrint();
  const path = 'POST /processing/stop';
  const { [path]: carryOut } = calls;
  // The order is carried out, but its answer never comes. The app must find the print gone and let
  // the cancel succeed.
  calls[path] = async (...request) => {
    await carryOut!(...request);
    await new Promise(() => undefined);
  };
  await cancel(ext).finally(() => {
    calls[path] = carryOut!;
  });
  expect(machine.ways.phase!()).toBe('idle');
});

test('leaving a printer right after a cancel waits until the print has ended', async () => {
  const { ext } = await startPrint();
  onTestFinished(() => machine.setSwitches({ answerDelay: 0 }));
  machine.setSwitches({ answerDelay: 500 });
  // Not awaited, so that leaving begins while the cancel is still on its way. With answers 500
  // milliseconds late, `endFrameAndRuns` would return too early if it did not wait for it.
  const cancelled = ext.processManager.cancel(ext.processManager.state.taskId);
  await ext.endFrameAndRuns();
  expect(machine.ways.phase!()).toBe('idle');
  await cancelled;
});

test("leaving a printer that is still creating a print's task waits until that is taken back", async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const path = 'POST /task/create';
  const { [path]: create } = calls;
  onTestFinished(() => void Object.assign(calls, { [path]: create }));
  // Leaving starts inside the create handler: the request has arrived, but the task does not exist
  // yet. `left` is resolved with the promise of `endFrameAndRuns`, so awaiting it waits for the
  // whole leaving.
  const left = new Promise((resolve) => {
    calls[path] = (...request) => {
      resolve(ext.endFrameAndRuns());
      ext.processManager.abandon();
      return create!(...request);
    };
  });
  void ext.processManager.startRipProcessForKws();
  await left;
  closeApp(ext);
  // A task that was created but not taken back would show up as a waiting print instead of an idle
  // printer.
  await sleep(5000);
  expect(machine.ways.phase!()).toBe('idle');
});

test('a pause stops the print, though it was tapped right after "go on"', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { processManager: job } = ext;
  await job.startRipProcessForKws();
  await job.start();
  await vi.waitFor(() => expect(job.state.stage).toBe('START_PROCESS'));
  await job.pause();
  // Not awaited, so the pause comes while the resume is still under way. The resume may fail
  // because of it, which is fine here.
  const goingOn = job.start().catch(() => undefined);
  await job.pause();
  await goingOn;
  expect(machine.ways.phase!()).toBe('paused');
  await job.cancel();
});

test('a print that is resumed while it is still being paused goes on', async () => {
  const { ext } = await startPrint();
  const paused = pause(ext);
  // The reverse order: the pause is still running when the user wants to go on, and his last wish
  // has to win.
  await ext.processManager.continueProcess();
  await paused;
  expect(machine.ways.phase!()).not.toBe('paused');
  await cancel(ext);
});

test('a pause also stops a print that a slow printer has yet to resume', async () => {
  const { ext } = await startPrint();
  await pause(ext);
  await vi.waitFor(() => expect(ext.processManager.state.stage).toBe('PAUSE_PROCESS'));
  // Resuming uses the same request as starting, so the default path delays it. The printer is
  // still paused when the next pause is given.
  takeUpLate();
  await ext.processManager.start();
  await pause(ext);
  // Longer than the 10 seconds of the delay. Checked earlier, the phase would be "paused" merely
  // because the resume had not begun yet.
  await sleep(11_000);
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('paused'));
  await cancel(ext);
});

// `place` picks the print to cancel. At 0 the print that was started goes, and the late start must
// not leave the next one running: it ends up paused. At 1 the waiting print goes, and the first
// begins as ordered.
test.each([
  ['the print itself', 0, 'paused'],
  ['the next print', 1, 'printing'],
])(
  'a cancel of %s does not wait for a slow printer, whose start begins no other one',
  async (_, place, phase) => {
    const { ext } = await startPrint(false);
    const { taskId: first } = ext.processManager.state;
    await prepare(ext);
    const tasks = [first, (await ext.processManager.startRipProcessForKws())!.taskId];
    takeUpLate();
    await ext.processManager.start();
    await ext.processManager.cancel(tasks[place]);
    // Reached before the delayed start, which shows that the cancel did not wait the 10 seconds
    // for it.
    expect(machine.ways.phase!()).toBe('wait_print');
    await sleep(11_000);
    await vi.waitFor(() => expect(machine.ways.phase!()).toBe(phase));
    // One more second shows that the phase is lasting and not just passed through.
    await sleep(1000);
    expect(machine.ways.phase!()).toBe(phase);
    // The other of the two prints: 1 - 0 gives the second, 1 - 1 the first.
    await ext.processManager.cancel(tasks[1 - place]);
  },
);

test('a calibration whose cancel is confirmed but ignored is not reported as cancelled', async () => {
  const ext = await startApp('PV210');
  const path = 'POST /calibration/complete';
  const { [path]: carryOut } = calls;
  // Reads the mode from the printer's own status, past the app, and compares it as it is spelled
  // there.
  const mode = () => (machine.ways.status!() as { curMode: { mode: string } }).curMode.mode;
  await ext.startAutoCalibration();
  expect(mode()).toBe('P_CALIBRATIPON');
  calls[path] = () => ({});
  // The printer is still calibrating, so the confirmation must not count. The second cancel
  // reaches the real handler and brings the mode back to P_IDLE.
  await expect(ext.cancelCalibration()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  calls[path] = carryOut!;
  await ext.cancelCalibration();
  expect(mode()).toBe('P_IDLE');
});
