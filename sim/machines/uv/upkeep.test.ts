/*
 * Tries the care of the heads, the ink guide, the plate measurement and the first set-up against a
 * simulated printer on the fast clock. Tests that interrupt work wait for the machine's own phase
 * before they step in, so that the work has really begun. With a job of 60 s, a cleaning by
 * upkeep.ts lasts 6 s of that clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { uvPrecheckRules } from '@/exts/PV220/checks/precheck-rules';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { PATIENCE } from '@/tests/patience';
import { MachineRefusal } from '../request';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect } = await startTestPrinter({ job: 60_000 });
const phase = () => machine.ways.phase?.();

test('leaving the ink guide stops the cleaning or the pump that it has begun, also if the printer refuses at first', async () => {
  const { ext, next } = await connect({ sku: 3 });
  for (const [step, stop] of [
    ['moisturizing', 'POST /project/calibration/cancel'],
    ['cycling', 'POST /project/maintain/white-pump'],
  ] as const) {
    const reached = next('ext:inkGuide:state', { phase: step });
    expect(await ext.inkGuide.startWhiteInkCycle(false)).toEqual({ accepted: true });
    await reached;
    await vi.waitFor(() => expect(phase()).toBe('clean'));
    // Refuses the first stop only; a second call reaches the machine's own handler again. The work
    // thus ends early only if the extension repeats its order.
    vi.spyOn(machine.ways.calls!.new!, stop).mockImplementationOnce(() => {
      throw new MachineRefusal(503, 'busy');
    });
    const ended = next('ext:inkGuide:result');
    const start = Date.now();
    ext.inkGuide.invalidate();
    expect(await ended).toEqual({ op: 'whiteInkCycle', success: false, code: 'CANCELLED' });
    expect(phase()).toBe('idle');
    // A cleaning would run out by itself after 6000 ms, so being idle within 3000 ms shows that
    // the stop has worked.
    expect(Date.now() - start).toBeLessThan(3000);
  }
});

test.each([
  ['turns to another machine', (ext: UvPrinterExt) => ext.onInactivate()],
  ['disconnects it or signs out', (ext: UvPrinterExt) => ext.endFrameAndRuns()],
])('the second head falls asleep, too, though its user %s meanwhile', async (_, leave) => {
  const { ext } = await connect({ sku: 2 });
  const asleep = ext.switchMoisturizingInk({ head: 0, switchStatus: 1 });
  await vi.waitFor(() => expect(phase()).toBe('clean'));
  const parked = ext.whenParked()!;
  // Not awaited, because the user leaves while the heads are still falling asleep. What counts is
  // that `parked` resolves with the printer idle and that the first order still succeeds.
  void leave(ext);
  await parked;
  expect(phase()).toBe('idle');
  expect(await asleep).toEqual({ success: true });
  expect(await ext.switchMoisturizingInk({ head: 0, switchStatus: 2 })).toEqual({ success: true });
});

test('the screens show which heads are asleep by now', async () => {
  const { ext } = await connect({ sku: 2 });
  // Only head 2 is addressed. Status 1 puts it to sleep, so the second state turns to 2 while the
  // first stays 1; status 2 wakes it, and both are 1 again.
  for (const [switchStatus, states] of [
    [1, [1, 2]],
    [2, [1, 1]],
  ] as const) {
    expect(await ext.switchMoisturizingInk({ head: 2, switchStatus })).toEqual({ success: true });
    const shown = () => ext.deviceInfo.printerHeadParam?.map((head) => head.work_state);
    await vi.waitFor(() => expect(shown()).toEqual(states));
  }
});

test('a printer that ends the sleep of its heads is not ordered to sleep again, even when the user has left it', async () => {
  const { ext } = await connect({ sku: 2 });
  const asleep = ext.switchMoisturizingInk({ head: 0, switchStatus: 1 });
  await vi.waitFor(() => expect(phase()).toBe('clean'));
  void ext.endFrameAndRuns();
  // The printer itself reports the cancelling here, without an order from the extension. The sleep
  // then has to count as failed.
  machine.notice('/v1/project/calibration/cancel', '', {});
  expect(await asleep).toMatchObject({ success: false });
});

test('the print of another phone waits until the plate has been measured', async () => {
  const { ext } = await connect();
  await ext.apis!.startMeasure();
  turn({ otherPhonePrints: true });
  // Gives the other phone's print ample time to begin, so that the phase `measure` afterwards
  // means it is held back.
  await after(10_000);
  expect(phase()).toBe('measure');
  await ext.apis!.finishMeasure();
  expect(phase()).toBe('workready');
  // Once the plate is released, the waiting print comes first, so a new measurement is refused
  // until the printer is idle again.
  await expect(ext.apis!.startMeasure()).rejects.toBeDefined();
  await vi.waitFor(() => expect(phase()).toBe('idle'), { timeout: PATIENCE });
});

test('the set-up of the first ink does not begin again when a printer has not answered with its settings', async () => {
  machine.distort = (_, answer, { data }) => {
    // Fails only the requests that ask for guideStep; other answers pass unchanged.
    if (data?.kv?.includes?.('guideStep')) throw new MachineRefusal(503, 'busy');
    return answer;
  };
  // The machine is shared by the tests of this file, so the distortion has to go even if an
  // expectation fails before it is removed below.
  onTestFinished(() => {
    machine.distort = undefined;
  });
  const { ext } = await connect();
  Object.assign(ext.appContext, { appType: 'vyx' });
  // A failed question must surface as an error. Taken for step 0, it would start the set-up over
  // on a printer that restores step 5 as soon as it answers.
  await expect(ext.onboarding.decide()).rejects.toBeDefined();
  await expect(ext.inkGuide.restore()).rejects.toBeDefined();
  machine.distort = undefined;
  expect(await ext.inkGuide.restore()).toBe(5);
  expect(await ext.onboarding.decide()).toMatchObject({ action: 'none' });
});

test('a printer that another phone has set up prints, and does not begin the set-up of its first ink again', async () => {
  const { ext } = await connect({ newFromBox: true });
  Object.assign(ext.appContext, { appType: 'vyx' });
  const isNew = () => uvPrecheckRules.detectInitSetup.check(ext as never, []);
  expect([await isNew(), await ext.inkGuide.restore()]).toEqual([true, 0]);
  turn({ newFromBox: false });
  expect(await ext.inkGuide.restore()).toBe(5);
  // Puts an outdated step into the extension alone. The printer is already set up, so the decision
  // has to rest on its answer and not on this value.
  ext.updateDeviceInfo({ guideStep: 0 });
  expect(await ext.onboarding.decide()).toMatchObject({ action: 'none' });
  // Set again, since the decision before may have replaced the outdated step.
  ext.updateDeviceInfo({ guideStep: 0 });
  expect(await isNew()).toBe(false);
});
