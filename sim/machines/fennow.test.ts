import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { calibLaserFlow } from '@/exts/FennowMax/calibration/flow';
import { processGuards } from '@/exts/FennowMax/checks/guards';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { moveZByStep, resetZ } from '@/exts/FennowMax/focus/height';
import { identityRows } from '@/exts/FennowMax/settings/base-rows';
import type { FakePlatform } from '@/gcode/job/fake-platform';
import type { CanvasDeviceData } from '@/gcode/job/types';
import { freeAddress } from '@/tests/harness/free-address';
import { startMachines } from '.';
import type { Certificate } from './certificate';
import { sleepPhone, startFastClock } from './fast-clock';
import { createFennowOnPhone, hideProgress, prepare, send } from './fennow-phone';
import { linkApp, loseWork } from './join-extension';
import { MachineRefusal, type MachineRequest } from './request';
import { SimulatedMachine } from './simulated-machine';

const folder = await mkdtemp(join(tmpdir(), 'fennow-'));
const machines = await startMachines({
  address: await freeAddress(),
  dataFolder: folder,
  times: { job: 60_000, frame: 200, done: 20 },
});
const FIRST = 'HN690OLD';
/** The first machines spoke the old protocol on the LAN. */
const first = new SimulatedMachine(
  {
    ...machines.machineOf('HN690SIM0021').model,
    sn: FIRST,
    protocol: 'old',
  },
  {
    address: await freeAddress(),
    usbAddress: '',
    dataFolder: join(folder, 'first'),
    certificate: {} as Certificate,
    times: { job: 60_000, frame: 200, done: 20 },
  },
);
await first.start();
afterAll(async () => {
  first.stop();
  await machines.stop();
  await rm(folder, { recursive: true });
});
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  for (const name of ['debug', 'log', 'error'] as const) vi.spyOn(console, name).mockReturnValue();
  return () => vi.unstubAllGlobals();
});

const machineOf = (sn: string) => (sn === FIRST ? first : machines.machineOf(sn));
const NEW = 'HN690SIM0020';
const OLD = 'HN690SIM0021';
const FRAME = 'G90\nG0X10Y10\n';

async function connect(sn = NEW, used?: FakePlatform) {
  const machine = machineOf(sn);
  const { ext, phone } = createFennowOnPhone(used);
  const link = linkApp(ext, machine);
  await link.findLink();
  hideProgress(ext);
  onTestFinished(async () => {
    link.close();
    machine.setSwitches({ lidOpen: false, keyInserted: true, usb: false, refuses: false, answerDelay: 0 });
    machine.setSwitches({
      head: 2,
      headLocked: true,
      baseboard: true,
      smokeFan: true,
      thickness: 3,
    } as object);
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  const set = (switches: object) => machine.setSwitches(switches);
  return { ext, machine, phone, set, link };
}

async function sendDesign(ext: FennowMaxExt): Promise<string> {
  await prepare(ext);
  return send(ext);
}

test.each([NEW, FIRST])('%s works without parts and counters that its firmware does not know', async (sn) => {
  const machine = machineOf(sn);
  machine.distort = (_, answer, { params, path }) => {
    if (!/ext_purifier|airassist|statistics|workingInfo/.test(`${params.type} ${path}`)) return answer;
    throw new MachineRefusal(404, 'unknown');
  };
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  const { ext } = await connect(sn);
  expect(await ext.measure()).toBe(3);
});

describe.each([
  { firmware: 'new', sn: NEW },
  { firmware: 'old', sn: OLD },
  { firmware: 'the first', sn: FIRST },
])('with $firmware firmware', ({ sn }) => {
  test('a job that loses its purifier is told of it, also when that was there before the phone', async () => {
    const { accessories } = machineOf(sn);
    accessories.isPaired = true;
    onTestFinished(() => void Object.assign(accessories, { isPaired: false }));
    const { ext, machine, set } = await connect(sn);
    await vi.waitFor(() => expect(ext.deviceInfo.PURIFIER_INFO_KEY).toMatchObject({ purifierGear: 'A0' }));
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'T0' });
    machine.pressButton();
    await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
    const alarms = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
    onTestFinished(() => set({ purifier: true }));
    set({ purifier: false });
    await vi.waitFor(() =>
      expect(alarms).toHaveBeenCalledWith(expect.objectContaining({ code: 'PURIFIER DISCONNECT' })),
    );
  });

  test('a job blows with an air assist that was plugged in after the machine was connected', async () => {
    machineOf(sn).setSwitches({ airAssist: false } as object);
    const { ext, phone, set } = await connect(sn);
    const blows = async () => {
      await prepare(ext);
      return [...phone.files.values()].some((content) => String(content).includes('M15 S3'));
    };
    expect(await blows()).toBe(false);
    set({ airAssist: true });
    expect(await blows()).toBe(true);
  });

  test('a design is sent, runs by the machine’s button, pauses and ends', async () => {
    const { ext, machine } = await connect(sn);
    expect(ext.instanceId).toBe(`HN690:${sn}`);
    expect(ext.page).toMatchObject({ driving: 2, drivingLock: true, drawerStatus: true });
    expect(await sendDesign(ext)).toBe('success');
    expect(machine.program?.motion).toBe('program of manifest.json');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await ext.processing.pauseProcess();
    expect(machine.job.phase).toBe('paused');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    machine.job.finish();
    await vi.waitFor(() => expect(ext.processing.isTaskAllDone).toBe(true));
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  });

  test('a frame goes round until it is ended', async () => {
    const { ext, machine } = await connect(sn);
    const rounds = vi.fn();
    machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
    await ext.startWalkBorder(FRAME);
    await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(true));
    if (sn === OLD) await vi.waitFor(() => expect(rounds.mock.calls.length).toBeGreaterThan(2));
    await ext.stopWalkBorder();
    expect(ext.page.walkBorder.visible).toBe(false);
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(machine.job.phase).toBe('idle');
  });
});

