/*
 * Lets two phones use one simulated printer and checks that neither spoils what the other is
 * doing. One phone's calibration is held at the answer to a chosen request, the other phone acts
 * in that gap, and then the calibration is let go to show how it ends. The moves of the head are
 * watched from a chosen moment on, so that an empty list means that nothing was ordered after it.
 */
import { expect, test, vi } from 'vitest';
import type { Ext } from '@/exts/PV220';
import { openMode } from '@/exts/PV220/calibration/borrowed-states';
import { offerToEndMode } from '@/exts/PV220/checks/busy';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import { sleepPhone } from '../fast-clock';
import { after, startTestPrinter } from './test-printer';

// Each phone has a folder of its own.
vi.mock('@/exts/PV220/scan/scan-folder', () => ({
  // The printer is ignored and the work runs at once, so two phones in this one process neither
  // share a folder nor wait for each other.
  inScanFolder: (_printer: object, work: () => unknown) => work(),
}));
const { machine, connect, watchHead } = await startTestPrinter({ headMove: 1000 });
const openDoors = { plate: 2, frontDoorOpen: true, rearDoorOpen: true };

/** Starts a calibration on another phone, and holds it at the answer to the named request until the test lets it go on. */
async function startCalibrationElsewhere(name: 'getScanImage' | 'motionAbsoluteMove') {
  const { ext, next } = await connect(openDoors);
  const { [name]: send } = ext.apis!;
  let goOn = () => {};
  // This resolves when the real request has been answered and the calibration is held, which is
  // the moment from which a test may act.
  const resting = new Promise<void>((reach) => {
    vi.spyOn(ext.apis!, name).mockImplementationOnce(async (request) => {
      const answer = await send(request as never);
      // The release has to be stored before the test is told. Otherwise the test could call the
      // empty function, and the calibration would be held forever.
      await new Promise<void>((resolve) => {
        goOn = resolve;
        reach();
      });
      return answer as never;
    });
  });
  // The result is listened for before the start, so that an early end cannot be missed.
  const ended = next('ext:initCali:result');
  expect(await ext.initCalibration.startCalibration()).toEqual({ accepted: true });
  await resting;
  return { ended, goOn: () => goOn() };
}

/** Asks this phone's user whether the other phone's calibration may end, and answers yes. */
function endIt(ext: Awaited<ReturnType<typeof connect>>['ext']): void {
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  offerToEndMode(ext);
  // The button is pressed by calling its handler. If no question was asked, this line throws and
  // the test fails here.
  ask.mock.calls[0]![0].onPositiveClick!();
}

test('a calibration that another phone has ended fails at its next scan, even if its own phone was not told', async () => {
  const { ext } = await connect(openDoors);
  const { ended, goOn } = await startCalibrationElsewhere('motionAbsoluteMove');
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Calibration'));
  // The run belongs to the other phone, yet this one has to count the printer as moving.
  expect(ext.isMoving).toBe(true);
  endIt(ext);
  await after(5000);
  // The calibration has been held since before it was ended, so it can find out only from what it
  // does next.
  goOn();
  expect(await ended).toMatchObject({ success: false });
  const moves = watchHead();
  // The long wait gives a late step or a way home the time to show up in the list.
  await after(30_000);
  expect(moves).toEqual([]);
});

test('the question whether to end a calibration closes once that is over', async () => {
  const { ext } = await connect(openDoors);
  const other = (await connect(openDoors)).ext.apis!;
  const isIn = (mode: string) => vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe(mode));
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  // The bare api call opens the mode without a calibration run behind it, so the test decides when
  // it ends.
  await other.startCalibration();
  await isIn('Calibration');
  offerToEndMode(ext);
  await other.cancelCalibration();
  await isIn('Idle');
  await after(60_000);
  // The dialog is closed through the signal that it was given, so an aborted signal means that the
  // question is gone.
  expect(ask.mock.calls[0]![0].signal!.aborted).toBe(true);
});

