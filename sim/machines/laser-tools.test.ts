/*
 * Runs laser extensions against simulated machines and checks focusing, the calibration of the
 * zero, the alignment of the pointers and jobs that a loss of power has interrupted. The machines
 * are started once and shared by the tests, so connect() registers a cleanup that leaves the
 * machine, resets its switches and waits until no connection remains. A measured height comes from
 * a photo: the fake file helper keeps the image that the extension writes, and the fake measuring
 * functions read the height out of it. Tests of a race replace one api call, change the machine
 * inside it and then let the real call go on.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { readSpot } from '../phone/kit/height-spot';
import { decodePng } from '../phone/kit/png';
import { shortenedTimes } from './job';
import { joinExtension } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines(shortenedTimes);
useFakePage({ isNative: true });

/**
 * The cast hides a failed search: an id or protocol that no started machine has gives undefined,
 * which shows up only where the machine is first used.
 */
const machineOf = (id: string, protocol = 'new') =>
  machines.list.find(
    ({ model }) => model.deviceCode === id && model.protocol === protocol,
  ) as SimulatedMachine;

/**
 * Shared by the extensions of this file and not cleared between tests, so a test that answers a
 * question must take the last call, after it has connected.
 */
const dialog = { warning: vi.fn() };

async function connect(machine: SimulatedMachine, Laser: typeof SabloMaxDevice): Promise<SabloMaxDevice> {
  let photo: Blob | undefined;
  // Needs a photo that was written before. The height is decoded from that image, so a plate laid
  // after the photo was taken does not count.
  const measure = async () => {
    const height = readSpot(await decodePng(Buffer.from(await photo!.arrayBuffer())));
    return { code: 0, data: { measure_z: height } };
  };
  const fileHelper = {
    exists: async () => true,
    writeData: async (_: string, data: unknown) => {
      // Data that are not a Blob are dropped, and a later photo replaces an earlier one, so a
      // second measurement does not read the first image.
      if (data instanceof Blob) photo = data;
    },
    removeSync: async () => undefined,
  };
  const zqm = {
    lr320CoincideMeasure: async () => ({}),
    lr320Measure: measure,
    lr360MeasureLOCALSync: measure,
  };
  const deviceContext = { fileHelper, zqm, appDataPath: '/data' };
  const ext = createFakeLaser(Laser, { deviceContext, appContext: { dialog } });
  const part = await joinExtension(ext as never, machine);
  // Only browsers report the progress of a download.
  ext.overrideApis({
    captureGlobalImage: (send, _, request) => send!({ ...request, onDownloadProgress: undefined }),
  });
  // The waiting comes last because the next test may use the same machine and must not find an old
  // connection on it. A thickness of 0 takes the plate away again.
  onTestFinished(async () => {
    part();
    machine.setSwitches({ usb: false, refuses: false, lidOpen: false, materialThickness: 0 } as never);
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return ext;
}

const lay = (machine: SimulatedMachine, materialThickness: number) =>
  machine.setSwitches({ materialThickness } as never);

// The rows are built while the tests are collected. This works because the machines are awaited at
// the top level before.
describe.each([
  { protocol: 'new', machine: machineOf('LR320') },
  { protocol: 'old', machine: machineOf('LR320', 'old') },
])('a Sablo Max of the $protocol protocol', ({ machine }) => {
  test('focuses on a plate by itself and by hand, and goes back to the bed', async () => {
    const ext = await connect(machine, SabloMaxExt);
    lay(machine, 3.2);
    expect(await ext.autoFocus()).toBeCloseTo(3.2);
    expect(ext.deviceInfo).toMatchObject({ thickness: 3.2, autoFocusLoading: false, currentStatus: 'IDLE' });
    await ext.handFocus(5);
    // The head stands at 8 without a plate, as the reset below shows, so a thickness of 5 puts it
    // at 8 + 5 = 13.
    expect(await ext.control.getZ()).toBe(13);
    await ext.reset();
    expect(ext.deviceInfo).toMatchObject({ zResetLoading: false, zResetFail: false });
    expect(await ext.control.getZ()).toBe(8);
  });

  test('is measured again from another zero', async () => {
    const ext = await connect(machine, SabloMaxExt);
    lay(machine, 1.5);
    expect(await ext.zCalibration()).toBeCloseTo(1.5);
    // The measured height of the plate becomes the offset that the machine stores, so the result
    // must reach the machine and not just the caller.
    expect(machine.configs.globalOffsetZ).toBeCloseTo(1.5);
  });
});

test('a zero that was measured while another phone has begun a job is not kept', async () => {
  const machine = machineOf('LR360');
  const ext = await connect(machine, LR360Ext);
  const { captureGlobalImage: fetchPhoto } = ext.apis!;
  // The other job begins between the order to calibrate and the photo. Waiting for isHeadAtJob
  // makes sure that the extension knows of it before the photo arrives, so a check made only at
  // the start would miss it.
  vi.spyOn(ext.apis!, 'captureGlobalImage').mockImplementationOnce(async (request) => {
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'another' });
    machine.job.start();
    await vi.waitFor(() => expect(ext.isHeadAtJob).toBe(true));
    return fetchPhoto!(request) as never;
  });
  // Compared with the value from before and not with 0, because other tests may have left an
  // offset on a shared machine.
  const before = machine.configs.globalOffsetZ;
  lay(machine, 2.5);
  await expect(ext.zCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  machine.job.stop();
  expect(machine.configs.globalOffsetZ).toBe(before);
});

test('a zero that was measured by the camera of an opened lid is not kept', async () => {
  const machine = machineOf('LR330');
  const ext = await connect(machine, LR330Ext);
  const { captureGlobalImage: fetchPhoto } = ext.apis!;
  vi.spyOn(ext.apis!, 'captureGlobalImage').mockImplementationOnce(async (request) => {
    // The lid is opened and closed again before the photo is taken. Its state at the end is thus
    // harmless, and the calibration can fail only if the opening in between is remembered.
    for (const lidOpen of [true, false]) {
      machine.setSwitches({ lidOpen });
      await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(!lidOpen));
    }
    return fetchPhoto!(request) as never;
  });
  const before = machine.configs.globalOffsetZ;
  lay(machine, 2.5);
  await expect(ext.zCalibration()).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
  expect(machine.configs.globalOffsetZ).toBe(before);
});

