/*
 * Drives a simulated printer to see how checks before a print, and scans, end when a cancel, a
 * refused or unanswered stop, a sleep of the phone or a change of machine breaks in. To interrupt
 * at a given moment, a test listens for a mode first, starts the job, waits for that mode and then
 * interferes. The promise of the start tells the outcome, and the recorded moves show whether the
 * head stayed still. All tests share one printer, so what `turn` switches on must be switched off
 * again.
 */
import { expect, test, vi } from 'vitest';
import { noticeSleep } from '@/common/sleep-watch';
import type { Ext } from '@/exts/PV220';
import { measureBoard } from '@/exts/PV220/checks/height-rules';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import type { Report } from '../machine';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect, watchHead } = await startTestPrinter();

/** Connects a printer that measures what lies on its plate before each print. */
async function connectMeasuring() {
  const { ext } = await connect({ plate: 1 });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: 1 };
  const startPrintingCheck = async () => {
    if ((await measureBoard(ext)) !== true) throw { key: 'detectBigBoardHeight', message: 'no height' };
    // The code -1 ends the start here, so a test can tell by `measured` that the whole measurement
    // went through.
    return { code: -1, msg: 'measured' };
  };
  return Object.assign(ext, { startPrintingCheck });
}

const notStopped = { code: 'COMMON_OPERATION_FAIL', message: 'device.pv220.motion_not_stopped' };
/**
 * A function, so that each try of `vi.waitFor` reads the present phase and not an old one.
 */
const phase = () => machine.ways.phase?.();

/** Waits for a mode, which on this clock may only last for milliseconds. */
function reach(mode: string): Promise<void> {
  return new Promise((resolve) => {
    const listen = ({ info }: Report) => {
      if ((info as { mode?: string } | undefined)?.mode !== mode) return;
      // Listens once only: the machine outlives the test, and listeners would pile up on it.
      machine.off('report', listen);
      resolve();
    };
    machine.on('report', listen);
  });
}

test('a cancel of the checks fails until the printer has stopped, but the measurement ends anyway', async () => {
  const ext = await connectMeasuring();
  for (const moving of ['Motion', 'Scan']) {
    // Listens before the start, as a short mode could be over before a later listener is there. In
    // the carriage, a height measurement turns from Motion to Scan after 0.4 of its time.
    const reached = reach(moving);
    const started = ext.processManager.startTask();
    await reached;
    turn({ refuses: true });
    await expect(ext.processManager.cancel()).rejects.toMatchObject(notStopped);
    // The start ends as cancelled although the stop was refused; only the cancel itself reports
    // the failure.
    expect(await started).toMatchObject({ code: -1, msg: 'CANCEL' });
    turn({ refuses: false });
    // No stop got through, so the head has to finish its move by itself. After that the same
    // cancel succeeds, and a new start measures to its end.
    await vi.waitFor(() => expect(phase()).toBe('idle'));
    await ext.processManager.cancel();
    expect(await ext.processManager.startTask()).toMatchObject({ msg: 'measured' });
    ext.deviceControl.clearLiftHeightData();
  }
});

test.each([
  [['Scan']],
  // On its way to the second place.
  [['Scan', 'Motion']],
])('a cancel at %o that the printer has confirmed leaves the head where it is', async (modes) => {
  const ext = await connectMeasuring();
  const moves = watchHead();
  // Waits for the modes in order: for Scan, Motion, the second listener is added only once Scan
  // was reported. The Motion before the first scan therefore does not count.
  const reached = modes.reduce((before, mode) => before.then(() => reach(mode)), Promise.resolve());
  const started = ext.processManager.startTask();
  await reached;
  await ext.processManager.cancel();
  await started;
  await after(300);
  // Forgets the moves up to the stop, so that the 3000 ms that follow show only what a continued
  // measurement would add.
  moves.length = 0;
  await after(3000);
  expect(moves).toEqual([]);
});

