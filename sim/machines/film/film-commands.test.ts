/*
 * Runs the app for a film printer against a simulated machine and checks that the two still agree
 * when answers are late or lost, when the link breaks or when another phone uses the same printer.
 * The tests share one machine, so what one of them changes there must be undone before the next
 * begins. A test usually starts an app, spoils one exchange through a spy, a switch or a replaced
 * machine call, and lets the app act. The result is then read from the machine's own queue and
 * status, which stay readable when the app's requests are refused. Where a wrong command could
 * come late, a short sleep precedes the last check.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import type { FilmInfo } from '@/exts/film/film-info';
import type { FilmTaskRecord } from '@/exts/film/task-list/film-task';
import { TaskListStore } from '@/exts/film/task-list/task-list-store';
import { startFastClock } from '../fast-clock';
import { MachineRefusal, type MachineRequest } from '../request';
import { startFilmPrinters } from './test-app';

const MODEL = 'PV230';
const { machineOf, startApp, closeApp, reconnect, prepare } = await startFilmPrinters();

const machine = machineOf(MODEL);
/**
 * Taken before a test changes it, as the tests write to machine.times directly and afterEach needs
 * the first value.
 */
const { job: jobTime } = machine.times;
const calls = machine.ways.calls!.new!;
/**
 * The list and stop handlers are kept here as they are at the start. Tests replace the list entry
 * in the table, and these references go on reaching the first handler.
 */
const { 'GET /task/list': list, 'POST /processing/stop': stop } = calls;

type Tasks = { id: string; status: string; clientId: string }[];
/**
 * Goes past the table and calls the kept handler, so a test can see the real queue while hideQueue
 * makes the app's own requests fail.
 */
const queue = async () => (await list!(machine, {} as never)) as Record<'printTasks' | 'historyTasks', Tasks>;
const tasks = async () => (await queue()).printTasks;
/**
 * Reads the first entry of the history as the latest end, and gives undefined as long as nothing
 * has ended.
 */
const lastEnd = async () => (await queue()).historyTasks[0]?.status;
const states = async () => (await tasks()).map(({ status }) => status);

// The order counts. With keepsEnded on, ended tasks stay among the printTasks, so the switch must
// be off before the loop, which runs until that list is empty. A stop ends one task, so the queue
// is read anew after each.
afterEach(async () => {
  machine.times.job = jobTime;
  calls['GET /task/list'] = list!;
  machine.setSwitches({ keepsEnded: false } as object);
  while ((await tasks()).length > 0) await stop!(machine, {} as never);
});

/**
 * Changes only the table entry that the app's requests reach. It stays that way until the test or
 * afterEach puts the kept handler back, so a test that needs an answer later must do so itself.
 */
function hideQueue(): void {
  calls['GET /task/list'] = () => {
    throw new MachineRefusal(503, 'busy');
  };
}

/** Sends a print that lasts longer than any test. */
async function send(ext: FilmPrinterExt): Promise<string> {
  // Set before the print is made, and left so for the rest of the test. Other work is slowed as
  // well: a calibration step takes a 25th of it, which is 60,000 / 25 = 2,400 ms.
  machine.times.job = 60_000;
  await prepare(ext);
  // A send that fails or was withdrawn gives null here and would throw at the taskId. Tests that
  // expect null therefore call startRipProcessForKws themselves.
  return (await ext.processManager.startRipProcessForKws())!.taskId;
}

/** An app whose print has begun. */
async function startPrinting() {
  const ext = await startApp(MODEL);
  await send(ext);
  await ext.processManager.start();
  // A function and not a value, because the stage changes while the test runs. The wait below is
  // for the app's view: the printer may have begun before the app knows it.
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  return { ext, stage };
}

test('a calibration that an app has left running is ended by the next start of the app', async () => {
  const before = await startApp(MODEL);
  await before.startAutoCalibration();
  // From here on the first app does nothing with the calibration's notices, so it neither carries
  // the calibration on nor finishes it while the second app starts.
  vi.spyOn(before.calibration, 'handleCalibrationSocketInfo').mockResolvedValue(undefined);
  expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_CALIBRATIPON' } });
  await startApp(MODEL);
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_IDLE' } }));
});

// The alarm is raised by a switch of the shared machine, so it is taken back when the test
// finishes, even after a failed check. A calibration ended this way must leave an error code in
// the app and an idle printer, since a mere abort would not tell the user why.
test.each(['HEAD_COLLISION_CLOSE', 'WORK_HEAD_MOVE_EXCEPTION'])(
  'a calibration in which the printer reports %s is ended, and not reported as done',
  async (alarm) => {
    const ext = await startApp(MODEL);
    await ext.startAutoCalibration();
    machine.setSwitches({ [alarm]: true } as object);
    onTestFinished(() => machine.setSwitches({ [alarm]: false } as object));
    await vi.waitFor(() => expect(ext.calibration.calibrationAbort).toBe(true));
    expect(ext.reactiveData.calibErrorCode).toBe('CALIBRATION_REFUSED');
    expect(await ext.calibration.stopped).toBe(true);
    expect(machine.ways.phase!()).toBe('idle');
  },
);

