/*
 * Puts the phone to sleep at chosen points and checks what is left in the printer's queue and
 * whether the head still moves. Prints that the printer already has outlast a sleep, while an
 * order that had not reached the printer before it lapses, because the checks that allowed it are
 * out of date. A sleep that is longer than the link lasts also goes through a new connection.
 * Where only the jump in time matters, the tests make the clock jump themselves and record the
 * orders that follow.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '../fast-clock';
import { offerUpdate } from '../offer-update';
import type { MachineRequest } from '../request';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

/** After so long a sleep the link is dead. */
const LINK_SECONDS = 60;
/**
 * With the limit of 60 s, the sleeps of 20 and 45 s keep the link, and the one of 100 s needs a
 * new connection.
 */
const sleeps = [20, 45, 100];
const printer = await startTestPrinter({ job: 600_000 });
const { machine, turn, connect } = printer;
const { connectPrepared, states } = preparePrints(printer);

async function connectSleeper() {
  const phone = await connectPrepared();
  const sleep = async (seconds: number) => {
    sleepPhone(seconds);
    if (seconds > LINK_SECONDS) await phone.reconnect();
  };
  return { ...phone, sleep };
}

type Phone = Awaited<ReturnType<typeof connectSleeper>>;

async function print({ ext, state }: Phone): Promise<void> {
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  // The wait is for the phone's own stage, so that a sleep or a pause meets a print of which the
  // app knows.
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
}

async function pause(phone: Phone): Promise<void> {
  await print(phone);
  await phone.ext.processManager.pause();
  await vi.waitFor(() => expect(phone.state().stage).toBe('PAUSE_PROCESS'));
}

// Three lengths times two states make six rows. The one with 100 s and a pause, for example,
// checks that a new connection neither resumes nor drops a paused print.
test.each(
  sleeps.flatMap((seconds) => [
    { seconds, reach: print, status: 'PRINTING', stage: 'START_PROCESS' },
    { seconds, reach: pause, status: 'PAUSED', stage: 'PAUSE_PROCESS' },
  ]),
)('a print stays $status while the phone sleeps for $seconds s, until the user cancels it', async (row) => {
  const phone = await connectSleeper();
  await row.reach(phone);
  await phone.sleep(row.seconds);
  // The waking app gets time to do something wrong, such as cancelling or resuming the print,
  // before the queue is read.
  await after(5000);
  expect(await states()).toEqual([row.status]);
  // The queue above is the printer's view and this stage is the phone's. Both have to agree after
  // the sleep.
  await vi.waitFor(() => expect(phone.state().stage).toBe(row.stage));
  await phone.ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a print that was paused for minutes while the phone slept shows how long it was printed', async () => {
  const phone = await connectSleeper();
  await print(phone);
  await after(40_000);
  phone.pullCable();
  // The phone has no link now, so the buttons are worked through the machine's own handler, and
  // the phone hears of neither action.
  const byHand = (action: string) =>
    machine.ways.calls!.new!['POST /project/device/control']!(machine, { params: { action } } as never);
  await byHand('PAUSE');
  await after(300_000);
  await byHand('RESUME');
  await phone.join();
  await vi.waitFor(() => expect(phone.state().stage).toBe('START_PROCESS'));
  await after(5000);
  // About 40 s of printing come before the pause and 5 s after the new connection, plus the time
  // that joining takes. With the pause of 300 s counted in, the figure would be above 340,000.
  expect(phone.state().elapsedTimeMs).toBeLessThan(100_000);
});

test.each(sleeps)(
  'a print that waits for its turn still does so after the phone has slept for %i s',
  async (seconds) => {
    const { ext, sleep } = await connectSleeper();
    turn({ otherPhonePrints: true });
    const { taskId } = await ext.processManager.startTask();
    await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING', 'WAIT_PRINT']));
    await sleep(seconds);
    await after(5000);
    expect(await states()).toEqual(['PRINTING', 'WAIT_PRINT']);
    // The print is cancelled by its own id, so the other phone's print has to stay in the queue.
    await ext.processManager.cancel(taskId!);
    expect(await states()).toEqual(['PRINTING']);
  },
);

