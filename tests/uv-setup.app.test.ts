/*
 * Takes a new simulated printer through its whole set-up: ink, first calibration, alignment, and
 * the calibration of both print heads. Each long operation is started by a call that only accepts
 * it, and its end arrives later as a push, which run waits for. Between the stages the test asks
 * which stage comes next, so their order is part of what is checked. The last step cuts the
 * connection during an inspection and joins again.
 */
import { afterEach, expect, test } from 'vitest';
import { hostApps } from '@/sim/phone/host-apps';
import { startNativeScreens } from './harness/native-screens';

const { errors, machineOf, call, pushes, connect } = await startNativeScreens({
  speed: 20,
  contentId: hostApps.design,
});

const SN = 'PV220SIM0022';

const printer = machineOf(SN);
printer.times.job = 2000;
const turn = (switches: object) => printer.setSwitches(switches);
// This has to be set before the printer is connected, so that the app meets it as a new one from
// the start.
turn({ newFromBox: true });

afterEach(() => expect(errors).toEqual([]));

/** Connects the printer, and waits until it accepts orders. */
async function join(): Promise<void> {
  await connect(SN);
  await expect.poll(() => call('deviceInfo')).toMatchObject({ currentDeviceMode: 'Idle' });
}

/** Starts a part of the set-up, and answers the push that reports its end. `onStep` is called at the first step. */
async function run(url: string, name: string, payload?: object, onStep?: () => unknown) {
  // Pushes of earlier runs stay in the list. If one inkGuideResult is there already, the needle
  // break has to wait for the second, or it would answer with the result of the white ink cycle.
  const count = pushes(`${name}Result`).length;
  const steps = pushes(`${name}State`).length;
  expect(await call(url, payload)).toEqual({ accepted: true, code: '' });
  if (onStep) {
    // Waits for a state push beyond those counted before the call, so that onStep acts while the
    // operation is under way and not before it.
    await expect.poll(() => pushes(`${name}State`).length).toBeGreaterThan(steps);
    await onStep();
  }
  // The count must be exactly one higher: a second result for the same run would let this poll
  // time out.
  await expect.poll(() => pushes(`${name}Result`).length, { timeout: 150_000 }).toBe(count + 1);
  return pushes(`${name}Result`).at(-1);
}
const decide = () => call('pv/onboarding/decide');
/**
 * The phase is read from the printer itself, not from what the app believes about it.
 */
const mode = () => printer.ways.phase!();

test('a new printer goes through its whole set-up', { timeout: 300_000 }, async () => {
  await join();
  await expect.poll(() => pushes('onboardingAuto').length).toBe(1);
  expect(await decide()).toEqual({ action: 'welcome', segments: [], focus: '' });

  // The printer's first ink.
  expect(await call('pv/inkGuide/runDetection')).toMatchObject({ allPass: true });
  expect(await call('pv/inkGuide/parkPrintHead')).toEqual({ success: true, code: '' });
  const ink = { op: 'whiteInkCycle' };
  expect(await run('pv/inkGuide/startWhiteInkCycle', 'inkGuide', { skip: false })).toEqual({
    ...ink,
    success: true,
  });
  expect(await call('pv/inkGuide/restore')).toEqual({ step: 3 });
  turn({ frontDoorOpen: true, rearDoorOpen: true });
  // Both doors are open as the needle break requires here, and the lid is opened at its first
  // step, so the run is accepted and then fails on the way.
  const opened = await run('pv/inkGuide/startNeedleBreak', 'inkGuide', {}, () => turn({ lidOpen: true }));
  expect(opened).toMatchObject({ success: false, code: 'device.pv220.close_lid_before_calibration' });
  turn({ lidOpen: false });
  // The failure may be reported before the printer has left the mode, and the second attempt needs
  // an idle printer.
  await expect.poll(mode).toBe('idle');
  expect(await run('pv/inkGuide/startNeedleBreak', 'inkGuide')).toMatchObject({ success: true });
  const choices = { head1: 'ok', head2: 'ok' };
  expect(await call('pv/inkGuide/confirmNeedleBreak', { choices })).toEqual({ outcome: 'done' });

  // The first calibration, with the printer's sensor.
  expect(await decide()).toMatchObject({ action: 'resume', focus: 'init' });
  // The plate is changed on the printer only, so the preparation is polled until the app has
  // learned of it and answers ok.
  turn({ plate: 2 });
  await expect.poll(() => call('pv/initCali/prepare')).toEqual({ ok: true, code: '' });
  // The reset is sent at the first step, which makes the running calibration end with CANCELLED.
  // The same calibration is then started anew and must succeed, which shows that the cancelled one
  // leaves nothing behind that blocks it.
  const left = await run('pv/initCali/start', 'initCali', undefined, () => call('pv/initCali/reset'));
  expect(left).toMatchObject({ success: false, errorCode: 'CANCELLED' });
  await expect.poll(mode).toBe('idle');
  expect(await run('pv/initCali/start', 'initCali')).toEqual({ success: true });

  // The alignment of sensor and heads.
  expect(await decide()).toMatchObject({ action: 'resume', focus: 'scanAlign' });
  turn({ plate: 1 });
  await expect.poll(() => call('pv/scanAlign/prepare')).toEqual({ ok: true, code: '' });
  expect(await run('pv/scanAlign/start', 'scanAlign')).toEqual({ success: true });
  // With the alignment done nothing is left to resume. The calibration of the print heads, still
  // incomplete below, does not count as an open stage.
  expect(await decide()).toEqual({ action: 'none', segments: [], focus: '' });

  // The calibration of both print heads.
  expect(await call('pv/printCali/getContext')).toEqual({ sku: 2, printCaliComplete: false, eligible: true });
  expect(await run('pv/printCali/start', 'printCali')).toEqual({ op: 'start', success: true });
  expect(await run('pv/printCali/apply', 'printCali', { x: 2, y: -1 })).toEqual({
    op: 'apply',
    success: true,
  });
  expect(await call('pv/printCali/getContext')).toMatchObject({ printCaliComplete: true });

  const inspection = { head: 0, plate: 'big', printNum: 1 };
  expect(await call('pv/nozzleInspection', inspection)).toEqual({
    success: true,
    reason: '',
    cancelled: false,
  });

  // Pulling the cable ends the next inspection, and the next connection ends the mode in which the printer was left.
  const running = call('pv/nozzleInspection', inspection);
  // The cable may be pulled only once the inspection has reached the printer; before that, the
  // call could fail for another reason.
  await expect.poll(mode).not.toBe('idle');
  turn({ lan: false });
  // The call was not awaited when it was made, so it is still pending when the link breaks and
  // must settle as a failure that is not a cancel.
  expect(await running).toMatchObject({
    success: false,
    cancelled: false,
    reason: expect.stringContaining('connection to the device was lost'),
  });
  turn({ lan: true });
  await join();
  await expect.poll(mode).toBe('idle');
});