test.each<[string, (ext: FilmPrinterExt) => Promise<unknown> | undefined]>([
  ['the user stops them', (ext) => Promise.all([ext.roasterStopMotion(), ext.powderLoop('stop', 'loop')])],
  ['the printer is left', (ext) => ext.endFrameAndRuns()],
  ['the link is lost and found again', (ext) => reconnect(ext)],
  ['the app is started anew', () => startApp(MODEL)],
])('film and powder come to rest when %s', async (_, end) => {
  // Holds the last value sent to each of the two paths, so a later stop overwrites the speed in
  // place.
  const speeds: Record<string, number> = {};
  const listen = ({ path, data }: MachineRequest) => {
    if (path === '/motion/always_go' || path === '/peripheral/powder_loop') speeds[path] = data.value;
  };
  machine.on('command', listen);
  onTestFinished(() => void machine.off('command', listen));
  const ext = await startApp(MODEL);
  await Promise.all([ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop')]);
  // Object.values follows the order in which the paths were first heard: film with 100, then
  // powder with 380. After the stops the same two keys hold 0 and 0.
  expect(Object.values(speeds)).toEqual([100, 380]);
  await end(ext);
  await vi.waitFor(() => expect(Object.values(speeds)).toEqual([0, 0]));
});

test.each([
  ['link', () => undefined],
  ['session', () => machine.admission.endSessions()],
])('a head whose stop is lost with the %s is stopped once the printer is found again', async (_, lose) => {
  onTestFinished(startFastClock());
  const ext = await startApp(MODEL);
  await ext.motionAlwaysGo('x', 1);
  lose();
  // The stop is given while the link is lost and must fail visibly. The app still has to remember
  // it, because the head goes on moving until somebody stops it.
  await reconnect(ext, () => expect(ext.motionStop()).rejects.toBeDefined());
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  // Otherwise the head would have reached the end of its way.
  expect((await ext.apis!.getHeadPosition<{ X: number }>()).X).toBeLessThan(600);
});

test('film and powder of a print that has begun meanwhile are not stopped when the link is back', async () => {
  onTestFinished(startFastClock());
  const { job } = machine.times;
  onTestFinished(() => {
    machine.times.job = job;
  });
  machine.times.job = 60_000;
  const stoppedAt: string[] = [];
  // Notes what the printer says it is busy with at the moment a speed of 0 arrives. The question
  // mark after data is needed because a command may come without any.
  const listen = ({ data }: MachineRequest) => {
    const { deviceBusyState } = machine.ways.status!() as FilmInfo;
    if (data?.value === 0) stoppedAt.push(deviceBusyState!.busyDescription!);
  };
  const ext = await startApp(MODEL);
  await Promise.all([ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop')]);
  await reconnect(ext, async () => {
    // The film is stopped directly at the machine, and the listener is added only afterwards. This
    // stop is therefore not among the two that are expected from the app below.
    await calls['POST /motion/always_go']!(machine, { data: { axis: 'film', value: 0 } } as never);
    machine.setSwitches({ otherPhonePrints: true } as object);
    machine.on('command', listen);
  });
  await vi.waitFor(() => expect(stoppedAt).toHaveLength(2));
  machine.off('command', listen);
  machine.setSwitches({ otherPhonePrints: false } as object);
  expect(stoppedAt).toEqual(['', '']);
});

test('powder that was left on during a print is stopped after it', async () => {
  onTestFinished(startFastClock());
  // Ten minutes of printing, so that the 6,000 ms of waiting below pass well inside the print and
  // its end can't be what stops the powder.
  machine.times.job = 600_000;
  const speeds: unknown[] = [];
  const listen = ({ data }: MachineRequest) => {
    if (data?.type === 'loop') speeds.push(data.value);
  };
  machine.on('command', listen);
  onTestFinished(() => void machine.off('command', listen));
  const ext = await startApp(MODEL);
  await ext.powderLoop('start', 'loop');
  machine.setSwitches({ otherPhonePrints: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('Work'));
  await sleep(6000);
  // Leaving the printer would normally stop the powder. During the other phone's print the app
  // must hold that stop back, so the list still shows only the start at 380.
  await ext.endFrameAndRuns();
  expect(speeds).toEqual([380]);
  machine.setSwitches({ otherPhonePrints: false } as object);
  // With the print gone, the stop that was held back is due. The app has to send it by itself, as
  // nothing in the test asks for it again.
  await stop!(machine, {} as never);
  await vi.waitFor(() => expect(speeds).toEqual([380, 0]));
});

/** The paths of the commands that the printer itself gets from now on. */
function hearCommands(): string[] {
  // The array is returned at once and goes on filling, in the order of arrival and with repeats.
  // Tests can therefore count commands, or empty it to forget those of the start.
  const heard: string[] = [];
  const listen = ({ path }: MachineRequest) => path !== '/passthrough' && heard.push(path);
  machine.on('command', listen);
  onTestFinished(() => void machine.off('command', listen));
  return heard;
}

test('a printer does nothing else while it gets new firmware, and can be stopped', async () => {
  const ext = await startApp(MODEL);
  const heard = hearCommands();
  // Taking the lock puts the app in the state of an update without sending any firmware. The
  // function it returns gives the lock back.
  const giveBack = ext.firmware.lock.take();
  // The calls may refuse by rejecting or by resolving, so their results are not looked at. What
  // counts is that the printer has heard nothing.
  await Promise.allSettled([
    ...[ext.movePrintHead('x', 1), ext.motionAlwaysGo('x', 1), ext.resetHead(), ext.knifeReset()],
    ...[ext.roasterFeedPapel(100), ext.powderLoop('start', 'loop'), ext.inkExtraction(), ext.resetFactory()],
  ]);
  await expect(send(ext)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(heard).toEqual([]);
  // Stopping has to get past the lock: a head that is moving must be stoppable at any time.
  await ext.motionStop();
  expect(heard).toEqual(['/motion/stop']);
  giveBack();
});

test('no new firmware is burnt into a print that another phone has begun meanwhile', async () => {
  const { firmware, deviceInfo } = await startApp(MODEL);
  const heard = hearCommands();
  machine.setSwitches({ otherPhonePrints: true } as object);
  onTestFinished(() => machine.setSwitches({ otherPhonePrints: false } as object));
  // The app must first have learned of the other print from the printer's reports. Otherwise the
  // upload would be checked against an old status.
  await vi.waitFor(() => expect(deviceInfo.curStatus).toBe('Work'));
  const file = { id: firmware.mainFirmware, fileSize: 3, blob: new Blob(['new']) };
  await expect(firmware.uploadMainFirmware(file as never, 0, 3, () => {})).rejects.toMatchObject({
    code: 'COMMON_BUSY',
  });
  expect(heard).toEqual([]);
});

test.each<[string, (ext: FilmPrinterExt) => Promise<unknown>, (ext: FilmPrinterExt) => Promise<unknown>]>([
  ['film', (ext) => ext.roasterFeedPapel(100), (ext) => ext.roasterStopMotion()],
  ['powder', (ext) => ext.powderLoop('start', 'loop'), (ext) => ext.powderLoop('stop', 'loop')],
  ['heads', (ext) => ext.movePrintHead('x', 1), (ext) => ext.motionStop()],
])('only touching the button of the %s does not pause a print of another phone', async (_, press, letGo) => {
  const ext = await startApp(MODEL);
  const heard = hearCommands();
  machine.setSwitches({ otherPhonePrints: true } as object);
  onTestFinished(() => machine.setSwitches({ otherPhonePrints: false } as object));
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('Work'));
  heard.length = 0;
  // The press is not awaited, so that the release can overtake its checks. Its refusal is caught
  // at once, as it may come before the test awaits it.
  const pressed = press(ext).catch(() => undefined);
  // Lets the press get under way for one turn of the event loop. Then the finger is lifted, and
  // neither the movement nor a pause of the other print may have been sent.
  await sleep(0);
  await letGo(ext);
  await pressed;
  expect(heard).toEqual([]);
});

test.each<[string, (ext: FilmPrinterExt) => Promise<void>]>([
  ['/peripheral/ink_extraction', (ext) => ext.inkExtraction()],
  ['/processing/knifeReset', (ext) => ext.knifeReset()],
])('two taps order %s once, and its end is noticed', async (path, tap) => {
  const ext = await startApp(MODEL);
  await vi.waitFor(() => expect(ext.getBusyTipsForAction('cutting')).toBe(''));
  const heard = hearCommands();
  // Both taps are made before either has an answer, so the second can't rely on the printer's
  // report. Promise.all also demands that the surplus tap resolves and does not fail.
  await Promise.all([tap(ext), tap(ext)]);
  expect(heard).toEqual([path]);
  // The pair must differ from the resting state as soon as the taps resolve: one of the two values
  // shows the work. Without that, the wait for the end below would pass before anything had begun.
  expect([ext.deviceInfo.inkStatus, ext.isCuttingFlag]).not.toEqual(['idle', false]);
  await vi.waitFor(() => expect([ext.deviceInfo.inkStatus, ext.isCuttingFlag]).toEqual(['idle', false]));
});

const wishes = {
  async cleaning(ext: FilmPrinterExt) {
    await ext.cleanPrintHead({});
  },
  calibration: (ext: FilmPrinterExt) => ext.startAutoCalibration(),
  // Stands for the beginning of an update: the lock is held during the handshake and for 100 ms
  // more, so a wish made at the same time meets it.
  async update(ext: FilmPrinterExt) {
    const giveBack = ext.firmware.lock.take();
    await ext.apis!.updateFirmwareHandshake!();
    await sleep(100);
    giveBack();
  },
};

test.each([
  ['cleaning', 'calibration'],
  ['calibration', 'cleaning'],
  ['cleaning', 'update'],
  ['update', 'cleaning'],
] as const)('a %s keeps the printer from a %s that is wanted at once', async (first, second) => {
  const ext = await startApp(MODEL);
  vi.spyOn(ext.calibration, 'handleCalibrationSocketInfo').mockResolvedValue(undefined);
  await vi.waitFor(() => expect(ext.getBusyTipsForAction('clean')).toBe(''));
  const heard = hearCommands();
  // The first wish runs up to its first await before the second is even called, so the order in
  // the array decides who wins. The loser may reject or resolve, hence allSettled.
  await Promise.allSettled([wishes[first](ext), wishes[second](ext)]);
  // The command by which each wish shows itself at the printer. For calibration before cleaning,
  // /peripheral/work_head is expected Number(true) = 1 time. For the other three pairs, the second
  // path is expected 0 times.
  const begun = {
    cleaning: '/peripheral/work_head',
    calibration: '/calibration/start',
    update: '/device/upgrade-mode',
  };
  expect(heard).toContain(begun[first]);
  // A calibration cleans the heads by itself, once.
  expect(heard.filter((path) => path === begun[second]).length).toBe(Number(first === 'calibration'));
  // With its notices ignored, the calibration would not end by itself and would still occupy the
  // shared machine in the next test.
  if (first === 'calibration') await ext.cancelCalibration();
});

test.each([
  ['cleaning', 'P_CLEAN'],
  ['calibration', 'P_CALIBRATIPON'],
] as const)('a printer that sleeps is woken for its %s', async (wish, mode) => {
  const ext = await startApp(MODEL);
  vi.spyOn(ext.calibration, 'handleCalibrationSocketInfo').mockResolvedValue(undefined);
  machine.setSwitches({ asleep: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  await wishes[wish](ext);
  // Checked without waiting: when the wish resolves, the printer must already be awake and in the
  // wanted mode.
  expect(machine.ways.status!()).toMatchObject({ curMode: { mode } });
  if (wish === 'calibration') await ext.cancelCalibration();
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_IDLE' } }));
});

test('heads are not cleaned while new firmware is on its way', async () => {
  const ext = await startApp(MODEL);
  const giveBack = ext.firmware.lock.take();
  // Unlike a refused print, a refused cleaning does not reject. It resolves with success false, so
  // a caller has to look at the answer.
  expect(await ext.cleanPrintHead({})).toMatchObject({ success: false, code: 'DEVICE_BUSY' });
  expect(ext.getBusyTipsForAction('upgrade')).toBe('');
  giveBack();
  expect(ext.getBusyTipsForAction('clean')).toBe('');
});

test('nothing moves while another phone has new firmware installed', async () => {
  const ext = await startApp(MODEL);
  // Hands the report straight to the app, which holds no lock of its own here. The refusal comes
  // from the request itself, with a code that tells an update from other work.
  ext.updateDeviceInfo({ deviceBusyState: { busyDescription: 'BUSY_UPGRADE' } });
  const feed = { data: { axis: 'film', value: 1 } };
  await expect(ext.apis!.motionAlwaysGo!(feed)).rejects.toMatchObject({ code: 'COMMON_FIRMWARE_UPGRADING' });
});

test('a print is refused during the calibration of a phone that is gone, and the user can end that', async () => {
  const gone = await startApp(MODEL);
  await gone.startAutoCalibration();
  vi.spyOn(gone.calibration, 'handleCalibrationSocketInfo').mockResolvedValue(undefined);
  const ext = await startApp(MODEL, { isOtherPhone: true });
  const asked = vi.spyOn(ext.appContext.dialog, 'warning');
  await expect(send(ext)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // The refusal alone must not end anything. The calibration goes on, as the next check shows,
  // until the user agrees in the dialog, whose button is pressed by calling its handler.
  expect(asked).toHaveBeenCalledOnce();
  expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_CALIBRATIPON' } });
  asked.mock.calls[0]![0].onPositiveClick!();
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_IDLE' } }));
});

test('leaving the page after a refused calibration does not end that of another phone', async () => {
  const ext = await startApp(MODEL);
  const other = await startApp(MODEL, { isOtherPhone: true });
  vi.spyOn(other.calibration, 'handleCalibrationSocketInfo').mockResolvedValue(undefined);
  await other.startAutoCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_CALIBRATIPON'));
  await expect(ext.startAutoCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // This app's own start was refused, so there is nothing of its own to cancel. The call must
  // still resolve, and must leave the other phone's calibration alone.
  await ext.cancelCalibration();
  expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_CALIBRATIPON' } });
  await other.cancelCalibration();
  expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_IDLE' } });
});

test("a command without a task id fails while the app can't know which task is meant", async () => {
  // Hidden before the app starts, so the app has never seen a queue from which it could choose a
  // task.
  hideQueue();
  const { processManager } = await startApp(MODEL);
  for (const command of ['start', 'pause', 'cancel'] as const) {
    await expect(processManager[command]()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  }
});

test('while the printer hides its queue, its print can be held and ended, but nothing begins', async () => {
  const before = await startApp(MODEL);
  await send(before);
  await before.processManager.start();
  await vi.waitFor(() => expect(before.processManager.getProcessingState().stage).toBe('START_PROCESS'));
  // The second app starts with no view of the queue. It may pause and cancel, since these concern
  // the print at work, but a start could begin a task that it doesn't know.
  hideQueue();
  const { processManager } = await startApp(MODEL);
  await processManager.pause();
  await expect(processManager.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  expect(await states()).toEqual(['PAUSED']);
  await processManager.cancel();
  expect(await states()).toEqual([]);
});

test('while the printer hides its queue, the next start of the app ends the running print, and not the one after it', async () => {
  const { ext } = await startPrinting();
  const next = await send(ext);
  // The first app must have seen both prints before the queue is hidden. The second app then has
  // to tell the running one from the waiting one without asking the printer.
  await vi.waitFor(() => expect(ext.taskController.deviceTasks).toHaveLength(2));
  hideQueue();
  await (await startApp(MODEL)).processManager.cancel();
  expect(await tasks()).toMatchObject([{ id: next }]);
});

test.each<[string, (record: FilmTaskRecord) => FilmTaskRecord]>([
  ['lacks all but its id', ({ id }) => ({ id })],
  ['takes it for finished', (record) => ({ ...record, currentStatus: 'FINISH_PROCESS' })],
])('a print is cancelled although the phone’s record of it %s', async (_, damage) => {
  const before = await startApp(MODEL);
  const taskId = await send(before);
  await before.processManager.start();
  await vi.waitFor(() => expect(before.processManager.getProcessingState().stage).toBe('START_PROCESS'));
  const store = new TaskListStore(before.createLogger(''));
  const record = (await store.getAll()).find(({ id }) => id === taskId)!;
  // The loop must stop before the damaged record is written, or the first app could write a whole
  // one over it.
  before.taskController.stopTaskLoop();
  await store.putTask(damage(record));
  await (await startApp(MODEL)).processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a print that waits after that of another phone is not started, and the call says so', async () => {
  const ext = await startApp(MODEL);
  const order = { name: 'Theirs', type: 'RIP_PROCESSING', clientId: 'another phone' };
  // Made directly under another client id and before the phone's own print, so it stands first. A
  // start that names no task leaves the choice to the printer, which is why the app has to refuse.
  await ext.apis!.createTask({ params: order });
  await send(ext);
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(await states()).toEqual(['WAIT_PRINT', 'WAIT_PRINT']);
});

test('a lid that is opened while the phone still asks for the queue keeps the print from its start', async () => {
  onTestFinished(() => machine.setSwitches({ lidOpen: false }));
  const ext = await startApp(MODEL);
  await send(ext);
  const startTask = vi.spyOn(ext.apis!, 'startTask');
  const { getDeviceTasks } = ext.apis!;
  // The lid opens after the queue was read and before the answer is handed over, and the app is
  // given time to learn of it. A check made only before the request would miss it, so the state
  // must be looked at again before startTask.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
    const answer = await getDeviceTasks!(request);
    machine.setSwitches({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.gapState).toContain(1));
    return answer;
  });
  await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(startTask).not.toHaveBeenCalled();
});

test('a user can end a waiting print of another phone that blocks his own, but not once it has begun', async () => {
  const [ext, other] = [await startApp(MODEL), await startApp(MODEL, { isOtherPhone: true })];
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  const told = vi.spyOn(ext.message, 'error');
  // Looks up the latest question at the moment of the tap, so the same function answers each
  // dialog in turn.
  const end = () => ask.mock.lastCall![0].onPositiveClick!();
  const isBusy = { code: 'COMMON_BUSY' };
  await send(other);
  // Merely asking whether there is a task must not bother the user. Only checkDeviceIsBusy, two
  // lines further on, may open the dialog.
  expect(await ext.hasDeviceProcessingTask()).toBe(true);
  expect(ask).not.toHaveBeenCalled();
  expect(await ext.checkDeviceIsBusy()).toBe(true);
  end();
  await vi.waitFor(async () => expect(await tasks()).toEqual([]));
  // The count begins anew here. The two dialogs expected at the end are those of the two starts
  // refused because of a waiting print; the last start meets a running one and is refused without
  // a question.
  ask.mockClear();

  await send(other);
  const taskId = await send(ext);
  await expect(ext.processManager.pause()).rejects.toMatchObject(isBusy);
  expect(ask).not.toHaveBeenCalled();
  await expect(ext.processManager.start()).rejects.toMatchObject(isBusy);
  end();
  await vi.waitFor(async () => expect(await tasks()).toMatchObject([{ id: taskId }]));
  await ext.processManager.start(taskId);
  await ext.processManager.cancel(taskId);

  await send(other);
  const next = await send(ext);
  await expect(ext.processManager.start(next)).rejects.toMatchObject(isBusy);
  // The other print begins between the question and the tap. The consent was for a waiting print,
  // so the app must check again and tell the user that it has not ended it.
  await other.processManager.start();
  end();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('device.common.not_ended'));
  expect(await states()).toEqual(['PRINTING', 'WAIT_PRINT']);
  await expect(ext.processManager.start(next)).rejects.toMatchObject(isBusy);
  expect(ask).toHaveBeenCalledTimes(2);
});

test('a user can end a paused print of another phone that blocks his own, but not while the lid is open', async () => {
  const [ext, other] = [await startApp(MODEL), await startApp(MODEL, { isOtherPhone: true })];
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  const told = vi.spyOn(ext.message, 'error');
  await send(other);
  const next = await send(ext);
  await other.processManager.start();
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING', 'WAIT_PRINT']));
  await other.processManager.pause();
  const askAgain = () =>
    expect(ext.processManager.start(next)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await askAgain();
  // Kept because it is answered later, after the lid has been opened behind the app's back.
  const [question] = ask.mock.lastCall!;
  expect(question).toMatchObject({ content: 'device.common.others_print_paused' });
  // The app doesn't know yet that a lid is open.
  ext.taskController.stopTaskLoop();
  const reports = vi.spyOn(ext, 'takeReported').mockImplementation(() => undefined);
  machine.setSwitches({ lidOpen: true });
  question.onPositiveClick!();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('device.common.not_ended'));
  expect(await states()).toEqual(['PAUSED', 'WAIT_PRINT']);
  reports.mockRestore();
  machine.setSwitches({ lidOpen: false });
  await vi.waitFor(() => expect(ext.deviceInfo.gapState).not.toContain(1));
  // The first question has been answered and was in vain, so the app has to ask again. This time
  // the consent ends the paused print, and only the user's own is left.
  await askAgain();
  ask.mock.lastCall![0].onPositiveClick!();
  await vi.waitFor(async () => expect(await tasks()).toMatchObject([{ id: next }]));
});

test('a start does not continue the paused print of another phone, even if the printer lists to each phone only its own', async () => {
  // Gives a phone that names itself only its own tasks and counts them from 0. With a paused print
  // of the other phone before this one's, the app sees just its own at index 0, as if it were
  // next.
  calls['GET /task/list'] = async (_, { params: { clientId } }) => {
    const told = await queue();
    const printTasks = told.printTasks.filter((task) => !clientId || task.clientId === clientId);
    return { ...told, printTasks: printTasks.map((task, index) => ({ ...task, index, waitIndex: index })) };
  };
  const [ext, other] = [await startApp(MODEL), await startApp(MODEL, { isOtherPhone: true })];
  await send(other);
  await other.processManager.start();
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  await other.processManager.pause();
  const next = await send(ext);
  await expect(ext.processManager.start(next)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(await states()).toEqual(['PAUSED', 'WAIT_PRINT']);
});

test.each([
  ['the machine', (ext: FilmPrinterExt) => ext.processManager.cancel()],
  ['the page', (ext: FilmPrinterExt) => ext.processing.cancelProcess()],
  ['the upload', (ext: FilmPrinterExt) => ext.processManager.cancelUploadGCode()],
])('a cancel of %s ends the print on its way, even if the last one is still shown', async (_, cancel) => {
  const ext = await startApp(MODEL);
  await ext.processManager.cancel(await send(ext));
  await prepare(ext);
  // Taken before the spy is set, since this mock stays in place: calling ext.apis.uploadFile
  // inside it would lead back into it without end.
  const { uploadFile } = ext.apis!;
  let cancelling: Promise<unknown> | undefined;
  vi.spyOn(ext.apis!, 'uploadFile').mockImplementation(async (request) => {
    // Begun but not awaited, so cancel and upload run side by side. The promise is kept and
    // awaited before the queue is read.
    cancelling = cancel(ext);
    return uploadFile!(request);
  });
  expect(await ext.processManager.startRipProcessForKws()).toMatchObject({ cancelled: true });
  await cancelling;
  expect(await states()).toEqual([]);
});

test('cancelling an upload that has just ended does not cancel the print before it', async () => {
  const ext = await startApp(MODEL);
  await send(ext);
  await ext.processManager.start();
  await send(ext);
  // The first tap may still withdraw the print that was just sent. The second finds nothing of the
  // kind left and must not fall back on the one that is running.
  for (let tap = 0; tap < 2; tap++) await ext.processManager.cancelUploadGCode();
  expect(await states()).toEqual(['PRINTING']);
});

test('a cancel also withdraws a print that the phone still draws', async () => {
  const ext = await startApp(MODEL);
  // The expectation is attached before anything is awaited, so the rejection is never without a
  // handler when the cancel brings it about.
  const withdrawn = expect(prepare(ext)).rejects.toThrow('cancelled');
  await vi.waitFor(() => expect(ext.processManager.isTransferring).toBe(true));
  await ext.processManager.cancel();
  await withdrawn;
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
});

test('a print whose creation was never confirmed is in the queue only once', async () => {
  const ext = await startApp(MODEL);
  await prepare(ext);
  const { createTask } = ext.apis!;
  // The printer creates the task, but the phone gets only a timeout. The app has to find it in the
  // queue and not send it again, or the shirt would be printed twice.
  vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async (request) => {
    await createTask(request);
    throw new Error('wsRequest timeout');
  });
  const start = await ext.processManager.startRipProcessForKws();
  expect(await tasks()).toMatchObject([{ id: start!.taskId }]);
  expect(await ext.taskController.getTaskDetail(start!.taskId)).toMatchObject({ name: 'Shirt' });
});

test('a print that is cancelled just as the link is lost is taken back once the printer is found again', async () => {
  const ext = await startApp(MODEL);
  const { createTask } = ext.apis!;
  let isBack: Promise<void> | undefined;
  vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async (request) => {
    const answer = await createTask(request);
    // The task already exists at the printer, but the phone has not yet got its answer. The link
    // is cut right after, so the task is still there at first and is taken back only after the
    // return.
    await ext.processManager.cancel();
    isBack = reconnect(ext, () => sleep(500));
    return answer;
  });
  await send(ext);
  expect(await states()).toHaveLength(1);
  await isBack;
  await vi.waitFor(async () => expect([await states(), await lastEnd()]).toEqual([[], 'CANCELED']));
});

test('a print that is cancelled while its creation is not confirmed is taken back, and the next one is not', async () => {
  const ext = await startApp(MODEL);
  const { createTask, getDeviceTasks } = ext.apis!;
  // With isMade the printer has created the print although its answer is lost; without it, nothing
  // exists. In both cases the queue is hidden, so the app can't tell the two apart until it is
  // shown again.
  const sendCancelled = async (isMade: boolean) => {
    vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async (request) => {
      await ext.processManager.cancel();
      hideQueue();
      if (isMade) await createTask(request);
      throw new Error('wsRequest timeout');
    });
    expect(await send(ext)).toBe('');
    calls['GET /task/list'] = list!;
  };
  await sendCancelled(true);
  await vi.waitFor(async () => expect([await states(), await lastEnd()]).toEqual([[], 'CANCELED']));

  await sendCancelled(false);
  let next = '';
  ext.taskController.stopTaskLoop();
  await ext.taskController.updateTaskData();
  // The next print is made while the app waits for the queue, so it turns up in the very answer in
  // which the app looks for the cancelled one. It must not be taken for that.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
    next = await send(ext);
    return getDeviceTasks!(request);
  });
  await ext.taskController.updateTaskData();
  await sleep(500);
  expect(await tasks()).toMatchObject([{ id: next }]);
});

/** Sends a print that is reported as failed, as neither an answer nor the queue mentions it. */
async function losePrint(ext: FilmPrinterExt): Promise<void> {
  const { createTask } = ext.apis!;
  vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async (request) => {
    await createTask(request);
    // Hidden only after the task was made, and left hidden on return. A caller decides when the
    // printer lists it again.
    hideQueue();
    throw new Error('wsRequest timeout');
  });
  await prepare(ext);
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
}

test.each([
  ['as soon as the printer lists them', { isTold: true, isAnew: false }],
  ['only with the start', { isTold: false, isAnew: false }],
  ['after a new start of the app', { isTold: true, isAnew: true }],
])(
  'prints that were reported as failed, but created anyway, are not printed in place of the next: gone %s',
  async (_, { isTold, isAnew }) => {
    let ext = await startApp(MODEL);
    for (let prints = 0; prints < 2; prints++) await losePrint(ext);
    if (isAnew) {
      closeApp(ext);
      ext = await startApp(MODEL);
    }
    const { uploadFile } = ext.apis!;
    // In the told cases the queue is shown again during the upload, before the new task is
    // created, so the app can clear away the two lost prints first.
    vi.spyOn(ext.apis!, 'uploadFile').mockImplementationOnce((request) => {
      if (isTold) calls['GET /task/list'] = list!;
      return uploadFile!(request);
    });
    const next = await send(ext);
    // If the app was told, only the new print is left. If not, the two lost ones are still there
    // and make 2 + 1 = 3, and the start must remove them before it begins the new one.
    expect(await tasks()).toHaveLength(isTold ? 1 : 3);
    calls['GET /task/list'] = list!;
    await ext.processManager.start();
    expect(await tasks()).toMatchObject([{ id: next, status: 'PRINTING' }]);
  },
);

test('a print that was lost before is not taken for one that the printer has never created', async () => {
  const ext = await startApp(MODEL);
  await losePrint(ext);
  // The queue becomes readable but holds just the older lost print. The app must not take that for
  // the new one, so it reports a failure and then removes the old one.
  vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async () => {
    calls['GET /task/list'] = list!;
    throw new Error('wsRequest timeout');
  });
  await prepare(ext);
  expect(await ext.processManager.startRipProcessForKws()).toBeNull();
  await vi.waitFor(async () => expect(await tasks()).toEqual([]));
});

/** Sends a print that the printer creates late, or never. */
async function sendUnanswered(ext: FilmPrinterExt, { isMade = false, isCancelled = false }): Promise<void> {
  const { createTask } = ext.apis!;
  vi.spyOn(ext.apis!, 'createTask').mockImplementationOnce(async (request) => {
    // Not awaited: the error below reaches the app first, and the task appears at the printer 500
    // ms after the request.
    if (isMade) void sleep(500).then(() => createTask(request));
    if (isCancelled) await ext.processManager.cancel();
    throw new Error('wsRequest timeout');
  });
  await prepare(ext);
  const sent = await ext.processManager.startRipProcessForKws();
  expect(sent?.taskId).toBe(isCancelled ? '' : undefined);
}

test('a print that a slow printer creates only after it was reported as failed can be started', async () => {
  const ext = await startApp(MODEL);
  machine.times.job = 60_000;
  await sendUnanswered(ext, { isMade: true });
  // The creation comes 500 ms late and the app must then notice it, so this wait is given 3,000 ms
  // in place of the 1,000 ms that are usual for vi.waitFor.
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('WAIT_START'), 3000);
  await sleep(500);
  await ext.processManager.start();
  expect(await states()).toEqual(['PRINTING']);
});

test('a print that turns up a minute after a cancelled one, which was never created, is not taken for that', async () => {
  const ext = await startApp(MODEL);
  const begun = Date.now();
  onTestFinished(() => void vi.useRealTimers());
  // Only Date is replaced, so sleeps and polling go on in real time while the app believes that
  // the given time has passed. Each call counts from the same beginning.
  const goTo = (ms: number) => vi.useFakeTimers({ toFake: ['Date'], now: begun + ms });
  await sendUnanswered(ext, { isCancelled: true });
  goTo(30_000);
  await send(ext);
  await ext.processManager.cancel();
  // At 65 s the first cancelled print is more than a minute old, while the second was made at 30 s
  // and is only 35 s old. The late print must be taken for neither.
  goTo(65_000);
  // Ended tasks now stay listed, so the second cancelled print is still seen beside the new one in
  // the last check.
  machine.setSwitches({ keepsEnded: true } as object);
  await ext.taskController.updateTaskData();
  // This print comes from a phone that was restored from the same backup, and has the same id.
  await ext.apis!.createTask({ params: { name: 'Cap', type: 'RIP_PROCESSING', clientId: ext.clientId } });
  await ext.taskController.updateTaskData();
  await sleep(500);
  expect(await states()).toEqual(['CANCELED', 'WAIT_PRINT']);
});

test('a print that the phone fails to list is not taken for one that was lost before', async () => {
  const ext = await startApp(MODEL);
  await sendUnanswered(ext, {});
  // The app misses the details of its new print once, while it still remembers an earlier one
  // without an answer. An unread task must not be matched with that memory and cancelled.
  vi.spyOn(ext.taskController, 'getTaskInfo').mockRejectedValueOnce(new Error('no answer'));
  const id = await send(ext);
  await ext.taskController.updateTaskData();
  await sleep(500);
  expect(await tasks()).toMatchObject([{ id }]);
});

test('cancelling a print whose start still waits does not start the next one', async () => {
  const ext = await startApp(MODEL);
  await sendUnanswered(ext, {});
  await send(ext);
  const next = await send(ext);
  const { taskController, processManager } = ext;
  taskController.stopTaskLoop();
  await taskController.updateTaskData();
  const { getDeviceTasks } = ext.apis!;
  // The cancel comes while the start waits for the queue. The queue then begins with the next
  // print, which the start was not meant for and must leave waiting.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
    await processManager.cancel();
    return getDeviceTasks!(request);
  });
  await processManager.start().catch(() => undefined);
  expect(await tasks()).toMatchObject([{ id: next, status: 'WAIT_PRINT' }]);
});