test('a cut keeps its air when the machine reports the setting as null', async () => {
  const { ext, machine, phone } = await connect();
  machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { airassistCut: null, beepEnable: false });
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ beepEnable: false }));
  await prepare(ext);
  expect([...phone.files.values()].some((content) => String(content).includes('M15 S3'))).toBe(true);
});

test.each(['while the phone sleeps', 'and its answer gets lost'])(
  'a waiting job does not go on with a stronger head that is put in %s',
  async (how) => {
    const { ext, set, link } = await connect();
    expect(await sendDesign(ext)).toBe('success');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    expect(await ext.job.start()).toBeUndefined();
    const told = vi.spyOn(ext, 'emitExtMsg');
    const isAsleep = how.startsWith('while');
    if (isAsleep) link.loseLink();
    else vi.spyOn(ext.apis!, 'getProcessHeadType').mockRejectedValueOnce(new Error('timeout'));
    set({ head: 3 });
    if (isAsleep) await link.findLink();
    else await vi.waitFor(() => expect(ext.head.isUnknown).toBe(true));
    await expect(ext.job.start()).rejects.toMatchObject({ key: 'jobHead' });
    const warning = { text: 'device.fennowmini.not_valid_head', type: 'warning' };
    expect(told).toHaveBeenCalledWith('ext:native:toast', warning);
  },
);

/** Calls back before each step that the extension takes with its machine or its files. */
function onSteps({ apis, fileHelper }: FennowMaxExt, call: () => void): void {
  for (const owner of [apis, fileHelper] as unknown as Record<string, (...args: unknown[]) => unknown>[]) {
    for (const [name, run] of Object.entries(owner)) {
      if (typeof run !== 'function') continue;
      owner[name] = (...args) => {
        call();
        return run.apply(owner, args);
      };
    }
  }
}

const frame = (ext: FennowMaxExt) => ext.startWalkBorder(FRAME);
const cancels = {
  cancel: (ext: FennowMaxExt) => ext.job.cancel(),
  cancelUploadGCode: (ext: FennowMaxExt) => ext.processing.cancelUploadGCode(),
  stopWalkBorder: (ext: FennowMaxExt) => ext.stopWalkBorder(),
};
const burnCross = (ext: FennowMaxExt) => ext.uploadCalibLaserGcode(3);

test.each([
  { sn: NEW, cancel: 'cancel', order: send },
  { sn: NEW, cancel: 'cancelUploadGCode', order: send },
  { sn: FIRST, cancel: 'cancel', order: send },
  { sn: NEW, cancel: 'stopWalkBorder', order: frame },
  { sn: NEW, cancel: 'cancel', order: frame },
  { sn: OLD, cancel: 'stopWalkBorder', order: frame },
  { sn: FIRST, cancel: 'stopWalkBorder', order: frame },
  { sn: NEW, cancel: 'cancel', order: burnCross },
  { sn: FIRST, cancel: 'cancel', order: burnCross },
] as const)('$cancel at any step of $order.name on $sn leaves the machine idle', async (row) => {
  const { ext, machine } = await connect(row.sn);
  await prepare(ext);
  let left = 0;
  let cancelled: Promise<unknown> | undefined;
  onSteps(ext, () => {
    if (--left === 0) cancelled = cancels[row.cancel](ext);
  });
  let step = 0;
  do {
    cancelled = undefined;
    left = ++step;
    await row.order(ext).catch(() => undefined);
    await cancelled;
    await new Promise((resolve) => setTimeout(resolve, 20));
    if (cancelled) expect({ step, phase: machine.job.phase }).toEqual({ step, phase: 'idle' });
  } while (cancelled);
  // The last one was left alone.
  expect(machine.job.phase).not.toBe('idle');
  expect(step).toBeGreaterThan(1);
});

test('another laser changes the parameters, and a job for the one before is refused', async () => {
  const { ext, machine, set } = await connect();
  expect(ext.elementDataValues().BITMAP_ENGRAVING).toMatchObject({ laser: 'laser_10W', density: 90 });
  await ext.onActive();
  set({ head: 3 });
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ power: 20, laserPower: 'laser_20W' }));
  expect(ext.applyLaserPower()).toBe(true);
  expect(ext.dataSource!.batchUpdateLaser).toHaveBeenLastCalledWith('laser_20W');
  expect(ext.elementDataValues().BITMAP_ENGRAVING).toMatchObject({ laser: 'laser_20W', density: 60 });
  expect(await sendDesign(ext)).toBe('checkHeadProcess');
  expect(machine.job.phase).toBe('idle');

  // A head without parameters changes none, and the settings show that it is not known.
  const model = () => JSON.stringify(identityRows(ext).at(-1));
  expect(model()).toContain('laser_blue_20w');
  set({ head: 1 });
  await vi.waitFor(() => expect(model()).toContain('unrecognized_laser_model'));
  expect(ext.getLaserPowerCache()).toBe(20);
});

