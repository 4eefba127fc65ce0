/*
 * Checks how the app shows, pauses and cancels prints when the simulated printer's answers don't
 * match what it is doing. The tests replace single calls or the status of the machine, often for
 * the rest between two steps, and put them back when they finish. Helpers start a print, wait for
 * such a rest or feign one. What the app believes is read from its stage, what the printer really
 * has from the original list call or from its phase.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { computed } from 'vue';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { busyStatesOf } from '@/exts/film/film-info';
import { startFastClock } from '../fast-clock';
import { leaveLan } from '../join-extension';
import { MachineRefusal, type MachineRequest } from '../request';
import { startFilmPrinters } from './test-app';

const { machineOf, startApp, closeApp, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
/**
 * Taken before a test replaces them, so the helpers below reach the real queue even while the app
 * gets false answers.
 */
const { 'GET /task/list': list, 'POST /processing/stop': stop } = machine.ways.calls!.new!;

/**
 * The status of each print in the real queue; an empty list means that the printer has nothing
 * left.
 */
const states = async () => {
  const { printTasks } = (await list!(machine, {} as never)) as { printTasks: { status: string }[] };
  return printTasks.map(({ status }) => status);
};
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const stageOf = (ext: FilmPrinterExt) => ext.processManager.getProcessingState().stage;

beforeEach(() => startFastClock());
afterEach(async () => {
  // All tests use one machine, so prints left over would show up in the next test. The original
  // stop also works here while a test's replacement is still in place.
  while ((await states()).length > 0) await stop!(machine, {} as never);
});

async function print(ext: FilmPrinterExt): Promise<void> {
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  await ext.processManager.start();
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
}

/** Prints until the printer rests between two steps, for the given number of seconds. */
async function printUntilRest(rest: number): Promise<FilmPrinterExt> {
  const ext = await startApp('PV210');
  await print(ext);
  // Set once the print is under way; the printer then rests for that long at its next change of
  // step.
  machine.setSwitches({ rest } as object);
  onTestFinished(() => machine.setSwitches({ rest: 0 } as object));
  // During the rest the printer reports P_IDLE, as if it had no print, although the print is still
  // in its queue.
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_IDLE'));
  return ext;
}

test.each([
  ['that the printer is at stays shown, and a cancel ends it', 'Work', 'START_PROCESS'],
  ['that the printer has lost is shown as ended', 'P_IDLE', 'CANCEL_PROCESS'],
])('a print %s while the queue lacks it', async (_, mode, stage) => {
  const ext = await startApp('PV210');
  await print(ext);
  const calls = machine.ways.calls!.new!;
  // Taken before the spy is set, so the mock can call the real status and change nothing but the
  // mode.
  const { status } = machine.ways;
  onTestFinished(() => void Object.assign(calls, { 'GET /task/list': list }));
  calls['GET /task/list'] = () => ({ printTasks: [], historyTasks: [], waitTotalCount: 0 });
  const told = vi.spyOn(machine.ways, 'status');
  told.mockImplementation(() => ({ ...(status!() as object), curMode: { mode, subMode: '' } }));
  onTestFinished(() => void told.mockRestore());
  await after(5000);
  // The empty queue is the same in both cases, so the mode decides: with Work the print stays,
  // with P_IDLE it counts as ended.
  expect(stageOf(ext)).toBe(stage);
  // For the app this print is over, so there is nothing to cancel; afterEach takes the real one
  // out of the queue.
  if (stage === 'CANCEL_PROCESS') return;
  await ext.processManager.cancel();
  // Read from the real queue, so the stop did reach the printer.
  expect(await states()).toEqual([]);
});