test('a print that was reported as failed goes on if somebody has started it since', async () => {
  const ext = await startApp(MODEL);
  machine.times.job = 60_000;
  await losePrint(ext);
  // Started at the machine itself, past the app, and before the queue is shown again. The app thus
  // meets its lost print already running, and must show it and not withdraw it.
  await calls['GET /task/start']!(machine, {} as never);
  calls['GET /task/list'] = list!;
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  await sleep(500);
  expect(await states()).toEqual(['PRINTING']);
});

test.each([
  ['another', 'FINISH_PROCESS', () => startApp(MODEL, { isOtherPhone: true })],
  ['this', 'WAIT_START', (ext: FilmPrinterExt) => ext],
])(
  'a print that ends while the printer still answers its cancel does not end a waiting one of %s phone',
  async (_, shown, ownerOf) => {
    const ext = await startApp(MODEL);
    await send(ext);
    // Both prints are in the queue before the first starts. Only the owner of the second differs,
    // and with it what the app shows after the first has ended.
    const next = await send(await ownerOf(ext));
    await ext.processManager.start();
    const stage = () => ext.processManager.getProcessingState().stage;
    await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
    const { taskController } = ext;
    taskController.stopTaskLoop();
    await taskController.updateTaskData();
    const { getDeviceTasks } = ext.apis!;
    // Reads the queue while the first print is running, then lets that print finish before handing
    // over the old answer. The cancel thus decides on a state that is gone, and a stop sent now
    // would hit the waiting print.
    vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
      const answer = await getDeviceTasks(request);
      // Makes the print fast when it goes on.
      machine.times.job = 100;
      await calls['POST /processing/pause']!(machine, {} as never);
      await calls['GET /task/start']!(machine, {} as never);
      await vi.waitFor(() => expect(stage()).toBe('FINISH_PROCESS'));
      await taskController.updateTaskData();
      await vi.waitFor(() => expect(stage()).toBe(shown));
      return answer as never;
    });
    await ext.processManager.cancel();
    expect(await tasks()).toMatchObject([{ id: next }]);
    // The history must say FINISHED: the first print came to its own end, and the late cancel
    // changed neither it nor the one after it.
    expect([stage(), await lastEnd()]).toEqual([shown, 'FINISHED']);
  },
);