test('a phone that wakes up does not continue a measurement before a print, and says so', async () => {
  const ext = await connectMeasuring();
  const moves = watchHead();
  for (const moving of ['Motion', 'Scan']) {
    const reached = reach(moving);
    const started = ext.processManager.startTask();
    await reached;
    // Moves the clock on by 45 s without running the timers in between, which is how a sleep looks
    // to the code.
    vi.setSystemTime(Date.now() + 45_000);
    expect(await started).toMatchObject({ code: -1, msg: 'device.pv220.start_dropped_asleep' });
    await vi.waitFor(() => expect(phase()).toBe('idle'));
    moves.length = 0;
    await after(5000);
    expect(moves).toEqual([]);
  }
});

test('a start that a sleep of the phone has ended says so, even if the next one has begun by then', async () => {
  const ext = await connectMeasuring();
  const reached = reach('Motion');
  const started = ext.processManager.startTask();
  await reached;
  vi.setSystemTime(Date.now() + 45_000);
  // Makes the sleep known at once, so the next start begins before the first has settled. Each
  // must still get its own outcome.
  noticeSleep();
  const next = ext.processManager.startTask();
  expect(await started).toMatchObject({ msg: 'device.pv220.start_dropped_asleep' });
  expect(await next).toMatchObject({ msg: 'measured' });
});

test.each<[string, (ext: Ext) => Promise<unknown>]>([
  ['a stop of the head', (ext) => ext.deviceCtrlStopMove()],
  ['a cancel of its transfer', (ext) => ext.cancelUploadRipSource('')],
])('a print that is still being checked ends with %s, and can not be paused', async (_, stop) => {
  const ext = await connectMeasuring();
  const startPrintingCheck = () => prePrintingCheck(ext, () => ({ code: -1, msg: 'checked' }));
  Object.assign(ext, { startPrintingCheck });
  const moves = watchHead();
  const started = ext.processManager.startTask();
  // Nothing is awaited between the start and this call, so the pause meets a print that is still
  // in its checks.
  await expect(ext.pauseProcessing()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await stop(ext);
  // If the checks had passed, the message would be `checked`.
  expect(await started).toMatchObject({ msg: 'CANCEL' });
  expect(moves).toEqual([]);
});

test('a print whose user turns to another machine while its plate is measured says so', async () => {
  const ext = await connectMeasuring();
  const startPrintingCheck = () => prePrintingCheck(ext, () => ({ code: -1, msg: 'checked' }));
  Object.assign(ext, { startPrintingCheck });
  const reached = reach('Scan');
  const started = ext.processManager.startTask();
  await reached;
  ext.onInactivate();
  expect(await started).toMatchObject({ msg: 'device.pv220.start_dropped_interrupted' });
});

test('a scan whose stop is refused is not reported as cancelled', async () => {
  const { ext, next } = await connect({ plate: 1 });
  const reached = next('ext:cisScan:step', { step: 'scanning' });
  const picture = ext.setBackgroundImg();
  await reached;
  turn({ refuses: true });
  // The cancel rejects while the picture still resolves, without success, so a caller waiting for
  // it does not hang.
  await expect(ext.cancelCisScan()).rejects.toMatchObject(notStopped);
  expect(await picture).toMatchObject({ success: false });
  turn({ refuses: false });
  await vi.waitFor(() => expect(phase()).toBe('idle'));
  // With nothing left to cancel, the answer is false and not an error.
  expect(await ext.cancelCisScan()).toBe(false);
});

test('a stop that the printer refuses or does not get says so', async () => {
  const { ext } = await connect();
  const expected = { success: false, reason: 'device.pv220.motion_not_stopped' };
  turn({ refuses: true });
  // Unlike a cancel, this call resolves with the failure and its reason instead of rejecting.
  expect(await ext.deviceCtrlStopMove()).toMatchObject(expected);
  turn({ refuses: false, silent: true });
  const asked = Date.now();
  expect(await ext.deviceCtrlStopMove()).toMatchObject(expected);
  // A silent printer must not hold the caller up: the wait for an answer has to end within 10 s.
  expect(Date.now() - asked).toBeLessThan(10_000);
  turn({ silent: false });
});