test("the set-up, which asks the user to reach into the printer, is offered only after another phone's moves", async () => {
  const { ext, next } = await connect({ ...openDoors, newFromBox: true });
  const { ended, goOn } = await startCalibrationElsewhere('motionAbsoluteMove');
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Calibration'));
  Object.assign(ext.appContext, { appType: 'vyx' });
  // The offer is listened for before the app reads the printer's state, and awaited only after the
  // other phone is done.
  const offered = next('ext:onboarding:auto');
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  // After a new connection, the app doesn't know the printer's mode yet.
  ext.updateDeviceInfo({ currentDeviceMode: undefined });
  await ext.initDeviceInfo();
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  expect(ext.emitExtMsg).not.toHaveBeenCalledWith('ext:onboarding:auto', {});
  // The same call succeeds at the end of the test, so it is the other phone's run that makes it
  // busy here.
  await expect(ext.inkGuide.restore()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // Its lid is closed.
  expect(await ext.startHeadCooling()).toEqual({ ok: false });
  // Letting the calibration go on brings it to its end, and that in turn releases the offer.
  goOn();
  await ended;
  await offered;
  expect(await ext.inkGuide.restore()).toBe(0);
});

test.each<[string, (ext: Ext) => Promise<unknown>]>([
  ['photo', (ext) => ext.services.capture.captureBackground({ meshSize: 1 })],
  ['inspection', (ext) => ext.nozzleInspection({ head: 1, plate: 'big' })],
  ['print', (ext) => prePrintingCheck(ext, () => 'printed').catch((refusal) => refusal)],
])('no %s has the plate exchanged between two moves of another phone', async (_, begin) => {
  const { ext } = await connect(openDoors);
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: 1 };
  const { deviceControl } = (await connect(openDoors)).ext;
  await deviceControl.homeAllAxes();
  // The order stays unawaited while the other phone moves on. The print's refusal is caught in the
  // table, since a rejection during these waits would count as unhandled.
  const refused = begin(ext);
  await after(1000);
  for (let move = 0; move < 4; move++) await deviceControl.homeAllAxes();
  // The three orders report in different shapes, so the answer is searched as text.
  expect(JSON.stringify(await refused)).not.toContain('plate_');
  await after(10_000);
  // After a rest the same order does ask for the plate, because plate 2 is in the printer while
  // the project wants size 1.
  expect(JSON.stringify(await begin(ext))).toContain('plate_');
});

test('a printer that moves home after the end of a calibration is free again', async () => {
  const { ext } = await connect(openDoors);
  const calls = machine.ways.calls!.new!;
  const homed = vi.fn();
  machine.on('report', ({ module, info }) => module.includes('go-home') && homed(info));
  await ext.apis!.startCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Calibration'));
  endIt(ext);
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  await calls['POST /project/control/home']!(machine, { data: {}, params: {} } as never);
  // A homing that never ends, fails or is reported twice would break this expectation.
  await vi.waitFor(() => expect(homed).toHaveBeenCalledExactlyOnceWith({ info: { code: 0 } }));
});

test('a phone that wakes up during its calibration leaves the printer to another phone that has used it since', async () => {
  const { ext } = await connect(openDoors);
  Object.assign(ext, { isKwsService: true });
  const { ended, goOn } = await startCalibrationElsewhere('getScanImage');
  await openMode(ext, 'Calibration').write(false);
  // This phone completes a whole photo, so the printer has been used by somebody else before the
  // first phone wakes up.
  expect(await ext.setBackgroundImg()).toMatchObject({ success: true });
  const moves = watchHead();
  sleepPhone(20);
  goOn();
  // The run has to end as cancelled and without any move. Even driving the head home would disturb
  // the phone that took over.
  expect(await ended).toMatchObject({ errorCode: 'CANCELLED' });
  expect(moves).toEqual([]);
});

test('heads are cleaned even if a print or another phone has moved them often', async () => {
  const { ext } = await connect({ plate: 2 });
  // The count is set directly instead of making a hundred moves. The cleaning must not be refused
  // because of it.
  ext.modeWatch.strayMoves = 100;
  expect(await ext.cleanPrintHead({ action: 'standard', head: 1 })).toMatchObject({ success: true });
});