test('a print that has ended is not shown again by an older answer of the printer', async () => {
  const { ext, stage } = await startPrinting();
  // The loop is stopped: otherwise this call would get the same answer as the loop.
  ext.taskController.stopTaskLoop();
  await ext.taskController.updateTaskData();
  const { getDeviceTasks } = ext.apis!;
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
    const answer = await getDeviceTasks!(request);
    // Stopped at the machine after the answer was read. The app learns of the end first and gets
    // the older answer, which still lists the print, only then.
    await stop!(machine, {} as never);
    await vi.waitFor(() => expect(stage()).toBe('CANCEL_PROCESS'));
    return answer;
  });
  await ext.taskController.updateTaskData();
  await sleep(100);
  expect(stage()).toBe('CANCEL_PROCESS');
});

test.each(['comes', 'is shown'])(
  'a print is not shown as running by an answer that %s after the link was lost',
  async (moment) => {
    const { ext, stage } = await startPrinting();
    const { getDeviceTasks } = ext.apis!;
    vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
      const answer = await getDeviceTasks!(request);
      // In this case the link is lost before the answer reaches the app. In the other it is lost
      // once the update has resolved, when the stage may still be about to change.
      if (moment === 'comes') ext.onDisconnect();
      return answer;
    });
    await ext.taskController.updateTaskData();
    ext.onDisconnect();
    await sleep(100);
    expect(stage()).toBe('DISCONNECT');
  },
);