describe('what stands in the way of a job', () => {
  test.each([
    [{ lidOpen: true }, 'gap', 'FENNOWM_GAP_OPEN'],
    [{ keyInserted: false }, 'usbKey', 'COMMON_NO_KEY_LOCK'],
    [{ baseboard: false }, 'isNeedHeightenOrDrawer', 'FENNOWM_HEIGHTEN_OR_DRAWER'],
    [{ smokeFan: false }, 'isNeedSmokingFan', 'FENNOWM_SMOKING_FAN'],
    [{ headLocked: false }, 'drivingLockProcess', 'FENNOWM_DRIVING_UNLOCK'],
    [{ head: 1 }, 'checkHeadProcess', 'FENNOWM_HEAD_INCORRECT'],
  ])('%o', async (switches, check, code) => {
    const { ext, machine, set } = await connect();
    const reports = vi.fn();
    machine.on('report', reports);
    set(switches);
    await vi.waitFor(() => expect(reports).toHaveBeenCalled());
    await new Promise((resolve) => setTimeout(resolve, 30));
    expect(await sendDesign(ext)).toBe(check);
    expect(ext.resolveCheckCode(check)).toBe(code);
    await expect(ext.checkDataBeforeProcess()).rejects.toMatchObject({ code: -1, key: check, message: '' });
  });
});

test('a job that may set its material on fire, and one for a machine at work, are refused', async () => {
  const { ext, machine } = await connect();
  ext.setNativeProcessingParams([{ power: 95, speed: 8 }]);
  expect(ext.checkIsFlammability()).toBe(false);
  await ext.setFlameAlarm(0);
  expect(await sendDesign(ext)).toBe('flammability');
  // "Go on all the same" is said for one call.
  const answers = { ignoreKeys: ['flammability'] };
  await ext.checkDataBeforeProcess(answers);
  expect(await send(ext)).toBe('flammability');
  expect(await send(ext, answers)).toBe('success');
  machine.job.stop();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  expect(await send(ext)).toBe('flammability');
  await ext.setFlameAlarm(1);
  expect(await sendDesign(ext)).toBe('success');
  // Another phone has switched it off again, and the machine doesn't tell.
  machine.job.stop();
  machine.configs.flameLevelHLSelect = 0;
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  expect(await sendDesign(ext)).toBe('flammability');
  await ext.setFlameAlarm(1);
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  expect(await sendDesign(ext)).toBe('idle');
  expect(machine.job.phase).toBe('running');
});

test('a harmless job of the native screens says nothing of the next one of the page', async () => {
  const { ext } = await connect();
  await ext.setFlameAlarm(0);
  ext.setNativeProcessingParams([{ power: 20, speed: 100 }]);
  expect(await sendDesign(ext)).toBe('success');
  const { displays } = ext.dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  Object.assign(displays.get('a')!.data.VECTOR_CUTTING!.parameter.customize!, { power: 95, speed: 8 });
  await prepare(ext);
  expect(ext.checkIsFlammability()).toBe(true);
});

test('a project for a rotary of another machine needs fan, board and lock like any other', async () => {
  const { ext, set } = await connect();
  const device = ext.dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  Object.assign(device, { mode: 'LASER_CYLINDER', data: { LASER_CYLINDER: device.data.LASER_PLANE } });
  set({ smokeFan: false });
  await vi.waitFor(() => expect(ext.deviceInfo.smokingFan).toBe(false));
  expect(await sendDesign(ext)).toBe('isNeedSmokingFan');
  set({ baseboard: false });
  expect(await sendDesign(ext)).toBe('isNeedHeightenOrDrawer');
});

test('a job is refused when one part of it was set up for a stronger head', async () => {
  const { ext } = await connect();
  const design = (await ext.getCanvasData()) as unknown as { id: string }[];
  const { displays } = ext.dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  design.push({ ...design[0]!, id: 'b' });
  displays.set('b', structuredClone(displays.get('a')!));
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  Object.assign(displays.get('b')!.data.VECTOR_CUTTING!.parameter.customize!, { laser: 'laser_20W' });
  expect(await sendDesign(ext)).toBe('checkHeadProcess');
});

test('a program of the native side is refused with a stronger head than it was made for', async () => {
  const { ext, machine, phone, set } = await connect();
  const write = (time: number) => {
    phone.files.set('task/gcode.txt', 'G90\nG1X40Y10S1000F600\n');
    phone.times.set('task/gcode.txt', time);
  };
  write(1);
  set({ head: 3 });
  await vi.waitFor(() => expect(ext.page.driving).toBe(3));
  expect(await send(ext)).toBe('programHead');
  expect(machine.job.phase).toBe('idle');
  write(2);
  expect(await send(ext)).toBe('success');
});

test('a job of before a calibration would be burnt beside its place: it is refused until it is made anew', async () => {
  const { ext } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  expect(await ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')).toBe(true);
  expect(await send(ext)).toBe('calibration');
  await ext.processing.repeatProcess();
  expect(await send(ext)).toBe('calibration');
  expect(await sendDesign(ext)).toBe('success');
});

test('a job that waits for its button warns of a head with another power', async () => {
  const { ext, set } = await connect();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const warnings = () => told.mock.calls.filter(([type]) => type === 'ext:native:toast').length;
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  set({ head: 3 });
  await vi.waitFor(() => expect(warnings()).toBe(1));
  set({ head: 2 });
  await vi.waitFor(() => expect(ext.page.driving).toBe(2));
  expect(warnings()).toBe(1);
});

test('so does one whose head is changed while it is on its way', async () => {
  const { ext, set } = await connect();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const { uploadGcode } = ext.apis!;
  ext.apis!.uploadGcode = async <T>(request?: DeviceRequest) => {
    set({ head: 3 });
    await vi.waitFor(() => expect(ext.page.driving).toBe(3));
    return uploadGcode!<T>(request);
  };
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() =>
    expect(told.mock.calls.filter(([type]) => type === 'ext:native:toast')).toHaveLength(1),
  );
});

