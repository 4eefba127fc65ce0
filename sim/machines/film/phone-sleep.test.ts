/*
 * Puts the simulated phone to sleep at awkward moments and checks that prints, cancels, motions
 * and updates end up as the user asked. The helpers build on each other, from sending a print to
 * starting and pausing it, and each waits until its stage is reached. Results are read from the
 * printer's own queue as well as from the app, because the two can disagree after a sleep. Sleeps
 * of 20 and 45 seconds keep the link, one of 100 seconds loses it and needs a reconnect. The
 * printer is shared by the tests, so its queue is emptied after each of them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { sleepPhone, startFastClock } from '../fast-clock';
import { offerUpdate } from '../offer-update';
import { startFilmPrinters } from './test-app';

const MODEL = 'PV210';
/** After so long a sleep the link is dead. */
const LINK_SECONDS = 60;
const { machineOf, startApp, reconnect, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf(MODEL);
/**
 * The handlers themselves, called without the app. They work even while the app has no link or the
 * printer is silent to it.
 */
const { 'GET /task/list': list, 'POST /processing/stop': stop } = machine.ways.calls!.new!;

const queue = async () =>
  ((await list!(machine, {} as never)) as { printTasks: { status: string }[] }).printTasks;
const states = async () => (await queue()).map(({ status }) => status);
/**
 * Lets time pass while the app goes on running, unlike `sleep` below, which puts the phone to
 * sleep.
 */
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(() => startFastClock());
afterEach(async () => {
  // Ends one print per round until none is left, since a forgotten one would appear in the
  // `states()` of the next test.
  while ((await states()).length > 0) await stop!(machine, {} as never);
});

async function sleep(ext: FilmPrinterExt, seconds: number): Promise<void> {
  sleepPhone(seconds);
  // At 20 and 45 seconds the old link is used again; at 100 it counts as dead and the app must
  // connect anew.
  if (seconds > LINK_SECONDS) await reconnect(ext);
}

const sleeps = [20, 45, 100];
const stageOf = (ext: FilmPrinterExt) => ext.processManager.getProcessingState().stage;
const transfer = (ext: FilmPrinterExt) => ext.processManager.startRipProcessForKws();

async function send(ext: FilmPrinterExt): Promise<void> {
  await prepare(ext);
  await transfer(ext);
}

async function print(ext: FilmPrinterExt): Promise<void> {
  await send(ext);
  await ext.processManager.start();
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
}

async function pause(ext: FilmPrinterExt): Promise<void> {
  await print(ext);
  await ext.processManager.pause();
  await vi.waitFor(() => expect(stageOf(ext)).toBe('PAUSE_PROCESS'));
}

// Three sleeps by three starting points make nine cases.
test.each(
  sleeps.flatMap((seconds) => [
    { seconds, reach: send, status: 'WAIT_PRINT', stage: 'WAIT_START' },
    { seconds, reach: print, status: 'PRINTING', stage: 'START_PROCESS' },
    { seconds, reach: pause, status: 'PAUSED', stage: 'PAUSE_PROCESS' },
  ]),
)('a print stays $status while the phone sleeps for $seconds s, until the user cancels it', async (row) => {
  const ext = await startApp(MODEL);
  await row.reach(ext);
  await sleep(ext, row.seconds);
  // Leaves time for a wrong order that the app might send after waking, before the queue is
  // compared.
  await after(5000);
  expect(await states()).toEqual([row.status]);
  await vi.waitFor(() => expect(stageOf(ext)).toBe(row.stage));
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

const start = (ext: FilmPrinterExt) => ext.processManager.start();
const hold = (ext: FilmPrinterExt) => ext.processManager.pause();
const cancel = (ext: FilmPrinterExt) => ext.processManager.cancel();
/**
 * `reach` brings the print to the point before the order, `give` is the user's command, and
 * `order` names the API method during which the phone falls asleep. `status` is the queue expected
 * afterwards.
 */
const orders = [
  { order: 'uploadFile', reach: prepare, give: transfer, status: ['WAIT_PRINT'] },
  { order: 'createTask', reach: prepare, give: transfer, status: ['WAIT_PRINT'] },
  { order: 'startTask', reach: send, give: start, status: ['PRINTING'] },
  { order: 'pausePrint', reach: print, give: hold, status: ['PAUSED'] },
  { order: 'cancelPrint', reach: print, give: cancel, status: [] },
];
/** What was reported to the user as failed must not go on by itself. */
const withoutLink: Record<string, { status?: string[]; isTold: boolean }> = {
  uploadFile: { status: [], isTold: true },
};

// Ten cases from five orders and two sleeps. Only an upload with a sleep of 100 seconds is
// overridden, to an empty queue and a reported failure. For the others the last spread adds
// nothing, so they must succeed unnoticed.
test.each(
  orders.flatMap((row) =>
    [45, 100].map((seconds) => ({
      ...{ ...row, seconds, isTold: false },
      ...(seconds > LINK_SECONDS && withoutLink[row.order]),
    })),
  ),
)('a phone that sleeps for $seconds s at $order finds the print $status', async (row) => {
  const ext = await startApp(MODEL);
  await row.reach(ext);
  const apis = ext.apis as unknown as Record<string, (request?: object) => Promise<unknown>>;
  const { [row.order]: ask } = apis;
  // Replaces one call only, so a repetition by the app goes to the real method without another
  // sleep.
  vi.spyOn(apis, row.order).mockImplementationOnce(async (request) => {
    const answer = ask!(request);
    // The request may fail while the phone sleeps and nobody awaits it yet. This keeps that from
    // being an unhandled rejection; the caller still gets the failure from the returned promise.
    answer.catch(() => undefined);
    // If the link survives the sleep, the answer is there when the phone wakes.
    if (row.seconds < LINK_SECONDS) await answer;
    await sleep(ext, row.seconds);
    return answer;
  });
  // A failure can show in two ways, as a rejected command or as `lastError` in the state. Both
  // count as told to the user.
  const hasFailed = await row.give(ext).then(
    () => Boolean(ext.processManager.getProcessingState().lastError),
    () => true,
  );
  await after(10_000);
  expect({ status: await states(), isTold: hasFailed }).toEqual({ status: row.status, isTold: row.isTold });
});

test('the time that a print has taken includes the time without a link', async () => {
  const ext = await startApp(MODEL);
  await print(ext);
  // The gap lasts 100 seconds. If it were not counted, the elapsed time would stay far below the
  // 80_000 checked next.
  await reconnect(ext, () => after(100_000).then(() => undefined));
  const elapsed = () => ext.processManager.getProcessingState().elapsedTimeMs;
  await vi.waitFor(() => expect(elapsed()).toBeGreaterThan(80_000));
});

test('a print that was paused while the phone slept shows how long it was printed', async () => {
  const ext = await startApp(MODEL);
  await print(ext);
  await after(40_000);
  // The simulated printer stands still meanwhile, too.
  await sleep(ext, 300);
  await vi.waitFor(() => expect(ext.processManager.state.elapsedTimeMs).toBeLessThan(100_000));
});

test.each(sleeps)('a cancel that is lost in a sleep of %i s wins', async (seconds) => {
  const ext = await startApp(MODEL);
  await print(ext);
  machine.setSwitches({ silent: true });
  // Turned into a word at once, so the rejection is handled even though it comes while the phone
  // sleeps.
  const cancelled = cancel(ext).then(
    () => 'done',
    () => 'failed',
  );
  await after(500);
  // The bare sleep is used here, because the link is renewed below for each length, after the
  // printer listens again.
  sleepPhone(seconds);
  expect(await cancelled).toBe('failed');
  machine.setSwitches({ silent: false });
  await reconnect(ext);
  // The test gives no second cancel. The app itself has to remember the failed one and carry it
  // out after the reconnect.
  await vi.waitFor(async () => expect(await states()).toEqual([]));
});

test.each(['PRINTING', 'CUTTING'])('a cancel without a link wins once it is back (%s)', async (status) => {
  const ext = await startApp(MODEL);
  await print(ext);
  Object.assign((await queue())[0]!, { status });
  // The cancel is refused during the gap, yet it must take effect once the link is back, for a
  // print that is being cut as well.
  await reconnect(ext, () => expect(cancel(ext)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' }));
  await vi.waitFor(async () => expect(await states()).toEqual([]));
});

test('a cancel whose link is lost while the printer is asked for its queue wins, too', async () => {
  const ext = await startApp(MODEL);
  await print(ext);
  machine.setSwitches({ silent: true });
  // The expectation is attached before the link goes, so the rejection finds a handler. It is
  // awaited inside the gap.
  const refused = expect(cancel(ext)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  await after(500);
  await reconnect(ext, async () => {
    // Marks the local link as lost while the cancel still waits for an answer from the silent
    // printer. The printer may speak again only after the refusal, or the cancel could simply
    // succeed.
    Object.assign(ext.connector!, { isLocalConnected: false });
    await refused;
    machine.setSwitches({ silent: false });
  });
  await vi.waitFor(() => expect(stageOf(ext)).toBe('CANCEL_PROCESS'));
});

test('a print that ends while the phone sleeps is reported as finished', async () => {
  const { job } = machine.times;
  machine.times.job = 2000;
  onTestFinished(() => void Object.assign(machine.times, { job }));
  const ext = await startApp(MODEL);
  await print(ext);
  await reconnect(ext, async () => {
    // The print has to be over at the printer before the phone sleeps, so that its end falls
    // wholly into the time without a link.
    await vi.waitFor(async () => expect(await states()).toEqual([]));
    sleepPhone(100);
  });
  await vi.waitFor(() => expect(stageOf(ext)).toBe('FINISH_PROCESS'));
});

test('a head that a finger on the button was to move stays where it is when the phone has slept', async () => {
  const ext = await startApp(MODEL);
  // Taken before the spies are set, so that the replacements can call the real methods.
  const { workHead, motionAlwaysGo } = ext.apis!;
  const go = vi.spyOn(ext.apis!, 'motionAlwaysGo').mockImplementation(motionAlwaysGo);
  vi.spyOn(ext.apis!, 'workHead').mockImplementationOnce(async (request) => {
    const answer = await workHead(request);
    // The sleep falls between the answer about the head and the order to move it. By then the
    // finger may long be off the button, so the move must not be sent.
    sleepPhone(45);
    return answer as never;
  });
  await ext.movePrintHead('x', 1);
  expect(go).not.toHaveBeenCalled();
  // The replacement was good for one call, so this attempt has no sleep in it and moves the head
  // as usual.
  await ext.movePrintHead('x', 1);
  expect(go).toHaveBeenCalledOnce();
  await ext.motionStop();
});

test.each([
  ['cleaning', (ext: FilmPrinterExt) => ext.cleanPrintHead({})],
  ['calibration', (ext: FilmPrinterExt) => ext.startAutoCalibration()],
])('no %s begins if the phone has slept while the printer woke up', async (_, order) => {
  const ext = await startApp(MODEL);
  machine.setSwitches({ asleep: true } as object);
  // The app must know that the printer sleeps, or it would not wake it first and the replaced call
  // would not be reached.
  await vi.waitFor(() => expect(ext.deviceInfo.curStatus).toBe('P_SLEEP'));
  const { deviceWakeup } = ext.apis!;
  vi.spyOn(ext.apis!, 'deviceWakeup').mockImplementationOnce(async (request) => {
    const answer = await deviceWakeup(request);
    sleepPhone(45);
    return answer as never;
  });
  const clean = vi.spyOn(ext.apis!, 'workHead');
  // Whether the order rejects is left open; what matters is that nothing begins.
  await order(ext).catch(() => undefined);
  await after(1000);
  expect(clean).not.toHaveBeenCalled();
  // The spy watches the head only. The idle mode also shows that no calibration is running.
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ curMode: { mode: 'P_IDLE' } }));
});

test.each(sleeps)('an update goes on while the phone sleeps for %i s', async (seconds) => {
  const ext = await startApp(MODEL);
  // The length of the sleep is part of the version, such as 40.51.20.00.ht0, so each case offers a
  // different one and can be recognised by it below.
  offerUpdate(ext, `40.51.${seconds}.00.ht0`);
  await ext.startFirmwareUpdate();
  // The phone may sleep only once the printer is burning, as from then on the update runs without
  // it.
  await vi.waitFor(() => expect(machine.firmware.isBurning).toBe(true));
  await reconnect(ext, async () => {
    sleepPhone(seconds);
    await vi.waitFor(() => expect(machine.firmware.version).toContain(`.${seconds}.`));
    // The new version and the power are awaited inside the gap, so the app reconnects to a printer
    // that has already finished and must work out the success afterwards.
    await vi.waitFor(() => expect(machine.switches.power).toBe(true));
  });
  await vi.waitFor(() => expect(ext.deviceInfo.fmUpdateStatus?.step).toBe('success'));
  // The fast clock ends with the test, and the printer would never become ready.
  await vi.waitFor(() => expect(ext.isDeviceStartup).toBe(false));
});