test('after a cancel without an answer, the queue shows that the printer is still there', async () => {
  const { ext } = await startPrinting();
  const { processManager } = ext;
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValueOnce(new Error('wsRequest timeout'));
  await expect(processManager.cancel()).rejects.toThrow();
  // A cancel without an answer marks the printer as silent. The next answer about the queue must
  // clear that without the user doing anything.
  expect(processManager.isMachineSilent.value).toBe(true);
  await vi.waitFor(() => expect(processManager.isMachineSilent.value).toBe(false));
});

test('a print whose cancel was not confirmed is stopped when it goes on', async () => {
  const { ext } = await startPrinting();
  await ext.processManager.pause();
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValueOnce(new Error('wsRequest timeout'));
  await expect(ext.processManager.cancel()).rejects.toThrow('go on');
  expect(await states()).toEqual(['PAUSED']);
  // The paused print goes on although the user had cancelled it. The app has to remember the
  // cancel and carry it out then, so the history ends with CANCELED.
  await ext.apis!.startTask();
  await vi.waitFor(async () => expect(await states()).toEqual([]));
  expect(await lastEnd()).toBe('CANCELED');
});

test('a start that arrives late, after the user was told that it failed, is taken back', async () => {
  const ext = await startApp(MODEL);
  await send(ext);
  const { startTask } = ext.apis!;
  vi.spyOn(ext.apis!, 'startTask').mockRejectedValueOnce(new Error('wsRequest timeout'));
  await expect(ext.processManager.start()).rejects.toThrow('it may still start');
  // The kept function sends the real start after the app has reported its failure, just as a
  // delayed request would arrive. The app answers with a pause, which keeps the print for the
  // user.
  await startTask();
  await vi.waitFor(async () => expect(await states()).toEqual(['PAUSED']));
  await ext.processManager.start();
  await vi.waitFor(async () => expect(await states()).toEqual(['CONTINUE']));
  // The second start was wanted, so the app must have dropped its intention to pause. The wait
  // gives a leftover pause the time to show itself.
  await sleep(300);
  expect(await states()).toEqual(['CONTINUE']);
});