test('a phone that has lost its laser does not move the head for a calibration', async () => {
  const machine = machineOf('LR360');
  const ext = await connect(machine, LR360Ext);
  // The flag alone is changed while the link stays up, so a refusal must come from the extension's
  // own check and not from a failed request.
  ext.connected = false;
  const move = vi.spyOn(ext.apis!, 'focusControl');
  await expect(ext.focusCalibration.focusMoveZ(5)).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
  expect(move).not.toHaveBeenCalled();
});

test('a head that does not report its height is not moved down into the material', async () => {
  const machine = machineOf('LR320', 'old');
  const ext = await connect(machine, SabloMaxExt);
  lay(machine, 20);
  // An outdated thickness of 3 is known while the plate is 20 thick. Falling back on it would send
  // the head 17 too low.
  ext.updateDeviceInfo({ thickness: 3 });
  const move = vi.spyOn(ext.control, 'controlZ');
  // The empty answer is given once, so the second autoFocus() below gets a real height and
  // succeeds.
  vi.spyOn(ext.apis!, 'focusControl').mockResolvedValueOnce({});
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  expect(move).not.toHaveBeenCalled();
  expect(await ext.autoFocus()).toBeCloseTo(20);
});

test('a job is made with the settings that another phone has changed, though the machine has not reported them', async () => {
  const machine = machineOf('LR320');
  const ext = await connect(machine, SabloMaxExt);
  const before = { ...machine.configs };
  // Puts back the copy, since the cleanup of connect() resets switches but no settings.
  onTestFinished(() => void Object.assign(machine.configs, before));
  // The alarm is inverted rather than set to a fixed value, so it differs from what the extension
  // learned on connecting whatever it was.
  Object.assign(machine.configs, { zPositionSecondCompensate: 1.5, flameAlarm: !before.flameAlarm });
  await ext.processor.beforeGenerate();
  expect(ext.deviceInfo).toMatchObject({ zPositionSecondCompensate: 1.5, flameAlarm: !before.flameAlarm });
});

test('a second tap does not move the head elsewhere', async () => {
  const machine = machineOf('LR360');
  const ext = await connect(machine, LR360Ext);
  const first = ext.handFocus(4);
  // The second tap must come while the first move is under way; without this wait it could
  // overtake the first.
  await vi.waitFor(() => expect(ext.handFocusLoading).toBe(true));
  await expect(ext.handFocus(90)).rejects.toMatchObject({ code: expect.stringMatching(/^LR_FOCUS/) });
  await first;
  // This machine shows 16 for a thickness of 4, so the refused 90 has had no effect.
  expect(await ext.control.getZ()).toBe(16);
  // Two resets at once must both resolve, unlike a second handFocus(), which is rejected.
  const [one, two] = [ext.reset(), ext.reset()];
  await Promise.all([one, two]);
  expect(ext.deviceInfo.zResetFail).toBe(false);
});

test('a move ends when its link is lost, when it is refused or when it is stopped', async () => {
  const machine = machineOf('LR360');
  const ext = await connect(machine, LR360Ext);
  const lost = ext.handFocus(4);
  // The expectation is attached before the link is lost, so the rejection never goes unhandled.
  const refused = expect(lost).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  // Polls every 2 ms, because the times are shortened and a move could be over between two polls
  // at the default interval.
  await vi.waitFor(() => expect(ext.control.isMoving).toBe(true), { interval: 2 });
  ext.emit('disconnect');
  await refused;
  await ext.handFocus(20);
  machine.setSwitches({ refuses: true });
  // A refused reset does not reject; its failure is told by zResetFail alone. The same holds for
  // the stopped one below.
  await ext.reset();
  expect(ext.deviceInfo).toMatchObject({ zResetFail: true, zResetLoading: false });
  machine.setSwitches({ refuses: false });
  const reset = ext.reset();
  await vi.waitFor(() => expect(ext.control.isMoving).toBe(true), { interval: 2 });
  await ext.control.stopZ();
  await reset;
  expect(ext.deviceInfo.zResetFail).toBe(true);
});