test('a print with a status that the app does not know is shown and can be cancelled after a new start', async () => {
  const before = await startApp('PV210');
  await print(before);
  // The app that started the print goes away, so the next one has to recognise it from the list
  // with the unknown status.
  closeApp(before);
  const calls = machine.ways.calls!.new!;
  onTestFinished(() => void Object.assign(calls, { 'GET /task/list': list }));
  calls['GET /task/list'] = async (...request) => {
    const told = (await list!(...request)) as { printTasks: object[] };
    // Everything but the status stays real, including the id and the owner of the print.
    return { ...told, printTasks: told.printTasks.map((task) => ({ ...task, status: 'CURING' })) };
  };
  const ext = await startApp('PV210');
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test.each([true, false])(
  'a cancel that the printer refuses while it rests between two steps ends the print at its next step; it lists its queue: %s',
  async (isTold) => {
    const ext = await printUntilRest(15);
    const calls = machine.ways.calls!.new!;
    onTestFinished(() => void Object.assign(calls, { 'POST /processing/stop': stop }));
    calls['POST /processing/stop'] = (...request) => {
      const { curMode } = machine.ways.status!() as { curMode: { mode: string } };
      // Between two steps the printer claims to have nothing to stop. Once it works again, the
      // call goes to the real stop.
      if (curMode.mode === 'P_IDLE') throw new MachineRefusal(404, 'nothing is printed');
      return stop!(...request);
    };
    const queue = vi.spyOn(ext.apis!, 'getDeviceTasks');
    // In this case the app can't ask the queue whether the print is still there.
    if (!isTold) queue.mockRejectedValue(new Error('timeout'));
    // The user is told that the print may go on, because the refusal does not prove that it has
    // ended.
    await expect(ext.processManager.cancel()).rejects.toThrow('may still start or go on');
    queue.mockRestore();
    // Nobody cancels again here, so the app itself has to repeat the stop when the next step
    // begins.
    await vi.waitFor(async () => expect(await states()).toEqual([]));
  },
);

test('a cancel that a resting printer carries out late is sent only once: a second one would end the next print', async () => {
  const ext = await printUntilRest(2);
  const calls = machine.ways.calls!.new!;
  // Counts the calls and still carries them out.
  const stopped = vi.fn(stop!);
  onTestFinished(() => {
    calls['POST /processing/stop'] = stop!;
    machine.setSwitches({ haltDelay: 0 });
  });
  calls['POST /processing/stop'] = stopped;
  // The rest is over after 2 seconds but the halt comes later, so the app sees the print go on
  // after its cancel. It must not take that for a lost cancel.
  machine.setSwitches({ haltDelay: 5000 });
  await ext.processManager.cancel();
  expect(stopped).toHaveBeenCalledOnce();
});

test('a cancel that was refused because its print had just ended ends none of another phone, though the queue is unknown', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  // With neither the queue nor the notices, the app has no way to learn that its print has ended.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockRejectedValue(new Error('timeout'));
  vi.spyOn(ext.socketHandler, 'takeNotice').mockReturnValue();
  // An answer that is still on its way would report the end.
  await after(1000);
  // Ends the print on the printer itself, behind the app's back.
  await stop!(machine, {} as never);
  // Whether this cancel fails doesn't matter here; what counts is what the app does afterwards.
  await ext.processManager.cancel().catch(() => undefined);
  onTestFinished(() => machine.setSwitches({ otherPhonePrints: false } as object));
  // The printer now prints for somebody else, and a stop that the app repeats would hit that
  // print.
  machine.setSwitches({ otherPhonePrints: true } as object);
  // Leaves time for such a repeated stop to arrive.
  await after(10_000);
  expect(await states()).toEqual(['PRINTING']);
});

test('nobody cleans the head while the printer rests between two steps of a print', async () => {
  const ext = await printUntilRest(600);
  expect([stageOf(ext), ext.isDeviceAvailable({ action: 'clean' })]).toEqual(['START_PROCESS', false]);
  // Otherwise the app would not connect the printer again by itself after a gap of the network.
  expect(ext.isInPVProcessing).toBe(true);
  expect(ext.isMoving).toBe(true);
  // If the print never goes on, the user has to be able to look after the printer.
  await after(200_000);
  // The rest lasts 600 seconds, so the printer still rests after these 200: the app has lifted the
  // ban by itself, not because the print went on.
  expect(ext.isDeviceAvailable({ action: 'clean' })).toBe(true);
});

test('another phone, which only knows that print from the queue, does not clean the head then either', async () => {
  const other = await startApp('PV210', { isOtherPhone: true });
  await printUntilRest(600);
  await vi.waitFor(() => expect(other.deviceInfo.curStatus).toBe('P_IDLE'));
  // The print is not this phone's own, so its stage says nothing about it and the ban has to come
  // from the queue.
  expect(stageOf(other)).toBe('IDLE');
  // Alarms that ask the user to reach into the printer depend on this value.
  const isMoving = computed(() => other.isMoving);
  expect(isMoving.value).toBe(true);
  for (const action of ['clean', 'calibration', 'upgrade', 'cutting'] as const)
    expect(other.isDeviceAvailable({ action })).toBe(false);
  await expect(other.movePrintHead('x', 1)).rejects.toBeDefined();
  await expect(other.roasterFeedPapel(100)).rejects.toBeDefined();
  await stop!(machine, {} as never);
  // A computed value keeps its first result unless something reactive that it read has changed.
  // Turning false shows that isMoving depends on reactive state.
  await vi.waitFor(() => expect(isMoving.value).toBe(false));
});

test('a print of another phone that has ended after the LAN was lost keeps nobody waiting', async () => {
  const other = await startApp('PV210', { isOtherPhone: true });
  const ext = await startApp('PV210');
  await print(ext);
  // The other phone has to know of the print before it loses the network, or there would be
  // nothing outdated to get over.
  await vi.waitFor(() =>
    expect(other.taskController.deviceTasks).toMatchObject([{ currentStatus: 'PRINTING' }]),
  );
  leaveLan(other, machine);
  // An answer without data on the tasks: it does not say that the queue is empty, so the app may
  // still remember the print.
  const untold = { tasks: [], historyTasks: [], noTaskData: true };
  vi.spyOn(other.apis!, 'getDeviceTasks').mockResolvedValue(untold as never);
  await ext.processManager.cancel();
  // The status still gets through, and it alone has to be enough to let the user clean the head.
  await vi.waitFor(() => expect(other.deviceInfo.curStatus).toBe('P_IDLE'));
  expect(other.isDeviceAvailable({ action: 'clean' })).toBe(true);
});

test('between two steps of a print nothing can be moved by hand, and a finger that lifts later does not pause the print', async () => {
  const ext = await printUntilRest(15);
  const heard = vi.fn();
  machine.on('command', heard);
  onTestFinished(() => void machine.off('command', heard));
  // Picks out the commands that move something by hand; other requests are allowed.
  const isMove = ([{ path }]: [MachineRequest]) => /motion|powder|work_head/.test(path);
  const presses = [ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop'), ext.movePrintHead('x', 1)];
  // The presses are expected to fail, and Promise.all would stop at the first rejection.
  const outcomes = await Promise.allSettled(presses);
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('Work'));
  // The finger lifts when the print is running again. A stop sent now would reach the running
  // print, so none may be sent for a press that was refused.
  await Promise.all([ext.roasterStopMotion(), ext.powderLoop('stop', 'loop'), ext.motionStop()]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  // Covers the presses as well as the releases: not one of them reached the printer.
  expect((heard.mock.calls as [MachineRequest][]).filter(isMove)).toEqual([]);
});

test('film that is fed between two steps of a print anyway is stopped', async () => {
  const ext = await printUntilRest(600);
  const isFed = () => busyStatesOf(ext.deviceInfo).includes('BUSY_ROASTER_FEED_EJECT');
  // Called on the machine itself, since the app would refuse to feed film now.
  const feed = machine.ways.calls!.new!['POST /motion/always_go']!;
  await feed(machine, { data: { axis: 'film', dir: 1, value: 100 } } as never);
  await vi.waitFor(() => expect(isFed()).toBe(true));
  // A new movement is still refused, while the stop on the next line has to go through because
  // film is really moving.
  await expect(ext.roasterFeedPapel(100)).rejects.toBeDefined();
  await ext.roasterStopMotion();
  await vi.waitFor(() => expect(isFed()).toBe(false));
});

test('a calibration that is cancelled between two of its steps does not go on', async () => {
  const ext = await startApp('PV210');
  await ext.startAutoCalibration();
  // By then the app no longer waits for the calibration to begin.
  await after(20_000);
  // Kept so that the real status can be put back before the test is over.
  const { status } = machine.ways;
  const told = vi.spyOn(machine.ways, 'status').mockReturnValue({ curMode: { mode: 'P_IDLE' } });
  onTestFinished(() => void told.mockRestore());
  // The first cancel is answered but has no effect; a second one would reach the real call.
  vi.spyOn(machine.ways.calls!.new!, 'POST /calibration/complete').mockReturnValueOnce({});
  // Sends the false status at once instead of waiting for the app to ask.
  machine.notice('PERIPHERALS', 'VALUE_CHANGE', machine.ways.status!());
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_IDLE'));
  // Not awaited yet, because the cancel may take until the printer reports its real status again.
  const cancelled = ext.cancelCalibration();
  await after(15_000);
  told.mockImplementation(status!);
  machine.notice('PERIPHERALS', 'VALUE_CHANGE', status!());
  await cancelled;
  // The real phase becomes idle only if the cancel was sent again after the one that got lost.
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
});

test('a print whose end was reported too early is shown and cancelled again', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  const { taskId } = ext.processManager.getProcessingState();
  // Reports a failure of the print while the printer in fact goes on with it.
  machine.notice('STATUS_CONTROLLER', 'WORK_FAILED', { taskId, clientId: ext.clientId });
  // The wrong stage may last just a moment. Looking every millisecond catches it, where the usual
  // interval of 50 ms could miss it.
  await vi.waitFor(() => expect(stageOf(ext)).toBe('CANCEL_PROCESS'), { interval: 1 });
  // The queue still has the print, which has to outweigh the notice.
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a cancel after the end of its print is not sent, though the printer still reports to be working', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  // The app has not seen the end.
  ext.taskController.stopTaskLoop();
  // Lets an answer that was already asked for arrive before the queue is changed.
  await after(1000);
  const calls = machine.ways.calls!.new!;
  const { printTasks } = (await list!(machine, {} as never)) as { printTasks: { id: string }[] };
  const stopped = vi.fn(stop!);
  onTestFinished(() => void Object.assign(calls, { 'GET /task/list': list, 'POST /processing/stop': stop }));
  // Moves the real prints to the history as finished. The status is left alone, so the printer
  // still reports that it works.
  const historyTasks = printTasks.map((task) => ({ ...task, status: 'FINISHED' }));
  calls['GET /task/list'] = () => ({ printTasks: [], historyTasks, waitTotalCount: 0 });
  calls['POST /processing/stop'] = stopped;
  await ext.processManager.cancel();
  // The app has to look at the queue before it sends a stop, and there it finds that the print is
  // over.
  expect(stopped).not.toHaveBeenCalled();
  expect(stageOf(ext)).toBe('FINISH_PROCESS');
});

/** Makes the printer know of no print between two steps, whatever it is asked or ordered. */
function restBetweenSteps(mode: string, ms: number, answer: () => object, printTasks: object[] = []): void {
  const calls = machine.ways.calls!.new!;
  // A copy, because the entries of calls itself are replaced below.
  const before = { ...calls };
  const { status } = machine.ways;
  const told = vi.spyOn(machine.ways, 'status');
  told.mockImplementation(() => ({ ...(status!() as object), curMode: { mode, subMode: '' } }));
  // Runs after the given time and once more when the test finishes. The second run puts the same
  // values back.
  const end = () => {
    told.mockRestore();
    Object.assign(calls, before);
  };
  onTestFinished(end);
  calls['GET /task/list'] = () => ({ printTasks, historyTasks: [], waitTotalCount: 0 });
  // These answers don't touch the print, so when the real calls return it is still going on and a
  // pause or cancel has to be sent again.
  for (const path of ['POST /processing/pause', 'POST /processing/stop']) calls[path] = answer;
  setTimeout(end, ms);
}

const ignore = () => ({});
function refuse(): never {
  throw new MachineRefusal(404, 'no task');
}

test.each([
  ['Work', ignore],
  ['Work', refuse],
  ['P_IDLE', refuse],
])('a cancel that the printer (%s) gets between two steps wins', async (mode, answer) => {
  const ext = await startApp('PV210');
  await print(ext);
  restBetweenSteps(mode, 4000, answer);
  // May be ignored or refused, depending on the case; in none of them does it reach the real
  // print.
  await ext.processManager.cancel();
  // Both are checked at the same moment: the print has left the real queue, and the app shows it
  // as cancelled.
  await vi.waitFor(async () => expect([await states(), stageOf(ext)]).toEqual([[], 'CANCEL_PROCESS']));
});

test.each(['behind', 'ahead of'])('a cancel then wins, too, if the app ends %s its answer', async (when) => {
  const ext = await startApp('PV210');
  await print(ext);
  // A refusal settles the cancel before the app is closed. An answer that doesn't come leaves it
  // open, and the app is closed after 500 ms in the middle of it.
  restBetweenSteps('P_IDLE', 6000, when === 'behind' ? refuse : () => new Promise(() => undefined));
  const cancelling = ext.processManager.cancel().catch(() => undefined);
  await (when === 'behind' ? cancelling : after(500));
  closeApp(ext);
  // The phase is not feigned, so the print is proved to be running still when the app goes away.
  expect(machine.ways.phase!()).toBe('printing');
  // A new app, which has to know from what the last one saved that this print was to be cancelled.
  await startApp('PV210');
  // Longer than the 6 seconds of the feigned rest, so the app also meets the printer when it
  // answers properly again.
  await after(20_000);
  expect(machine.ways.phase!()).toBe('idle');
});

test('a cancel between two steps also wins when the printer refuses to go on after the next start of the app', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  // The printer begins before it has listed its queue.
  await vi.waitFor(() => expect(ext.taskController.deviceTasks).toHaveLength(1));
  // The id has to be read before the feigned rest, which empties the list.
  const [{ id }] = ext.taskController.deviceTasks as [{ id: string }];
  restBetweenSteps('P_IDLE', 6000, refuse);
  machine.ways.calls!.new!['GET /task/start'] = refuse;
  await ext.processManager.cancel();
  closeApp(ext);
  const next = await startApp('PV210');
  // The refused start must not make the app forget the cancel that is still open.
  await expect(next.processor.startProcessing(id, 'PAUSE_PROCESS')).rejects.toMatchObject({ code: 404 });
  await after(20_000);
  expect(machine.ways.phase!()).toBe('idle');
});