test('after a new start the app still knows for which head the job was made that waits', async () => {
  const { ext, set, phone, link } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  link.close();
  set({ head: 3 });
  const next = await connect(NEW, phone);
  expect(next.ext.job.state.stage).toBe('BEFORE_START');
  await expect(next.ext.job.start()).rejects.toMatchObject({ key: 'jobHead' });
  set({ head: 2 });
  await vi.waitFor(() => expect(next.ext.page.driving).toBe(2));
  expect(await next.ext.job.start()).toBeUndefined();
});

test('a job that waits is taken back at the first tap after a new start of the app', async () => {
  const { ext, machine, phone, link } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  link.close();
  const { exists } = phone.fs;
  vi.spyOn(phone.fs, 'exists').mockImplementation(async (path) => {
    await sleep(50);
    return exists(path);
  });
  const next = await connect(NEW, phone);
  expect(machine.job.phase).toBe('ready');
  await next.ext.job.cancelUpload();
  expect(machine.job.phase).toBe('idle');
});

test('the end of a job is not that of the one before, which was cancelled', async () => {
  const { ext, machine, link } = await connect();
  const states: unknown[] = [];
  ext.on('UPDATE_DEVICE_INFO', (_, news) => news?.currentStatus && states.push(news.currentStatus));
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  await vi.waitFor(() => expect(states).toContain('CANCEL_PROCESS'));
  link.loseLink();
  await vi.waitFor(() => expect(machine.connections).toBe(0));
  machine.job.prepare({ kind: 'processing', taskId: 'next' });
  await link.findLink();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  states.length = 0;
  machine.job.finish();
  await vi.waitFor(() => expect(states).toContain('IDLE'));
  expect(states).toContain('FINISH_PROCESS');
});