test('opening the lid ends the focus of a machine that needs it closed', async () => {
  const machine = machineOf('LR330');
  const ext = await connect(machine, LR330Ext);
  const showGapModal = vi.spyOn(ext, 'showGapModal').mockReturnValue();
  const focused = ext.autoFocus();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('AUTOFOCUS'));
  machine.setSwitches({ lidOpen: true });
  // An opened lid gives null instead of a rejection, and the user is told by the dialog.
  expect(await focused).toBeNull();
  expect(showGapModal).toHaveBeenCalledWith(true);
});

test('no focus begins when the lid is opened while the machine is getting ready for it', async () => {
  const machine = machineOf('LR330');
  const ext = await connect(machine, LR330Ext);
  vi.spyOn(ext, 'showGapModal').mockReturnValue();
  const { modeSwitch } = ext.apis!;
  const startAutoFocus = vi.fn();
  // Opens the lid during the last preparation and waits until the extension knows it, then lets
  // the real switch of modes succeed. What stops the focus is therefore the lid and no failed
  // request.
  const openLid = async (request?: DeviceRequest) => {
    machine.setSwitches({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(false));
    return modeSwitch!(request);
  };
  Object.assign(ext.apis!, { modeSwitch: openLid, startAutoFocus });
  expect(await ext.autoFocus()).toBeNull();
  expect(startAutoFocus).not.toHaveBeenCalled();
});

test('the pointers are aligned in the form that the motion controller expects', async () => {
  const machine = machineOf('LR320');
  const ext = await connect(machine, SabloMaxExt);
  await ext.control.setLaserOffset({ redX: 1.25, redY: -0.5 });
  // The machine gets the offsets as one command string, here X1.25 and Y-0.5 with the ending R,
  // while deviceInfo holds them as numbers.
  expect(machine.configs).toMatchObject({ laserOffsetRed: 'M531X1.25Y-0.5R', laserOffsetBlue: 'M531X0Y0B' });
  expect(ext.deviceInfo.laserOffsetRed).toEqual({ x: 1.25, y: -0.5 });
});

test('a job that a loss of power has broken off goes on when the user wants it', async () => {
  const machine = machineOf('LR360');
  machine.accessories.isPaired = true;
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 't1' });
  // The button starts the prepared job, so the power fails while it is running.
  machine.pressButton();
  machine.setSwitches({ power: false });
  machine.setSwitches({ power: true });
  await connect(machine, LR360Ext);
  // Stands for the user's consent. The job then comes back as paused under its old task id, and
  // does not run at once.
  dialog.warning.mock.lastCall![0].onPositiveClick();
  await vi.waitFor(() => expect(machine.job).toMatchObject({ phase: 'paused', current: { taskId: 't1' } }));
  // The purifier has lost its power, too, and the program starts it only once.
  await vi.waitFor(() => expect(machine.accessories.gear).toBe('C2'));
  machine.job.stop();
});

test('the end of an interrupted job that the user gives up is not reported to him, but that of the next job is', async () => {
  const machine = machineOf('LR360');
  const begin = (taskId: string) => {
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId });
    machine.pressButton();
  };
  begin('t1');
  machine.setSwitches({ power: false });
  machine.setSwitches({ power: true });
  const { powerFailure } = await connect(machine, LR360Ext);
  dialog.warning.mock.lastCall![0].onNegativeClick('cancel');
  // Giving up answers the question but leaves isToldOf set, which must be cleared by the next job,
  // or the end of that one would be kept from the user as well.
  await vi.waitFor(() => expect([powerFailure.isAsked, powerFailure.isToldOf]).toEqual([false, true]));
  begin('t2');
  await vi.waitFor(() => expect(powerFailure.isToldOf).toBe(false));
  machine.job.stop();
});

test('the cancel of the next job counts, though the last one was going on when the power was lost', async () => {
  const machine = machineOf('LR360');
  const ext = await connect(machine, LR360Ext);
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 't2' });
  machine.pressButton();
  // The first press starts the job and the second one pauses it.
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
  machine.setSwitches({ orderDelay: 100 });
  const goingOn = ext.processor.startProcessCore().catch(() => undefined);
  // The order to go on must have reached the machine, and its delayed answer must still be open,
  // when the power is switched off.
  await new Promise((resolve) => machine.once('command', resolve));
  machine.setSwitches({ power: false, orderDelay: 0 });
  ext.onDisconnect();
  ext.emit('disconnect');
  await goingOn;
  machine.setSwitches({ power: true });
  onTestFinished(await joinExtension(ext as never, machine));
  // The new job has another task id, so whatever is remembered of the unfinished order for t2 must
  // not hold back the cancel of t3.
  await ext.delivery.orderJob(ext.delivery.beginJob(), 't3', async () =>
    machine.job.prepare({ kind: 'processing', taskId: 't3' }),
  );
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await ext.cancelProcessingCore();
  expect(machine.job.phase).toBe('idle');
});