test('a print that its user has resumed after a failed cancel goes on when the app is closed', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  await ext.processManager.pause();
  const calls = machine.ways.calls!.new!;
  onTestFinished(() => void Object.assign(calls, { 'POST /processing/stop': stop }));
  // The stop gets no answer, so the cancel fails and the print stays paused.
  calls['POST /processing/stop'] = () => new Promise(() => undefined);
  await expect(ext.processManager.cancel()).rejects.toThrow('may still start or go on');
  // The real stop is back before the print goes on; a cancel that the app still remembered would
  // now succeed and end it.
  calls['POST /processing/stop'] = stop!;
  // Resuming takes back the wish to cancel, and a later start of the app must not carry it out.
  await ext.processManager.continueProcess();
  closeApp(ext);
  await startApp('PV210');
  await after(15_000);
  expect(await states()).toEqual(['CONTINUE']);
});

/**
 * A print that another phone has in the queue, so the list is not empty although it lacks the
 * app's own print.
 */
const waiting = { id: 'next', clientId: 'another-phone', status: 'WAIT_PRINT', index: 0 };

// Each row holds one argument, which is itself a list; hence the extra brackets.
test.each([[[]], [[waiting]]])(
  'a cancel also wins when the print has already seemed cancelled between two steps, whoever waits: %j',
  async (listed) => {
    const ext = await startApp('PV210');
    await print(ext);
    restBetweenSteps('P_IDLE', 6000, refuse, listed);
    // The app has come to this stage by itself because the print is not listed, before the user
    // cancels.
    await vi.waitFor(() => expect(stageOf(ext)).toBe('CANCEL_PROCESS'));
    // Must still count although the stage already says cancelled: the real print goes on, as the
    // next line shows.
    await ext.processManager.cancel();
    expect(machine.ways.phase!()).toBe('printing');
    await after(20_000);
    expect(machine.ways.phase!()).toBe('idle');
  },
);

test.each([
  ['Work', []],
  ['P_IDLE', []],
  ['Work', [waiting]],
])('a pause between two steps (%s) counts once the print is held; waiting: %j', async (mode, listed) => {
  const ext = await startApp('PV210');
  await print(ext);
  restBetweenSteps(mode, 4000, ignore, listed);
  // The first pause is answered but ignored. There is no wait before the check below, so the
  // promise may settle only when the real print is held, after a further pause.
  await ext.processManager.pause();
  expect(await states()).toEqual(['PAUSED']);
});

test('a waiting print that the printer does not list while it starts up is shown again, and is the next to start', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  // The start-up ends after 4 seconds, and then the printer lists the waiting print again.
  restBetweenSteps('P_STARTUP', 4000, ignore);
  // Missing from the list, the print first looks cancelled; this must not be final.
  await vi.waitFor(() => expect(stageOf(ext)).toBe('CANCEL_PROCESS'));
  await vi.waitFor(() => expect(stageOf(ext)).toBe('WAIT_START'));
});