test('a printer that is connected again during the print of another phone counts as connected', async () => {
  const { reconnect, state } = await connectSleeper();
  turn({ otherPhonePrints: true });
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  await reconnect();
  // The queue holds a print, but it is not this phone's, so the phone's own stage has to come back
  // to idle.
  await vi.waitFor(() => expect(state().stage).toBe('IDLE'));
});

test.each(sleeps)('a cancel that is lost in a sleep of %i s wins', async (seconds) => {
  const phone = await connectSleeper();
  await print(phone);
  turn({ silent: true });
  // The outcome is turned into a word at once, so that a rejection during the sleep is already
  // handled.
  const cancelled = phone.ext.processManager.cancel().then(
    () => 'done',
    () => 'failed',
  );
  // This leaves the cancel time to set out before the phone falls asleep.
  await after(500);
  sleepPhone(seconds);
  expect(await cancelled).toBe('failed');
  turn({ silent: false });
  await phone.reconnect();
  // The user was told that the cancel failed, and nobody repeats it. The queue empties because the
  // app still carries it out after the new connection.
  await vi.waitFor(async () => expect(await states()).toEqual([]));
});

test('a cancel without a link wins once the link is back', async () => {
  const phone = await connectSleeper();
  await print(phone);
  phone.pullCable();
  await expect(phone.ext.processManager.cancel()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  // The print goes on as long as the printer has not been reached.
  expect(await states()).toEqual(['PRINTING']);
  await phone.join();
  // There is no second call to cancel here, so the app itself has to remember the wish and send it
  // after joining.
  await vi.waitFor(async () => expect(await states()).toEqual([]));
});

/**
 * These are the outcomes that a row may expect: the answer to the start, the printer's queue and
 * the error that the phone shows later. Once the start has been answered with code 0, a reason can
 * reach the user only through that last error.
 */
const begun = { result: { code: 0 }, status: ['PRINTING'], lastError: null };
const dropped = { result: { msg: 'device.pv220.start_dropped_asleep' }, status: [], lastError: null };
/** The printer had the task, but not yet all of its data. */
const withdrawn = { ...dropped, result: { code: 0 }, lastError: expect.stringContaining(dropped.result.msg) };
/**
 * The link itself was lost here, so the error speaks of the connection and not of the sleep.
 */
const lost = { result: { code: 0 }, status: [], lastError: expect.stringContaining('disconnected') };

// Later properties win over the spread ones. The row for createTask at 100 s therefore keeps the
// empty queue of a dropped print, but expects code -1 instead of the message. In the row with
// isTaken the printer got the request and only its answer is lost, so the print counts as begun.
test.each([
  { order: 'createTask', seconds: 20, ...dropped },
  { order: 'createTask', seconds: 45, ...dropped },
  { order: 'createTask', seconds: 100, ...dropped, result: { code: -1 } },
  { order: 'processingUpload', seconds: 20, ...withdrawn },
  { order: 'processingUpload', seconds: 45, ...withdrawn },
  { order: 'processingUpload', seconds: 100, ...lost },
  { order: 'notifyTaskInfo', seconds: 45, ...begun },
  { order: 'notifyTaskInfo', seconds: 100, ...lost },
  { order: 'notifyTaskInfo', seconds: 100, isTaken: true, ...begun },
])('a phone that sleeps for $seconds s at $order prints, or says why not', async (row) => {
  const { ext, sleep, state } = await connectSleeper();
  const apis = ext.apis as unknown as Record<string, (request?: object) => Promise<unknown>>;
  const { [row.order]: send } = apis;
  let hasSlept = false;
  vi.spyOn(apis, row.order).mockImplementationOnce(async (request) => {
    const answer = send!(request);
    // This marks a rejection during the sleep as handled. The caller still gets it from the
    // promise returned below.
    answer.catch(() => undefined);
    // Waiting here makes sure that the printer has taken the request before the link breaks.
    if ('isTaken' in row) await answer;
    await sleep(row.seconds);
    hasSlept = true;
    if ('isTaken' in row) throw new Error('device disconnected');
    return answer;
  });
  expect(await ext.processManager.startTask()).toMatchObject(row.result);
  // The start may be answered while the upload or the notice is still to come, so the test waits
  // until the sleep has really happened.
  await vi.waitFor(() => expect(hasSlept).toBe(true));
  await after(10_000);
  await vi.waitFor(async () => expect(await states()).toEqual(row.status));
  expect(state().lastError).toEqual(row.lastError);
});

/** Lists everything that the printer is ordered from now on. */
function followHead(): string[] {
  const moves: string[] = [];
  // Paths that contain "/control" or "scan/start" are kept, so that questions about the printer's
  // state do not fill the list.
  const listen = ({ path }: MachineRequest) => void (/control|scan\/start/.test(path) && moves.push(path));
  machine.on('command', listen);
  onTestFinished(() => void machine.off('command', listen));
  return moves;
}

/** The phone falls asleep while it asks whether the printer can begin. */
function sleepInQuestion({ apis }: Phone['ext']): void {
  const { getPeripheralStatus: ask } = apis!;
  vi.spyOn(apis!, 'getPeripheralStatus').mockImplementationOnce(async (request) => {
    const answer = await ask(request as never);
    // The printer has said that it can begin, but 45 s pass before the app sees that. The link
    // outlasts 45 s, so only the age of the answer can stop the order.
    sleepPhone(45);
    return answer as never;
  });
}

test.each([
  ['a step', (ext: Phone['ext']) => ext.deviceCtrlStepMove({ axis: 'x', dir: 1 })],
  ['a held button', (ext: Phone['ext']) => ext.deviceCtrlStartMove({ axis: 'x', dir: 1 })],
  ['a homing', (ext: Phone['ext']) => ext.deviceCtrlHomeAll()],
])('%s that the printer did not get before a sleep does not move its head any more', async (_, move) => {
  const { ext } = await connectSleeper();
  const moves = followHead();
  sleepInQuestion(ext);
  expect(await move(ext)).toEqual({ success: false });
  // An order could still be sent after the answer to the user, and this wait would bring it to
  // light.
  await after(1000);
  expect(moves).toEqual([]);
});

test.each([
  ['a step', (ext: Phone['ext']) => ext.deviceCtrlStepMove({ axis: 'x', dir: 1 })],
  ['a held button', (ext: Phone['ext']) => ext.deviceCtrlStartMove({ axis: 'x', dir: 1 })],
  ['a homing', (ext: Phone['ext']) => ext.deviceCtrlHomeAxis({ axis: 'x' })],
])('%s does not move the head either when the answer where it stands wakes the phone', async (_, move) => {
  const { ext } = await connectSleeper();
  const moves = followHead();
  vi.spyOn(ext.apis!, 'getAxisPosition').mockImplementationOnce(async () => {
    // Setting the time fires no timers, so the app can notice this sleep only by looking at the
    // clock after the answer.
    vi.setSystemTime(Date.now() + 45_000);
    return { x: 100, y: 0, z: 0 } as never;
  });
  // What the user is told is left open here. Only the head matters.
  await move(ext);
  await after(1000);
  expect(moves).toEqual([]);
});

test.each([
  ['a cleaning', (ext: Phone['ext']) => ext.cleanPrintHead({ action: 'standard', head: 0 })],
  ['a photo of the plate', (ext: Phone['ext']) => ext.setBackgroundImg()],
  ['an inspection', (ext: Phone['ext']) => ext.nozzleInspection({ head: 1, plate: 'big' })],
  ['a way aside', (ext: Phone['ext']) => ext.inkGuide.parkPrintHead()],
])('%s does not begin if the phone has slept while the printer woke up', async (_, order) => {
  const { ext } = await connectSleeper();
  const moves = followHead();
  turn({ asleep: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  // An order may answer with a failure or reject. Either will do, and the rejection has to be
  // caught before the waits below.
  const ended = order(ext).catch(() => undefined);
  // After a second the order is still waiting for the printer to wake up, which is where the sleep
  // has to fall.
  await after(1000);
  sleepPhone(45);
  await ended;
  await after(1000);
  expect(moves).toEqual([]);
});

test.each([
  ['a photo of the plate', (ext: Phone['ext']) => ext.setBackgroundImg()],
  ['a way aside', (ext: Phone['ext']) => ext.initCalibration.parkPrintHead()],
  ['a calibration', (ext: Phone['ext']) => ext.printCali.start()],
  ['a cleaning', (ext: Phone['ext']) => ext.cleanPrintHead({ action: 'standard', head: 0 })],
  ['a waking head', (ext: Phone['ext']) => ext.wakePrintHead({ head: 1 })],
  ['a white ink cycle', (ext: Phone['ext']) => ext.inkGuide.startWhiteInkCycle(false)],
  ['an inspection', (ext: Phone['ext']) => ext.nozzleInspection({ head: 1, plate: 'big' })],
])("%s does not begin either after a sleep during the printer's checks", async (_, order) => {
  const { ext } = await connectSleeper();
  // Everything else is set so that the orders could begin. If the plate or a door refused them,
  // the list would be empty too, and the test would prove nothing.
  turn({ plate: 1, frontDoorOpen: true, rearDoorOpen: true, headTemp: 32 });
  const moves = followHead();
  sleepInQuestion(ext);
  await order(ext).catch(() => undefined);
  await after(1000);
  expect(moves).toEqual([]);
});

test.each([3, 7])(
  'a scan does not continue when the lid was opened while the phone slept after its move %i',
  async (at) => {
    const { ext } = await connectSleeper();
    const moves = followHead();
    // The real method is called with its object, because taking it out of the handler loses the
    // object it works on.
    const { resolve: take } = ext.socketHandler;
    let count = 0;
    vi.spyOn(ext.socketHandler, 'resolve').mockImplementation((topic, data) => {
      take.call(ext.socketHandler, topic, data);
      // Only the ends of moves are counted, and the sleep comes once, after the third or the
      // seventh of them.
      if (topic !== 'MOVEMENT_CONTROL_RESULT' || ++count !== at) return;
      // The next order waits for the mechanics to come to rest.
      setImmediate(() => {
        // The moves up to here were allowed, so they are forgotten and the list starts with the
        // sleep.
        moves.length = 0;
        // The lid is closed again before the phone wakes up. Its state then looks harmless, and
        // only the remembered opening can end the scan.
        for (const lidOpen of [true, false]) turn({ lidOpen });
        sleepPhone(45);
      });
    });
    expect(await ext.setBackgroundImg()).toMatchObject({ code: 'device.pv220.close_lid_before_scan' });
    // Orders to stop are allowed, as they do not send the head anywhere.
    expect(moves.filter((path) => !path.includes('stop'))).toEqual([]);
  },
);

test.each([
  ['a scan', 'checkBoardZeroDetection', (ext: Phone['ext']) => ext.setBackgroundImg()],
  [
    'a cleaning',
    'getPeripheralStatus',
    (ext: Phone['ext']) => ext.cleanPrintHead({ action: 'standard', head: 0 }),
  ],
] as const)('nor does %s when the phone slept at a question', async (_, question, order) => {
  const { ext } = await connectSleeper();
  // The lid stays open to the end of this test, so it has to be closed for the next one even if an
  // expectation fails.
  onTestFinished(() => turn({ lidOpen: false }));
  const moves = followHead();
  const { [question]: ask } = ext.apis!;
  vi.spyOn(ext.apis!, question).mockImplementationOnce(async (request) => {
    const answer = await ask(request as never);
    // What a scan has moved before this question was in order, so the list starts anew with the
    // opened lid.
    moves.length = 0;
    turn({ lidOpen: true });
    sleepPhone(45);
    return answer as never;
  });
  await order(ext).catch(() => undefined);
  expect(moves.filter((path) => !path.includes('stop'))).toEqual([]);
});

test.each(sleeps)('an update goes on while the phone sleeps for %i s', async (seconds) => {
  const { ext, pullCable, join } = await connect();
  // The length of the sleep becomes part of the version, as in 40.101.45.00.ht0. Each row thus
  // installs a version of its own, and the check below cannot be met by the update of the row
  // before.
  offerUpdate(ext, `40.101.${seconds}.00.ht0`);
  await ext.startFirmwareUpdate();
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Upgrade'));
  sleepPhone(seconds);
  // The phone is cut off until the printer has its new version and is powered again, so it sees
  // neither the end of the update nor the restart.
  pullCable();
  await vi.waitFor(() => expect(machine.firmware.version).toContain(`.${seconds}.`));
  await vi.waitFor(() => expect(machine.switches.power).toBe(true));
  await join();
  // The phone has to conclude from what it finds after joining that the update has succeeded.
  await vi.waitFor(() => expect(ext.deviceInfo.fmUpdateStatus?.step).toBe('success'));
});