describe('a start that arrives after its cancel begins no other print', () => {
  const outrun = async (start: (ext: FilmPrinterExt) => Promise<unknown>) => {
    const ext = await startApp(MODEL);
    const cancelled = await send(ext);
    await send(ext);
    // Not awaited, so that the cancel can come 100 ms later while the start is still on its way.
    // Whether the start then fails or resolves is left open; the queue decides.
    const started = start(ext).catch(() => undefined);
    await sleep(100);
    await ext.processManager.cancel(cancelled);
    await started;
    await sleep(300);
    expect(await states()).toEqual(['WAIT_PRINT']);
  };

  test('when the printer is slow', async () => {
    onTestFinished(() => machine.setSwitches({ orderDelay: 0 }));
    // With 300 ms of delay at the printer and the cancel after 100 ms, the start has been sent but
    // not yet carried out when the cancel is given.
    machine.setSwitches({ orderDelay: 300 });
    await outrun((ext) => ext.processManager.start());
  });

  test('when the phone still asks for the queue', async () => {
    await outrun((ext) => {
      const { getDeviceTasks } = ext.apis!;
      vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce(async (request) => {
        const answer = await getDeviceTasks!(request);
        // Here the start is held up at the phone: its queue answer comes after at least 500 ms,
        // long after the cancel at 100 ms. The answer still lists the cancelled print, so the app
        // must not act on it blindly.
        await sleep(500);
        return answer;
      });
      return ext.processManager.start();
    });
  });
});