test('a job that begins while the machine is asked for its state is shown', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const { getTaskId } = ext.apis!;
  ext.apis!.getTaskId = async () => {
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    return getTaskId!();
  };
  await ext.processing.onActive();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('leads its head nowhere that it can’t get to', async () => {
  const { ext } = await connect();
  await ext.moveGoTo({ x: 100, y: 100 });
  for (const place of [
    { x: 1e6, y: 0 },
    { x: 0, y: -400 },
    { x: Number.NaN, y: 0 },
    { z: Number.POSITIVE_INFINITY },
  ]) {
    await expect(ext.moveGoTo(place)).rejects.toThrow();
  }
  await expect(ext.moveGoToWithCheck({ x: 5000, y: 0 })).rejects.toThrow("can't get to 5000");
  await expect(ext.uploadCalibLaserGcode(2000)).rejects.toThrow('2000 mm');
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
});

test('moves no head and takes no marks under the job of another phone', async () => {
  const { ext, machine } = await connect();
  await ext.moveGoTo({ x: 100, y: 100 });
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T2' });
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const hear = vi.fn();
  machine.on('command', hear);
  await expect(ext.moveGoTo({ x: 50, y: 50 })).rejects.toThrow();
  await expect(ext.uploadCalibLaserGcode(3)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(hear).not.toHaveBeenCalled();
});

test('marks of a calibration that wait for the button are dropped when the machine is left', async () => {
  const { ext, machine } = await connect();
  await ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  expect(machine.job.phase).toBe('ready');
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('a refused cancel of the marks of a calibration is told once', async () => {
  const { ext, set } = await connect();
  vi.spyOn(ext, 'calibCheck').mockResolvedValue(['', undefined]);
  const flow = calibLaserFlow(ext);
  await flow.process(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  set({ refuses: true });
  const tell = vi.spyOn(ext, 'showMessage');
  await flow.cancel();
  await sleep(500);
  expect(tell.mock.calls.map(([{ key }]) => key)).toEqual(['device.common.not_stopped']);
});

test('frames behind a cancelled calibration', async () => {
  const { ext, machine } = await connect();
  await ext.uploadCalibLaserGcode(3);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  await ext.job.cancel();
  await ext.startWalkBorder(FRAME);
  await sleep(500);
  expect(machine.job).toMatchObject({ phase: 'running', current: { kind: 'frame' } });
});

test.each(['setToolType', 'uploadGcode'] as const)(
  'marks of a calibration are not left to a machine that is left at "%s"',
  async (step) => {
    const { ext, machine } = await connect();
    const { [step]: send } = ext.apis!;
    vi.spyOn(ext.apis!, step).mockImplementationOnce((request) => {
      void ext.endFrameAndRuns();
      return send!(request);
    });
    await expect(ext.calibration.uploadCalibLaserGcode(2)).rejects.toThrow('left');
    await sleep(1000);
    expect(machine.job.phase).toBe('idle');
  },
);

test('shows a job that begins while a measuring ends', async () => {
  const { ext, machine } = await connect();
  vi.spyOn(ext.work, 'getCurrentStatus').mockImplementationOnce(async () => {
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    machine.job.start();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    return 'IDLE';
  });
  await ext.autoFocus();
  expect(ext.deviceInfo).toMatchObject({ autoFocusLoading: false, currentStatus: 'START_PROCESS' });
});

test('measures the material, and takes its thickness for the job', async () => {
  const { ext, set } = await connect();
  // Out of a project for another machine.
  Object.assign(ext.dataSource!.currentModeData, { focalLen: 45 });
  await ext.processing.parseData({ isWalkBorder: false });
  const check = processGuards.process.run(ext, (_: object) => undefined, { ignoreKeys: ['forceUpdate'] });
  await expect(check).rejects.toMatchObject({ key: 'thickness' });
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  expect(await ext.autoFocus()).toBe(3);
  expect(ext.dataSource!.currentModeData.focalLen).toBe(3);
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
  expect(ext.deviceInfo).toMatchObject({ autoFocusLoading: false, currentStatus: 'IDLE' });

  set({ thickness: -20 });
  await expect(ext.autoFocus()).rejects.toBe('device.fennowmini.out_of_min_range');
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
  set({ tilted: true });
  await expect(ext.measure()).rejects.toBe('device.fennowmini.device_tilted_measurement');
  set({ tilted: false, thickness: 3 });

  // One that is cut off leaves the head beside its place.
  const { measure } = ext.apis!;
  const measured = vi.fn(() => Promise.reject({ code: 'ECONNABORTED' }));
  Object.assign(ext.apis!, { measure: measured });
  for (const _ of [1, 2]) await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'ECONNABORTED' });
  Object.assign(ext.apis!, { measure });
  expect(await ext.autoFocus()).toBe(3);
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });

  ext.apis!.getHeadPosition = async () => ({}) as never;
  await expect(ext.autoFocus()).rejects.toThrow('where its head stands');
});

test.each([
  ['getAttitude', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['moveHead', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['measure', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['moveHead', 'cancelled', (ext: FennowMaxExt) => ext.job.cancel()],
] as const)('a focus whose machine is at "%s" when it is %s takes no further step', async (step, _, end) => {
  const { ext, set } = await connect();
  set({ thickness: 3 });
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  const { [step]: send } = ext.apis!;
  const steps: unknown[] = [];
  vi.spyOn(ext.apis!, step).mockImplementationOnce((request) => {
    void end(ext);
    for (const name of ['moveHead', 'measure'] as const) {
      vi.spyOn(ext.apis!, name).mockImplementation(async () => steps.push(name) as never);
    }
    return send!(request);
  });
  await expect(ext.autoFocus()).rejects.toBe('device.fennowmini.break_operation');
  expect(steps).toEqual([]);
});

test.each<[string, (ext: FennowMaxExt) => Promise<unknown>]>([
  ['a move', (ext) => ext.moveGoTo({ x: 20, y: 20 })],
  ['a measurement elsewhere', (ext) => ext.measure({ x: 20, y: 20 })],
  ['a step of its height', (ext) => moveZByStep(ext, { direction: 'down' })],
  ['a frame', frame],
])('%s waits until the material is measured', async (_, begin) => {
  const { ext, machine } = await connect();
  const steps: string[] = [];
  const hear = ({ params, data, path }: MachineRequest) =>
    void steps.push(String(params.type ?? data?.action ?? path));
  machine.on('command', hear);
  onTestFinished(() => void machine.off('command', hear));
  const { measure } = ext.apis!;
  ext.apis!.measure = (request) => {
    steps.push('measured');
    return measure!(request);
  };
  await Promise.all([ext.measure({ x: 100, y: 100 }), begin(ext)]);
  expect(steps.slice(0, 2)).toEqual(['go_to', 'measured']);
});

test('a step of the height that is checked slowly does not come behind the way back up', async () => {
  const { ext } = await connect();
  const { getStatus } = ext.apis!;
  vi.spyOn(ext.apis!, 'getStatus').mockImplementationOnce((request) =>
    sleep(1000).then(() => getStatus!(request)),
  );
  await Promise.all([moveZByStep(ext, { direction: 'down' }), resetZ(ext)]);
  expect(await ext.apis!.getValueZ!()).toBe(0);
});

test('nothing moves the head while it is homed', async () => {
  const { ext, machine } = await connect();
  const ends: string[] = [];
  machine.on('report', ({ type }) => type === 'AXIS_HOME_FINISHED' && ends.push(type));
  const { moveHead } = ext.apis!;
  const move = vi.fn((request) => {
    expect(ends).toHaveLength(1);
    return moveHead!(request);
  });
  Object.assign(ext.apis!, { moveHead: move });
  await ext.resetHome();
  await ext.moveGoTo({ x: 50, y: 50 });
  expect(move).toHaveBeenCalledOnce();
});

test('a homing whose answer is lost with the link keeps nobody waiting', async () => {
  const { ext, link } = await connect();
  Object.assign(ext.apis!, { resetOrigin: () => new Promise(() => undefined) });
  const homing = ext.resetHome();
  await vi.waitFor(() => expect(ext.deviceInfo.loadingResetHomeButton).toBe(true));
  link.loseLink();
  await expect(homing).rejects.toThrow();
  await link.findLink();
  await ext.moveGoTo({ x: 50, y: 50 });
});

describe('the calibration', () => {
  async function startCalibration(
    { ext, machine, set }: Awaited<ReturnType<typeof connect>>,
    thickness: number,
  ) {
    const flow = calibLaserFlow(ext);
    ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => flow.handleProcessingEvent(currentStatus));
    ext.openCalibration('LASER', 'DeviceSettings');
    set({ thickness });
    return { flow, machine };
  }

  test('moves no head once it is cancelled, also while the machine is still asked', async () => {
    const phone = await connect();
    const { ext } = phone;
    const { flow } = await startCalibration(phone, 1);
    const move = vi.spyOn(ext.apis!, 'moveHead');
    const processed = flow.process();
    await flow.cancel();
    expect(await processed).toBe(false);
    expect(move).not.toHaveBeenCalled();
  });

  test('stores where the laser burns at two heights', async () => {
    const phone = await connect();
    const { ext, machine, set } = phone;
    const { flow } = await startCalibration(phone, 1);
    for (const [thickness, x] of [
      [1, 40.5],
      [3, 39],
    ] as const) {
      set({ thickness });
      expect(await flow.process()).toBe(true);
      expect(machine.program!.motion).toContain(`G0 Z${thickness}\r\nG1 X11.000 Y60.000S800F6000\r\n`);
      machine.pressButton();
      await vi.waitFor(() => expect(flow.state.measure.visible).toBe(false));
      machine.job.finish();
      await vi.waitFor(() => expect(flow.state.overlayReady).toBe(true));
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
      await ext.moveGoTo({ x, y: 40 });
      await flow.confirmOverlap();
    }
    expect(flow.state.step).toBe('success');
    expect(await ext.getLaserCalibPoints()).toMatchObject([
      { X: 0.5, Y: 0, Z: 1 },
      { X: -1, Y: 0, Z: 3 },
    ]);
    expect(await ext.getOffsetDataForCorrect(2)).toEqual({ x: 28.75, y: 0 });
    expect(await ext.getLaserCalibStatus()).toBe(true);
  });

  test('is not stored by the native screens while the red cross lies elsewhere', async () => {
    const { ext } = await connect();
    const before = await ext.getLaserCalibPoints();
    expect(await ext.setCalibData('R1X20Y0Z1', 'drivingLaser')).toBe(false);
    expect(await ext.getLaserCalibPoints()).toEqual(before);
  });

  test('is not stored behind a cancel, and does not lead on the next one', async () => {
    const phone = await connect();
    const { flow } = await startCalibration(phone, 1);
    const store = vi.spyOn(phone.ext.calibration, 'storePoints');
    for (const current of [1, 2] as const) {
      await phone.ext.moveGoTo({ x: 40, y: 40 });
      Object.assign(flow.state, { step: 'testing', current });
      const confirmed = flow.confirmOverlap();
      await flow.cancel();
      flow.reset();
      await confirmed;
      expect(flow.state).toMatchObject({ step: 'intro', current: 1 });
    }
    expect(store).not.toHaveBeenCalled();
  });

  test('ends on the machine with the page, which a lost link leaves with a warning', async () => {
    const phone = await connect();
    const { flow, machine } = await startCalibration(phone, 1);
    const burn = async () => {
      flow.reset();
      expect(await flow.process()).toBe(true);
      machine.pressButton();
      await vi.waitFor(() => expect(phone.ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    };
    await burn();
    await flow.leave();
    expect(machine.job.phase).toBe('idle');

    await burn();
    const told = vi.spyOn(phone.ext, 'emitError');
    phone.link.loseLink();
    await flow.leave();
    expect(told.mock.lastCall![0]).toBe('device.fennowmax.calibration_may_go_on');
  });

  test('is no good with two crosses at almost one height', async () => {
    const phone = await connect();
    const { flow } = await startCalibration(phone, 3);
    Object.assign(flow.state, { current: 2, points: { first: { x: 0, y: 0, z: 2.9 }, second: {} } });
    const told = vi.spyOn(phone.ext, 'emitError');
    expect(await flow.process()).toBe(false);
    expect(told).toHaveBeenLastCalledWith('device.fennowmax.calibration_same_height', 'warning');
    expect(phone.machine.job.phase).toBe('idle');
  });

  test('keeps both points or none, and one that can’t be read is not the same as none', async () => {
    const phone = await connect();
    const { ext, machine, set } = phone;
    const { flow } = await startCalibration(phone, 3);
    const before = await ext.getLaserCalibPoints();
    const calls = machine.ways.calls!.new!;
    const { 'PUT /peripheral/param': write } = calls;
    onTestFinished(() => void Object.assign(calls, { 'PUT /peripheral/param': write }));
    calls['PUT /peripheral/param'] = (own, request) => {
      if (request.data.offset === 'R2X2Y2Z9') throw new MachineRefusal(500, 'refused');
      return write!(own, request);
    };
    flow.state.points = { first: { x: 1, y: 1, z: 7 }, second: { x: 2, y: 2, z: 9 } };
    await flow.uploadCalibValue();
    expect(flow.state.step).toBe('fail');
    expect(await ext.getLaserCalibPoints()).toMatchObject(before.map(({ X, Y, Z }) => ({ X, Y, Z })));

    // It takes the first new point, and neither the second one nor the old ones.
    let isTaking = true;
    calls['PUT /peripheral/param'] = (own, request) => {
      if (!isTaking) throw new MachineRefusal(500, 'refused');
      isTaking = false;
      return write!(own, request);
    };
    await flow.uploadCalibValue();
    expect(flow.state.step).toBe('fail');
    await expect(prepare(ext)).rejects.toThrow('half old and half new');
    calls['PUT /peripheral/param'] = write!;
    expect(await ext.getLaserCalibPoints()).toMatchObject(before.map(({ X, Y, Z }) => ({ X, Y, Z })));

    set({ refusesQuestions: true });
    await expect(ext.getLaserCalibPoints()).rejects.toBeDefined();
    await expect(ext.getOffsetDataForCorrect(3)).rejects.toBeDefined();
    await expect(prepare(ext)).rejects.toBeDefined();
    set({ refusesQuestions: false });
  });

  test('tells why no cross is burnt', async () => {
    const phone = await connect();
    const { ext, set } = phone;
    const { flow } = await startCalibration(phone, 1);
    const told = vi.spyOn(ext, 'emitError');
    set({ refuses: true });
    // The head does not move to the probe's place; then the machine refuses the program.
    expect(await flow.process()).toBe(false);
    expect(await flow.process(3)).toBe(false);
    expect(told.mock.calls.map(([key]) => key)).toEqual([
      't7k_app.failed_please_try',
      't7k_app.failed_please_try',
    ]);
    expect(flow.state.mayBurn).toBe(false);
  });

  test('burns no cross behind a cancel, at whatever step it comes', async () => {
    const phone = await connect();
    const { ext, machine } = phone;
    const { flow } = await startCalibration(phone, 1);
    const { recall } = ext.head;
    vi.spyOn(ext.head, 'recall').mockImplementation(async () => {
      // As long as it is not known, the machine is asked for its head.
      await ext.apis!.deviceInfo();
      return recall.call(ext.head);
    });
    let left = 0;
    let cancelled: Promise<unknown> | undefined;
    const { apis } = ext;
    for (const [name, run] of Object.entries(apis!)) {
      const send = run as (...request: unknown[]) => unknown;
      const count = (...request: unknown[]) => {
        if (--left === 0) cancelled = ext.job.cancel();
        return send(...request);
      };
      if (typeof run === 'function') Object.assign(apis!, { [name]: count });
    }
    for (let step = 1; step === 1 || cancelled; step++) {
      cancelled = undefined;
      left = step;
      const isSent = await flow.process(2);
      await cancelled;
      expect({ step, isSent, phase: machine.job.phase }).toEqual(
        cancelled ? { step, isSent: false, phase: 'idle' } : { step, isSent: true, phase: 'ready' },
      );
    }
  });

  async function burnMarks() {
    const phone = await connect();
    const { ext, machine } = phone;
    const { flow } = await startCalibration(phone, 1);
    await flow.process();
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    return { ...phone, flow };
  }

  test('stays on the screen while the machine may burn on', async () => {
    const { ext, machine, set, flow } = await burnMarks();
    set({ refuses: true });
    await flow.cancel();
    expect(ext.page.calibModalVisible).toBe(true);
    set({ refuses: false });
    machine.job.finish();
    await vi.waitFor(() => expect(ext.page.calibModalVisible).toBe(false));
  });

  test('can be left after an end that was not heard, though the machine has no job to stop', async () => {
    const { ext, machine, set, flow } = await burnMarks();
    const report = vi.spyOn(machine, 'notice').mockReturnValue();
    machine.job.stop();
    report.mockRestore();
    set({ refuses: true });
    await flow.cancel();
    expect(ext.page.calibModalVisible).toBe(false);
  });
});

test('a frame that has come to rest while the phone slept does not go round again', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  sleepPhone(20);
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
  expect(ext.frame.isRunning).toBe(false);
});

test('no round of a frame follows a cancel that comes as the one before ends', async () => {
  const { ext, machine } = await connect(OLD);
  await ext.frame.start(FRAME);
  await new Promise<void>((resolve) => {
    machine.on('report', ({ type }) => type === 'WORK_FINISHED' && resolve());
  });
  await ext.job.cancel();
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await sleep(600);
  expect(rounds).not.toHaveBeenCalled();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test.each<[string, (phone: Awaited<ReturnType<typeof connect>>) => void]>([
  ['the machine has ended', ({ machine }) => machine.job.stop()],
  [
    'went with the power, of which the cloud knew nothing',
    ({ ext, machine }) => {
      ext.onConnectStatusChange(false, true);
      loseWork(machine);
      ext.onConnectStatusChange(true, true);
    },
  ],
])('a frame that %s does not go on behind the marks of a calibration', async (_, endFrame) => {
  const phone = await connect(OLD);
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  endFrame(phone);
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(false));
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  await ext.uploadCalibLaserGcode(3);
  machine.pressButton();
  machine.job.finish();
  machine.job.stop();
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await sleep(400);
  expect(rounds).not.toHaveBeenCalled();
});

test.each([
  ['cancelled', ({ ext }) => ext.job.cancel()],
  ['ended by the machine', async ({ machine }) => machine.job.stop()],
  [
    'lost with its link',
    async ({ link, machine }) => {
      link.loseLink();
      machine.job.stop();
      await link.findLink();
    },
  ],
] as [string, (phone: Awaited<ReturnType<typeof connect>>) => Promise<unknown>][])(
  'a job goes on while the phone sleeps, also behind a frame that was %s',
  async (_, endFrame) => {
    const phone = await connect(OLD);
    const { ext, machine } = phone;
    onTestFinished(startFastClock(5));
    await ext.frame.start(FRAME);
    await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
    await endFrame(phone);
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    expect(await sendDesign(ext)).toBe('success');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    sleepPhone(20);
    await sleep(1500);
    expect(machine.job.phase).toBe('running');
  },
);

/** Newer firmware may tell it, and frames on. */
async function tellEndOfRound({ ext, machine }: Awaited<ReturnType<typeof connect>>): Promise<void> {
  const ends = vi.spyOn(ext.deviceCmdHandler, 'handleSocketMessage');
  machine.notice('STATUS_CONTROLLER', 'WORK_FINISHED', 'framing');
  await vi.waitFor(() => expect(ends).toHaveBeenCalled());
}

test('leaving ends a frame that goes round by itself, also once the machine has told the end of a round', async () => {
  const phone = await connect();
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await tellEndOfRound(phone);
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('leaving ends a frame, also behind a job whose end was not heard', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const report = vi.spyOn(machine, 'notice').mockReturnValue();
  machine.job.stop();
  report.mockRestore();
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.frame.isRunning).toBe(true));
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('a frame that was on its way as the machine came back to the LAN goes round', async () => {
  const { ext, machine } = await connect(OLD);
  const chooseTool = ext.apis!.setToolType!;
  ext.apis!.setToolType = async (request) => {
    ext.onConnectStatusChange(false, true);
    ext.onConnectStatusChange(true, true);
    await sleep(150);
    return chooseTool(request);
  };
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await ext.frame.start(FRAME);
  ext.apis!.setToolType = chooseTool;
  await vi.waitFor(() => expect(rounds.mock.calls.length).toBeGreaterThan(1), 3000);
});

test('a frame that the machine refuses fails', async () => {
  const { ext, set } = await connect();
  set({ refuses: true });
  const told = vi.spyOn(ext, 'emitError');
  await expect(ext.startWalkBorder(FRAME)).rejects.toBeDefined();
  expect(told).toHaveBeenCalledExactlyOnceWith('device.process.gcode_upload_fail');
});

test('a frame that does not stop keeps the button that ends it', async () => {
  const phone = await connect();
  const { ext, set } = phone;
  await ext.startWalkBorder(FRAME);
  set({ refuses: true });
  await expect(ext.stopWalkBorder()).rejects.toBeDefined();
  await tellEndOfRound(phone);
  expect(ext.page.walkBorder.visible).toBe(true);
  set({ refuses: false });
  await ext.stopWalkBorder();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('a frame that its button holds is no job of another phone behind a lost link', async () => {
  const { ext, machine, link } = await connect();
  // The last job, which it keeps naming.
  machine.configs.taskId = 'T0';
  await ext.startWalkBorder(FRAME);
  machine.pressButton();
  link.loseLink();
  await link.findLink();
  expect(ext.job.state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId: '' });
  expect(await ext.getDeviceTaskId()).toBeUndefined();
  // It has the button that ends the frame.
  expect(ext.page.walkBorder.visible).toBe(true);
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe('idle');
});

test('a frame gets its button back behind a lost link, also when the machine tells its state late', async () => {
  const { ext, link } = await connect();
  await ext.startWalkBorder(FRAME);
  link.loseLink();
  vi.spyOn(ext.processing, 'readState').mockRejectedValueOnce(new Error('timeout'));
  onTestFinished(startFastClock(5));
  await link.findLink();
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(true), 5000);
});

test('who opens the settings sees what another phone has switched off, also when the machine does not tell', async () => {
  const { ext, machine } = await connect();
  onTestFinished(() => void Object.assign(machine.configs, { workingMode: 'NORMAL' }));
  machine.configs.workingMode = 'HANDLE';
  await ext.flames.renewAlarm();
  expect(ext.deviceInfo.workingMode).toBe('HANDLE');
});

test('a second dongle, with which no accessory is reached, is told', async () => {
  const { ext, machine } = await connect();
  const told = vi.spyOn(ext, 'emitError');
  machine.report({ level: 'warnning', module: 'BLUETOOTH_DONGLE', type: 'FIND_EXCEPTION', info: '' });
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('device.plugin.removed_please_remove', 'warning'));
});

test('settings reach the machine, and show its own value when it refuses', async () => {
  const { ext, machine, set } = await connect();
  await ext.setFillLight(50);
  await ext.setPurifierSpeed(9);
  await ext.setFlameAlarm(3);
  expect(machine.configs).toMatchObject({
    fillLightBrightness: 128,
    purifierSpeed: 255,
    flameLevelHLSelect: 3,
  });
  expect(ext.deviceInfo.fillLight).toBe(50);
  set({ refuses: true });
  await expect(ext.setBeepEnable(false)).rejects.toBeDefined();
  await expect(ext.setFlameAlarm(0)).rejects.toBeDefined();
  expect(ext.deviceInfo).toMatchObject({ beepEnable: true, flameLevelHLSelect: 3 });
});

test('homes again after an interruption', async () => {
  const { ext, set } = await connect();
  set({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(false));
  await ext.apis!.resetOrigin!();
  await vi.waitFor(() => expect(ext.deviceInfo.resetInterruptReason).toBe('device.fennowmini.close_gap'));
  await expect(ext.resetHome()).rejects.toMatchObject({ key: 'gap' });
  set({ lidOpen: false });
  await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(true));
  await expect(ext.measure()).rejects.toMatchObject({ key: 'needResetHoming' });
  await ext.resetHome();
  expect(ext.deviceInfo.loadingResetHomeButton).toBe(true);
  await vi.waitFor(() => expect(ext.deviceInfo.loadingResetHomeButton).toBe(false));
  expect(await ext.checkResetInterrupt()).toBe(false);
});
