/*
 * Runs the CM420 extension end to end against a simulated machine and compares what the extension
 * says with what the machine does. One machine and one phone folder are made while the module
 * loads and shared from then on, whereas connect() makes a new extension, links it and registers
 * its cleanup. The tests then disturb the exchange through switches, replaced answers or spies on
 * API operations, and wait until reports have arrived before they judge. Whatever connect() does
 * not reset, such as a flame or the machine's configs, carries over into later tests unless the
 * test undoes it.
 */
import { mkdtemp, readFile, rm, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { IDBFactory } from 'fake-indexeddb';
import { strToU8, zipSync } from 'fflate';
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { Ext } from '@/exts/CM420';
import { invalidateCameraCalibration, isCameraCalibrated } from '@/exts/CM420/calibration/camera-calibration';
import { loadHeadCalibration, readDeviceCalibMd5 } from '@/exts/CM420/calibration/head-calibration';
import { photoPath } from '@/exts/CM420/calibration/photo-folder';
import { type CameraKit, kitOf } from '@/exts/CM420/camera/image-correction';
import { LastOrders } from '@/main/device/manager/last-orders';
import { freeAddress } from '@/tests/harness/free-address';
import { decodePng } from '../phone/kit/png';
import { startMachines } from '.';
import { sleepPhone, startFastClock } from './fast-clock';
import { createGavroPhone, JOB, PRINT } from './gavro/test-phone';
import { joinExtension, leaveLan, linkApp, loseWork } from './join-extension';
import { rename as nameMachine } from './operations';
import { MachineRefusal, type MachineRequest } from './request';
import type { SimulatedMachine } from './simulated-machine';

/**
 * These lines run at import, before the hooks, because beforeEach(writeJob) and the phone need the
 * folder and createGavroPhone's result while the tests are still being collected.
 */
const folder = await mkdtemp(join(tmpdir(), 'gavro-'));
/**
 * The tests end jobs and frames by calling machine.job.finish() or stop(), so job and frame get
 * far longer times than done. With short ones a job could finish by itself while a test still
 * expects it to be running or paused.
 */
const machines = await startMachines({
  address: await freeAddress(),
  dataFolder: join(folder, 'machines'),
  times: { job: 60_000, frame: 60_000, done: 20 },
});
/**
 * The cast takes it for granted that the list holds a model with device code CM420. Without one,
 * machine would be undefined and the first test that touches it would fail.
 */
const machine = machines.list.find(({ model }) => model.deviceCode === 'CM420') as SimulatedMachine;
const { phone, writeJob, createExt } = createGavroPhone(join(folder, 'phone'));
// The machines are stopped before the folder is removed, since their data folder and the phone's
// files both lie in it.
afterAll(async () => {
  await machines.stop();
  await rm(folder, { recursive: true });
});
beforeAll(() => startFastClock(10));
// Every key that is read from localStorage gives 'true' and writes are dropped, so no setting
// passes from one test to the next that way. The returned function is run by vitest after each
// test and removes both stubs.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  return () => vi.unstubAllGlobals();
});

const switchTo = (switches: object) => machine.setSwitches(switches);
/**
 * These module numbers end up as the types LASER_BLUE_10W, LASER_RED_3W and one containing PRINT.
 * Some tests pass plain numbers as well: 3 becomes LASER_BLUE_40W, and with 0 no type containing
 * LASER is left.
 */
const HEADS = { blue: 1, red: 4, inkjet: 5 };

/**
 * The result is ext.apis itself under another type and no copy, so a spy that is set on it also
 * catches the extension's own calls.
 */
const apisOf = (ext: InstanceType<typeof Ext>) =>
  ext.apis as unknown as Record<
    | 'uploadGcodeParameter'
    | 'weakLaser'
    | 'downLoadConfig'
    | 'getConfigs'
    | 'getPrinterCapStatus'
    | 'getLaserHeadInfo'
    | 'stopCalibrationVibration'
    | 'resumePrint'
    | 'pausePrint',
    ApiOperation
  >;

/**
 * The head is put in before the extension exists, so its first question already gets the right
 * one. Giving the same stored map to two calls lets the second extension find what the first has
 * kept, like an app that is started again.
 */
async function connect(head: keyof typeof HEADS = 'blue', stored?: Map<string, unknown>) {
  switchTo({ module: HEADS[head] });
  const ext = createExt(stored);
  // The spy has to be there before the extension joins, or messages that are sent during the
  // connection would be missing from messages().
  const told = vi.spyOn(ext, 'emitExtMsg');
  const part = await joinExtension(ext as never, machine);
  // The link and the extension go first, then the switches and the job, and the wait for zero
  // connections keeps a late request from reaching the next test. Only the switches listed here go
  // back. The head needs no reset because each connect() sets it, but flame, caps, cartridge,
  // pallet and the like are left to the test that changes them.
  onTestFinished(async () => {
    part();
    // Its record of a job would continue during the next test.
    ext.dispose();
    switchTo({ lidOpen: false, usb: false, orderDelay: 0, answerDelay: 0, ringCovered: false, thickness: 3 });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // Shortly after a change of head the type can still be RECOGNIZE, and an upload would then be
  // refused. Each round asks the machine anew, and the test goes on once a laser or print head is
  // named.
  await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toMatch(/LASER|PRINT/));
  // This gives the payloads of one message type in the order in which they were sent, up to the
  // moment of the call. at(-1) is therefore the latest one, and repeated calls inside waitFor see
  // new messages.
  const messages = (type: string) =>
    told.mock.calls.flatMap(([name, payload]) => (name === type ? [payload as Record<string, unknown>] : []));
  return { ext, messages };
}

test('it reports what it is', async () => {
  const { ext } = await connect();
  expect(ext.instanceId).toBe(`CM420:${machine.model.sn}`);
  expect(ext.deviceInfo).toMatchObject({
    version: '1.0.0',
    currentStatus: 'IDLE',
    laserHeadInfo: { type: 'LASER_BLUE_10W' },
    config: { beepEnable: true },
  });
  // The change is checked in the machine's own configs, so an extension that only altered its
  // local copy would fail here.
  await ext.setConfigs({ slantEnable: true });
  expect(machine.configs.slantEnable).toBe(true);
  const log = (await ext.getDeviceLog(true)) as File;
  expect([log.name, await log.text()]).toEqual(['cm420_device_log.gz', expect.stringContaining('nothing')]);
});

test('it has the name that another phone has given it', async () => {
  const { ext } = await connect();
  const { name } = ext.deviceInfo;
  // The name is set at the machine and not through the extension, so the extension can only learn
  // it from the machine. The former name has to come back afterwards because later tests share
  // this machine.
  nameMachine(machine as never, 'Workshop');
  onTestFinished(() => nameMachine(machine as never, name));
  await vi.waitFor(() => expect(ext.deviceInfo.name).toBe('Workshop'));
});

test('it follows the change of its head, also while the machine does not know it yet', async () => {
  const { ext, messages } = await connect();
  switchTo({ module: HEADS.red });
  // The upload is tried only after RECOGNIZE was seen. Before that the extension still believes in
  // the blue head, and a little later the red one would be known, and neither leads to this
  // refusal.
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('RECOGNIZE'));
  await expect(ext.processManager.uploadGCode()).rejects.toMatchObject({
    code: 'CM420_PROCESS_HEAD_INITIALIZING',
  });
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_RED_3W'));
  expect(messages('ext:cm420:laserHeadInfo').at(-1)).toMatchObject({ type: 'LASER_RED_3W', sn: 'RED3SIM' });
});

test('an older answer that arrives last does not bring the former head back', async () => {
  const { ext } = await connect('blue');
  const { getLaserHeadInfo: ask } = apisOf(ext);
  // The first question gets its true answer, for the blue head, but keeps it until the extension
  // has learnt of the inkjet head by a second question. Only then does it return the blue answer.
  // Both the value handed to the caller and deviceInfo must nevertheless name the print head, so
  // the newer answer has to win over the later arrival.
  vi.spyOn(apisOf(ext), 'getLaserHeadInfo').mockImplementationOnce(async () => {
    const answer = await ask();
    switchTo({ module: HEADS.inkjet });
    await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toMatch('PRINT'));
    return answer as never;
  });
  expect((await ext.getLaserHeadInfo()).type).toMatch('PRINT');
  expect(ext.deviceInfo.laserHeadInfo?.type).toMatch('PRINT');
});

test('it forgets the former head when the machine does not report the new one at once', async () => {
  const { ext } = await connect();
  // Only the first question after the exchange fails. The wait below succeeds only if the
  // extension neither stays with the blue head nor gives up after that failure.
  vi.spyOn(apisOf(ext), 'getLaserHeadInfo').mockRejectedValueOnce(new Error('no answer'));
  switchTo({ module: HEADS.red });
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_RED_3W'));
});

test('a move or calibration that it reports as failed is no success', async () => {
  const { ext } = await connect();
  // The original report is bound before the spy takes its place, or the wrapper would call itself.
  // Reports whose module ends in result or finish get code 5, and the others pass unchanged, so
  // the orders are accepted and fail only with their closing report.
  const report = machine.report.bind(machine);
  const failing = vi
    .spyOn(machine, 'report')
    .mockImplementation((told) =>
      report(/(result|finish)$/.test(told.module) ? { ...told, info: { info: { code: 5 } } } : told),
    );
  // The spy sits on the shared machine and not on an extension that is thrown away, so it has to
  // be taken off by hand.
  onTestFinished(() => failing.mockRestore());
  const orders = [
    () => ext.homeLaserHead(),
    () => ext.gotoPosition({ x: 10, y: 10, z: 0 }),
    () => ext.startCalibrationVibration('vertical'),
  ];
  for (const order of orders) await expect(order()).rejects.toThrow('failed with code 5');
});

test('a calibration of the vibration can begin again right after a stop, or when its report was lost', async () => {
  const { ext } = await connect();
  const begin = () => ext.startCalibrationVibration('vertical');
  const stop = () => ext.stopCalibrationVibration('vertical');
  const { stopCalibrationVibration: send } = apisOf(ext);
  // The stop is carried out at once, but its answer comes back after 200 while this helper returns
  // after 100. The next begin() thus falls into the time in which the former stop is still
  // unanswered, and the late answer must not end the new calibration.
  const stopWithLateAnswer = async () => {
    vi.spyOn(apisOf(ext), 'stopCalibrationVibration').mockImplementationOnce(async (request) => {
      const answer = await send(request);
      await sleep(200);
      return answer;
    });
    void stop();
    await sleep(100);
  };
  // The stop through the LAN never gets an answer here, so stop() can only finish if it does not
  // wait for that one alone. It is the last case in the loop because nothing in this test brings
  // the LAN back.
  const stopOnSilentLan = () => {
    leaveLan(ext, machine);
    vi.spyOn(apisOf(ext), 'stopCalibrationVibration').mockReturnValueOnce(new Promise(() => undefined));
    return stop();
  };
  // In the third case nothing stops the first calibration, so the second begin() itself has to
  // abort it. In all four cases the first one must end with 'aborted' and the second must succeed.
  for (const end of [stop, stopWithLateAnswer, async () => undefined, stopOnSilentLan]) {
    // The expectation is attached before anything can end the calibration. If it came only after
    // the stop, the rejection would for a while have no handler and count as unhandled.
    const before = expect(begin()).rejects.toThrow('aborted');
    await sleep(500);
    await end();
    await begin();
    await before;
  }
});

test('a calibration of the vibration that did not confirm its order does not go on after it was reported as failed', async () => {
  const { ext } = await connect();
  const heard: unknown[] = [];
  const listen = ({ path, data }: MachineRequest) => {
    if (path.endsWith('/vibration')) heard.push(data.action);
  };
  machine.on('command', listen);
  onTestFinished(() => void machine.off('command', listen));
  // The order to start reaches the machine, but its answer never comes. The hook removes itself at
  // that moment, so the stop that follows is answered normally.
  machine.distort = (name, answer) => {
    // Other answers may come first.
    if (!name.endsWith('/vibration')) return answer;
    machine.distort = undefined;
    return new Promise(() => undefined);
  };
  await expect(ext.startCalibrationVibration('vertical')).rejects.toMatchObject({ code: 'timeout' });
  // The machine may have begun although the app saw a timeout, so the extension has to send a stop
  // after a start whose fate it does not know. After the busy refusal below the list stays the
  // same, as no start went out.
  expect(heard).toEqual(['start', 'stop']);
  // A calibration that was never ordered needs no stop.
  const frame = ext.turns.begin('make');
  await expect(ext.startCalibrationVibration('vertical')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  frame.end();
  expect(heard).toEqual(['start', 'stop']);
});

describe('a job', () => {
  // Several tests overwrite the files in the phone's task folder, which outlives them. Writing
  // them anew before each test makes sure that JOB and PRINT are what an upload finds.
  beforeEach(writeJob);

  test('gets the fan that it needs, though the next job is announced while it is checked', async () => {
    const { ext } = await connect();
    ext.syncProcessingTypes(['VECTOR_CUTTING']);
    const order = vi.spyOn(apisOf(ext), 'uploadGcodeParameter');
    // The delay of the answers keeps the upload busy with its checks when the next types are
    // announced. 800 is the fan speed for cutting, so the upload must have taken its types at the
    // call, while taskProcessingTypes already shows those of the next job.
    switchTo({ answerDelay: 300 });
    const uploaded = ext.processManager.uploadGCode();
    ext.syncProcessingTypes(['VECTOR_ENGRAVING']);
    await uploaded;
    expect(order.mock.lastCall).toMatchObject([{ data: { smokeFanSpeed: 800 } }]);
    expect(ext.taskProcessingTypes).toEqual(['VECTOR_ENGRAVING']);
  });

  test.each([
    { head: 'blue', parts: ['gcode.txt', JOB], fan: 800 },
    { head: 'inkjet', parts: ['gcode.zip', PRINT], fan: 0 },
  ] as const)('runs with the $head head, pauses, goes on and is cancelled', async ({ head, parts, fan }) => {
    const { ext, messages } = await connect(head);
    // For a print, these types may still be those of the job before.
    ext.syncProcessingTypes(['VECTOR_CUTTING']);
    const order = vi.spyOn(apisOf(ext), 'uploadGcodeParameter');
    // Meanwhile the next one may be prepared.
    const onProgress = () => ext.syncProcessingTypes(['VECTOR_ENGRAVING']);
    // onProgress replaces the announced types while this job is being sent. The last lines of the
    // test show that the job has kept its own: repeatProcess() brings VECTOR_CUTTING back,
    // although VECTOR_ENGRAVING was announced later.
    await ext.processManager.uploadGCode({ autoStart: 1, onProgress });
    expect(await ext.processManager.getEstimatedTime()).toBeGreaterThan(0);
    const { data } = order.mock.calls[0]![0]!;
    expect(data).toMatchObject({ filename: parts[0], type: 'PROCESS', taskID: 'T1' });
    // For the inkjet row fan is 0, so the expected value is undefined: the order must leave the
    // fan out and not send a zero, even though cutting was announced.
    expect((data as { smokeFanSpeed?: number }).smokeFanSpeed).toBe(fan || undefined);
    expect(machine.program?.motion).toBe(parts[1]);
    const stage = () => ext.processManager.getProcessingState().stage;
    await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
    await ext.processManager.pauseProcessing();
    await vi.waitFor(() => expect(stage()).toBe('PAUSE_PROCESS'));
    await ext.processManager.continueProcess();
    await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
    await ext.processManager.cancelProcessing();
    // The phase is read without waiting, so cancelProcessing() may resolve only once the machine
    // has really stopped. The message about it is already there at this point, too.
    expect(machine.job.phase).toBe('idle');
    expect(messages('ext:processing:state').at(-1)).toMatchObject({ stage: 'CANCEL_PROCESS' });
    await ext.processing.repeatProcess();
    expect(ext.taskProcessingTypes).toEqual(['VECTOR_CUTTING']);
  });

  test('keeps its time while the native side writes and times the next one', async () => {
    const { ext } = await connect();
    const { processManager: manager } = ext;
    const shown = () => manager.getProcessingState().estimatedTimeSec;
    const seconds = await manager.getEstimatedTime();
    await manager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(manager.getProcessingState().stage).toBe('START_PROCESS'));
    // Nine copies of the program take longer, so the two estimates can be told apart. The time
    // shown belongs to the job that was sent and not to the file: it stays at seconds while the
    // file changes, and becomes next only with the following upload.
    await phone.write('task/gcode.txt', JOB.repeat(9));
    const next = await manager.getEstimatedTime('task/gcode.txt');
    expect(next).toBeGreaterThan(seconds);
    expect(shown()).toBe(seconds);
    await manager.cancelProcessing();
    await manager.uploadGCode();
    expect(shown()).toBe(next);
  });

  // The inkjet head matters here. For a blue laser, a later test expects that a pause which this
  // app did not make can't be resumed through the cloud even with a closed lid.
  test('is resumed from the phone after a pause at the machine only with a closed lid: a hand may be inside', async () => {
    const { ext } = await connect('inkjet');
    onTestFinished(() => switchTo({ module: HEADS.blue }));
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await becomes('START_PROCESS');
    leaveLan(ext, machine);
    // The pause is made at the machine itself, so the app can't know why it happened. Through the
    // cloud alone it then has to go by the lid, which is why both states of the lid are awaited
    // before the order is repeated.
    machine.job.pause();
    await becomes('PAUSE_PROCESS');
    switchTo({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
    await expect(ext.processManager.continueProcess()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
    switchTo({ lidOpen: false });
    await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(false));
    await ext.processManager.continueProcess();
    expect(machine.job.phase).toBe('running');
  });

  // A rejected answer has to end at 900, the speed that the machine holds now, so the value must
  // be found in spite of the one failure. An empty answer gives 800, the speed that cutting gets
  // in the other tests. In neither case may the job run without its fan.
  test.each<[string, () => Promise<never>, number]>([
    ['lost', () => Promise.reject(new Error('timeout')), 900],
    ['empty', async () => undefined as never, 800],
  ])("gets its smoke fan though the answer with the fan's speed is %s", async (_, answer, fan) => {
    const { ext } = await connect();
    // Another phone has changed the speed.
    machine.configs.smokeFanCuttingSpeed = 900;
    onTestFinished(() => void Object.assign(machine.configs, { smokeFanCuttingSpeed: 800 }));
    vi.spyOn(apisOf(ext), 'getConfigs').mockImplementationOnce(answer);
    expect(await ext.processManager.smokeFanSpeedParam(['VECTOR_CUTTING'])).toEqual({ smokeFanSpeed: fan });
  });

  test('is neither shaken nor left by the head while it is paused', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.job!.state.stage).toBe('START_PROCESS'));
    await ext.job!.pause();
    await vi.waitFor(() => expect(ext.job!.state.stage).toBe('PAUSE_PROCESS'));
    // A paused job still occupies the machine. The calibration is refused with a code, while the
    // two moves are refused with a toast for the user, so callers have to handle both kinds.
    await expect(ext.startCalibrationVibration('vertical')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    const toast = { text: 'device.cm420.deviceBusy' };
    await expect(ext.gotoPosition({ x: 50, y: 60, z: 0 })).rejects.toMatchObject({ toast });
    await expect(ext.homeLaserHead()).rejects.toMatchObject({ toast });
  });

  test('a print is refused while a laser is in the holder, which would burn the design before', async () => {
    const { ext } = await connect();
    ext.syncProcessingTypes(['INK_PRINT']);
    const refusal = { code: 'CM420_INSTALL_PRINTER_HEAD' };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    // The idle phase shows that the refusal came before anything was left waiting at the machine,
    // where its button could start it.
    expect(machine.job.phase).toBe('idle');
  });

  // Either way out must be enough by itself. In the first row the announced types remain
  // BITMAP_ENGRAVING, so the freshly written files alone have to lift the refusal. In the second
  // row the files stay as they are and the head changes.
  test.each([
    ['there is a new print', writeJob],
    ['a laser is put in', async () => switchTo({ module: HEADS.blue })],
  ])('an engraving is refused while the inkjet head is in the holder, until %s', async (_, follow) => {
    const { ext } = await connect('inkjet');
    ext.syncProcessingTypes(['BITMAP_ENGRAVING']);
    await phone.write('task/gcode.txt', JOB);
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('idle');
    await follow();
    // The upload is repeated until it passes, since a laser that was just put in is at first only
    // being recognised and refused for that reason.
    await vi.waitFor(() => ext.processManager.uploadGCode());
  });

  test('is accepted by a machine whose update has ended without a report, and so is a move', async () => {
    const { ext } = await connect();
    // This plants the status of an update in the extension while the simulated machine is idle.
    // Both the move and the upload must find out the present state instead of believing what was
    // heard last, or the app would stay locked after a lost report.
    const hearOfUpdate = () => ext.updateDeviceInfo({ status: { workStatus: 'Upgrade' } });
    hearOfUpdate();
    await ext.homeLaserHead();
    hearOfUpdate();
    expect(await ext.processManager.uploadGCode()).toBe(true);
  });

  test('neither begins nor goes on with another head than it was sent for', async () => {
    const { ext, messages } = await connect();
    const { processManager: job } = ext;
    // The wait for the type belongs to the step: the refusals below depend on whether the
    // extension still sees the head being recognised or already knows it.
    const putIn = async (module: number, type: string) => {
      switchTo({ module });
      await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe(type));
    };
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    // Without autoStart the job stays at the machine and waits for a start. That gives time to
    // exchange the head between the upload and the start.
    await job.uploadGCode();
    expect(messages('ext:native:toast')).toEqual([]);
    await putIn(3, 'LASER_BLUE_40W');
    // The machine's own button starts the job without asking the app, so the user is warned.
    await vi.waitFor(() => expect(messages('ext:native:toast')).toHaveLength(1));
    await expect(job.startProcess()).rejects.toMatchObject(refusal);
    await putIn(HEADS.blue, 'LASER_BLUE_10W');
    await job.startProcess();
    await vi.waitFor(() => expect(job.getProcessingState().stage).toBe('START_PROCESS'));
    await job.pauseProcessing();
    // The same exchange is tried at two moments. While the head is being recognised the refusal
    // says so, and once it is known as a 40W laser the refusal asks for the right head.
    await putIn(3, 'RECOGNIZE');
    await expect(job.continueProcess()).rejects.toMatchObject({ code: 'CM420_PROCESS_HEAD_INITIALIZING' });
    await putIn(3, 'LASER_BLUE_40W');
    await expect(job.continueProcess()).rejects.toMatchObject(refusal);
    await putIn(HEADS.blue, 'LASER_BLUE_10W');
    // This is the last question before the order.
    const exchange = () => putIn(3, 'LASER_BLUE_40W') as Promise<never>;
    vi.spyOn(ext.apis!, 'getLaserHeadTem').mockImplementationOnce(exchange);
    await expect(job.continueProcess()).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('paused');
  });

  test.each([
    ['with an ink cap that its user has put on', 'inkCapOn', 'CM420_MANUAL_UNCAP'],
    [
      'without the ink cartridge that its user has taken out',
      'cartridgeMissing',
      'CM420_TONER_NOT_INSTALLED',
    ],
  ])('doesn’t go on %s while it was paused', async (_, change, code) => {
    const { ext } = await connect('inkjet');
    const { processManager: job } = ext;
    onTestFinished(() => switchTo({ [change]: false }));
    ext.setAutoCoverSwitch(false);
    await job.uploadGCode({ autoStart: 1 });
    // The cap or cartridge changes only now, so the checks of the upload have passed. Going on has
    // to check again by itself: it is refused with the code of the row, the job stays paused, and
    // the same call succeeds once the change is undone.
    await job.pauseProcessing();
    switchTo({ [change]: true });
    await expect(job.continueProcess()).rejects.toMatchObject({ code });
    expect(machine.job.phase).toBe('paused');
    switchTo({ [change]: false });
    await job.continueProcess();
    expect(machine.job.phase).toBe('running');
  });

  test('warns of no other head when its own one is put back', async () => {
    const { ext, messages } = await connect();
    await ext.processManager.uploadGCode();
    switchTo({ module: 0 });
    await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).not.toMatch('LASER'));
    // The slow answer leaves a moment in which a head is back but not yet known to be the right
    // one. That uncertainty must not be taken for another head.
    switchTo({ module: HEADS.blue, answerDelay: 500 });
    await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_BLUE_10W'));
    // That a warning does not come can only be seen by waiting. Without this pause the check could
    // run before a wrong toast had been sent.
    await sleep(1000);
    expect(messages('ext:native:toast')).toEqual([]);
  });

  const unheard = ['report', 'report and no first answer', 'answer'] as const;
  test.each(unheard)('doesn’t go on with another head either if its %s got lost', async (lost) => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode();
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    if (lost !== 'answer') {
      // Writing the value straight into the switches bypasses setSwitches, which stands for the
      // lost report: the head is another one, but the extension has not been told. It can find out
      // only by asking before the start.
      Object.assign(machine.ways.switches!, { module: 3 });
      const answer = vi.spyOn(apisOf(ext), 'getLaserHeadInfo');
      if (lost !== 'report') answer.mockRejectedValueOnce(new Error('no answer'));
    } else {
      // Here the exchange is reported, but each question about the new head fails, so the
      // extension knows no head at all. An unknown head must be refused like a wrong one.
      vi.spyOn(apisOf(ext), 'getLaserHeadInfo').mockRejectedValue(new Error('no answer'));
      switchTo({ module: 3 });
      await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo).toBeUndefined());
    }
    await expect(ext.processManager.startProcess()).rejects.toMatchObject(refusal);
    // The failing answers have to go before the blue head is put back, or the extension could
    // never learn that the right one is there again.
    vi.restoreAllMocks();
    switchTo({ module: HEADS.blue });
    await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toBe('LASER_BLUE_10W'));
    await ext.processManager.startProcess();
    expect(machine.job.phase).toBe('running');
  });

  test('that was made for another head is not sent until the editor has made it again', async () => {
    const { ext, messages } = await connect();
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelProcessing();
    switchTo({ module: 3 });
    await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_BLUE_40W'));
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    // The mark for a repetition must make no difference: with it or without it, a job for the 10W
    // laser is refused while the 40W laser is in the holder. Only writing the files anew ties the
    // job to the present head.
    for (const againProcess of [false, true]) {
      ext.againProcess = againProcess;
      await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    }
    expect(machine.job.phase).toBe('idle');
    expect(messages('ext:native:toast')).toContainEqual(
      expect.objectContaining({ text: 'device.cm420.otherProcessHead' }),
    );
    ext.againProcess = false;
    await writeJob();
    await ext.processManager.uploadGCode();
  });

  test('of the native side is run again by the page that has shown it, instead of the last one of a page', async () => {
    const { ext } = await connect();
    const pageUpload = () => ext.processing.uploadGCode(vi.fn(), vi.fn(), vi.fn());
    // A round waits for the start, opens the job's page with intoProcessing() and then ends the
    // job. Waiting for both states keeps the second round from taking the end of the first for its
    // own.
    const burn = async () => {
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      ext.processing.intoProcessing();
      machine.job.finish();
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS'));
    };
    await pageUpload();
    await ext.processManager.startProcess();
    await burn();
    // The extra line makes this program differ from JOB. The last check can thus tell which of the
    // two was repeated: it must be the one that the page showed last, though the page's own last
    // upload was JOB.
    const native = `${JOB}G0X1\n`;
    await phone.write('task/gcode.txt', native);
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await burn();
    await ext.processing.repeatProcess();
    await pageUpload();
    expect(machine.program?.motion).toBe(native);
  });

  test('does not begin with another head that was put in while the app was closed', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode();
    ext.dispose();
    switchTo({ module: HEADS.red });
    // By then the machine has recognised the head, and doesn't report it again.
    await sleep(2000);
    // This is a new extension object that finds a job waiting at the machine. It can refuse the
    // start only if the head for which the job was made was kept outside the first object. The
    // upload had the blue head, and red is there now.
    const { ext: next, messages } = await connect('red');
    await vi.waitFor(() => expect(next.job!.state).toMatchObject({ stage: 'BEFORE_START', taskId: 'T1' }));
    await vi.waitFor(() => expect(messages('ext:native:toast')).toHaveLength(1));
    await expect(next.job!.start()).rejects.toMatchObject({ code: 'CM420_INSTALL_PROCESS_HEAD' });
    expect(machine.job.phase).toBe('ready');
  });

  test('warns of another head if it was begun at the machine before that head was known', async () => {
    const { ext, messages } = await connect();
    await ext.processManager.uploadGCode();
    switchTo({ module: 3 });
    // The button is pressed right after the exchange, before the head has been recognised. The job
    // can't be held back from here, so the user gets one warning once the head is known, and the
    // job stays in START_PROCESS.
    machine.pressButton();
    const text = 'device.task.working device.cm420.otherProcessHead';
    await vi.waitFor(() => expect(messages('ext:native:toast')).toMatchObject([{ text }]));
    expect(ext.job!.state.stage).toBe('START_PROCESS');
  });

  test('is taken back after a restart of the app, even if the machine does not report its state at first', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode();
    ext.dispose();
    // One question about the running state is refused and the hook then removes itself. The new
    // extension has to recover from that single failure, or the waiting job would be unknown to it
    // and cancelUpload() could not take it back.
    machine.distort = (name, answer) => {
      if (!name.endsWith('/running/status')) return answer;
      machine.distort = undefined;
      throw new MachineRefusal(500, 'busy');
    };
    const { ext: next } = await connect();
    await next.job!.cancelUpload();
    expect(machine.job.phase).toBe('idle');
  });

  test('is not sent for a guessed head when that is changed while it is checked', async () => {
    const { ext } = await connect();
    const { getLaserHeadTem } = ext.apis!;
    // The exchange happens inside one of the checks, after the upload has begun with a known head.
    // As the new one is still being recognised when the check goes on, the upload has to stop and
    // not rely on the head that it saw first.
    Object.assign(ext.apis!, {
      async getLaserHeadTem() {
        switchTo({ module: 2 });
        await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('RECOGNIZE'));
        return getLaserHeadTem!();
      },
    });
    const refusal = { code: 'CM420_PROCESS_HEAD_INITIALIZING' };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('idle');
  });

  test('is run again as it was, though the next one is written and announced while it is checked', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelProcessing();
    await ext.processing.repeatProcess();
    // While the repetition is checked, the file of the next job replaces the old one and its types
    // are announced. The machine must still get JOB, so a repetition can't read its program from
    // the task folder at that late moment.
    vi.spyOn(ext.head, 'askAgain').mockImplementation(async () => {
      await phone.write('task/gcode.txt', 'next');
      ext.syncProcessingTypes([]);
    });
    await ext.processManager.uploadGCode();
    expect(machine.program?.motion).toBe(JOB);
  });

  test('is not run again with another head after a repetition that was cancelled at once', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelProcessing();
    await ext.processing.repeatProcess();
    // The repetition is cancelled in the middle of its own upload. What is known about the head of
    // the first job must survive that, otherwise the second upload would take the 40W laser for
    // the one it was made for.
    vi.spyOn(ext.delivery, 'settleLastStop').mockImplementationOnce(() => ext.processManager.cancelUpload());
    await expect(ext.processManager.uploadGCode()).rejects.toThrow();
    switchTo({ module: 3 });
    await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_BLUE_40W'));
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    await expect(ext.processManager.uploadGCode()).rejects.toMatchObject(refusal);
  });

  test('is not burnt by another head that was put in and recognised while the phone packed it', async () => {
    const { ext } = await connect();
    const pack = ext.genTaskIdApp.bind(ext);
    // Here the exchange is complete, recognition included, before the upload goes on. No check can
    // notice a head that is still unknown, so the upload must compare the head it began with to
    // the one that is there now.
    vi.spyOn(ext, 'genTaskIdApp').mockImplementationOnce(async (taskId) => {
      await pack(taskId);
      switchTo({ module: 3 });
      await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_BLUE_40W'));
    });
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('idle');
  });

  test('is not run again on a piece that the machine has measured since, and that has another thickness', async () => {
    const stored = new Map<string, unknown>();
    let { ext } = await connect('blue', stored);
    // Opening and closing the lid stands for an exchange of the piece. Both reports are awaited,
    // since a lid that opens and closes unheard would leave the extension with the old
    // measurement.
    const put = async (thickness: number) => {
      switchTo({ lidOpen: true, thickness });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
      switchTo({ lidOpen: false });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(false));
    };
    // The job is cancelled at the end so that the machine is free for the next round. When the
    // upload is refused this line isn't reached, and there is nothing to cancel.
    const runAgain = async () => {
      await ext.processing.repeatProcess();
      await ext.processManager.uploadGCode();
      await ext.processManager.cancelProcessing();
    };
    ext.setProcessThickness(3);
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelProcessing();
    await runAgain();
    // The job was made for a thickness of 3, and the photo and the measurement now find 20. From
    // here on a repetition is refused until the lid has been opened again, also after a short loss
    // of the link and after a new start that shares the stored map.
    await put(20);
    await ext.takeLocalPhoto();
    await ext.accurateMeasure();
    const refusal = { toast: { text: 'device.cm420.measuredSince' } };
    await expect(runAgain()).rejects.toMatchObject(refusal);
    // The phone was away for a moment.
    for (const connected of [false, true]) ext.updateDeviceInfo({ connected });
    await expect(runAgain()).rejects.toMatchObject(refusal);
    // The app was restarted, too.
    ext.dispose();
    ({ ext } = await connect('blue', stored));
    await expect(runAgain()).rejects.toMatchObject(refusal);
    // By then another piece may lie there.
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
    // With the clock 600 000 ms, or ten minutes, ahead, the measurement no longer counts as
    // present. The clock is put back before the last step, so the final run is allowed because of
    // the new piece and not because time has passed.
    expect(ext.camera.measuredNow).toBeUndefined();
    clock.mockRestore();
    // Nobody has measured the piece that lies there now.
    await put(3);
    await runAgain();
  });

  test('is not run again on such a piece after a restart of the app either', async () => {
    const { ext: before } = await connect();
    before.setProcessThickness(3);
    await before.processManager.uploadGCode({ autoStart: 1 });
    // The app goes away while the job is running. The new extension is given no stored map and
    // takes the job over from the machine, yet it still has to know the thickness of 3 for which
    // the job was sent.
    before.dispose();
    const { ext } = await connect();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    ext.processing.intoProcessing();
    machine.job.finish();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS'));
    // The thickness changes without the lid being opened. The photo from near measures it on the
    // way, so the repetition can compare 20 with 3.
    switchTo({ thickness: 20 });
    await ext.takeLocalPhoto();
    await ext.processing.repeatProcess();
    const refusal = { toast: { text: 'device.cm420.measuredSince' } };
    await expect(ext.processManager.uploadGCode()).rejects.toMatchObject(refusal);
  });

  test('of the inkjet head comes back out of the history as it was, and without its files none is run in its place', async () => {
    const { ext } = await connect('inkjet');
    onTestFinished(() => switchTo({ module: HEADS.blue }));
    // The result is the program as the machine has received it. Comparing this text shows which
    // job really ran, which the name of the task alone would not.
    const send = async () => {
      await ext.processManager.uploadGCode();
      await ext.processManager.cancelProcessing();
      return machine.program?.motion;
    };
    const motion = await send();
    await phone.write('task/print_gcode.zip', zipSync({ 'print_gcode.txt': strToU8(`${PRINT}G0X1\n`) }));
    expect(await send()).not.toBe(motion);
    expect(await ext.processing.copyProcessSource('T1')).toBe('T1');
    expect(await send()).toBe(motion);
    await ext.processing.copyProcessSource('T1');
    await expect(send()).rejects.toThrow('no program');
  });

  test('is not ordered when another head was put in while its file was being sent', async () => {
    const { ext } = await connect();
    const { uploadGcodeFile: send } = ext.apis!;
    // The file is on its way when the head changes, and it is still sent in full. The file alone
    // starts nothing: the order that follows it must be held back, which is why the test watches
    // uploadGcodeParameter.
    vi.spyOn(ext.apis!, 'uploadGcodeFile').mockImplementationOnce(async (request) => {
      switchTo({ module: 3 });
      await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_BLUE_40W'));
      return send!(request);
    });
    const order = vi.spyOn(apisOf(ext), 'uploadGcodeParameter');
    const refusal = { code: 'CM420_INSTALL_PROCESS_HEAD' };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(order).not.toHaveBeenCalled();
  });

  // The text of the row is both the end of the test's name and the condition: an empty one leaves
  // the frame alone, any other stops it first.
  test.each(['', ', and that was stopped'])(
    'stays on the machine after a frame that the machine has never reported%s',
    async (end) => {
      const { ext } = await connect();
      // The order of the frame gets an empty answer and never reaches the machine, so no report of
      // the frame will come. Anything the extension still plans for ending it must not hit the job
      // that is sent afterwards, which is what the wait of 3000 looks for.
      Object.assign(ext.apis!, { setWalkBorderParam: async () => ({}) });
      await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
      if (end) await ext.stopWalkBorder();
      await ext.processManager.uploadGCode();
      await new Promise((resolve) => setTimeout(resolve, 3000));
      expect(machine.job.phase).toBe('ready');
    },
  );

  test.each(['WorkReady', 'WorkPlay'])(
    'that a short power loss has ended is not taken for the next frame, reported as %s, which ends when the user leaves',
    async (mode) => {
      const { ext } = await connect();
      await ext.processManager.uploadGCode();
      // The cloud has held its link meanwhile.
      loseWork(machine);
      await ext.initDeviceInfo();
      await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
      machine.notice('/v1/platform/device/state', '', { mode });
      await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe(mode));
      await sleep(500);
      expect(ext.processManager.state.isLocalTask).toBe(false);
      await ext.endFrameAndRuns();
      expect(machine.job.phase).toBe('idle');
    },
  );

  test('that another phone has begun before the connection does not end with a frame', async () => {
    const taskId = 'of another phone';
    // The job gets its program, name and start directly at the machine, and before connect(), so
    // this extension has never sent it. stopWalkBorder() may end only a frame and must leave such
    // a job running.
    Object.assign(machine, { program: { motion: JOB } });
    machine.configs.taskId = taskId;
    machine.job.prepare({ kind: 'processing', taskId });
    machine.job.start();
    const { ext } = await connect();
    await vi.waitFor(() => expect(ext.job!.state.stage).toBe('START_PROCESS'));
    await ext.stopWalkBorder();
    expect(machine.job.phase).toBe('running');
  });

  test('that another phone begins while the machine is asked for its state does not count as idle', async () => {
    const { ext } = await connect();
    Object.assign(machine, { program: { motion: JOB } });
    machine.distort = (name, answer) => {
      if (name !== 'GET /project/running/status') return answer;
      machine.distort = undefined;
      // The copy keeps the answer as it was before the other phone's job begins. It is returned
      // only after the start was heard, so the extension gets an old answer after a newer report.
      // It must end with WorkPlay and not fall back to idle.
      const asTold = structuredClone(answer);
      machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
      machine.job.start();
      const isHeard = vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      return isHeard.then(() => asTold);
    };
    await ext.initDeviceInfo();
    expect(ext.deviceInfo.status).toEqual({ workStatus: 'WorkPlay' });
  });

  test('that was cancelled without a link, before the app knew its name, ends with the next connection', async () => {
    // connect() is not used here because the test has to lose and find the link itself. For the
    // same reason it registers its own cleanup for link, extension and machine.
    const ext = createExt();
    const link = linkApp(ext as never, machine);
    onTestFinished(() => {
      link.close();
      ext.dispose();
      machine.setSwitches({ usb: false });
      machine.job.stop();
    });
    await link.findLink();
    // Reports are swallowed while the job is sent and started, so the app does not learn under
    // which name the machine runs it. The cancel then fails for want of a link, but it must be
    // remembered and carried out at the next connection.
    const reports = vi.spyOn(machine, 'notice').mockReturnValue();
    await vi.waitFor(() => ext.processManager.uploadGCode());
    machine.pressButton();
    reports.mockRestore();
    link.loseLink();
    await expect(ext.job!.cancel()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    expect(machine.job.phase).toBe('running');
    await link.findLink();
    await vi.waitFor(() => expect(ext.job!.state.stage).toBe('CANCEL_PROCESS'));
  });

  test('whose end was not reported is neither taken for the next frame nor in the way of the next job', async () => {
    const { ext } = await connect();
    const { processManager: job } = ext;
    const endUnheard = async () => {
      await job.uploadGCode({ autoStart: 1 });
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      // The stop is carried out but its notice is suppressed, so the extension goes on believing
      // in START_PROCESS. The spy is taken off at once, since the reports of the following frame
      // and job are needed.
      const report = vi.spyOn(machine, 'notice').mockReturnValue();
      machine.job.stop();
      report.mockRestore();
    };
    await endUnheard();
    await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
    await ext.endFrameAndRuns();
    expect(machine.job.phase).toBe('idle');
    await endUnheard();
    await job.uploadGCode();
    expect(machine.job.phase).toBe('ready');
  });

  test('does not count as ended when the machine rests for a moment, whoever asks for its state then', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkPlay'));
    // The machine itself goes on working, and only the notice says Idle. The single answer from
    // getRunningStatus then says the same, yet checkIdle() must still refuse, since a short rest
    // is not the end of a job.
    machine.notice('/v1/platform/device/state', '', { mode: 'Idle' });
    await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('Idle'));
    vi.spyOn(ext.apis!, 'getRunningStatus').mockResolvedValueOnce({ state: 'Idle' } as never);
    await expect(ext.checkIdle()).rejects.toHaveProperty('toast');
    expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  });

  // The moments are spread so that the cancel meets different stages of an upload, whose answers
  // each take 100 longer. At whichever moment it comes, no job may be left at the machine, neither
  // running nor waiting for its button.
  test.each([0, 450, 1000, 1300, 1600, 2000])('is cancelled %i ms after its upload began', async (ms) => {
    const { ext } = await connect();
    switchTo({ answerDelay: 100 });
    // The catch is attached at once, because the cancel usually makes the upload reject before the
    // test awaits it. The outcome of the upload itself doesn't matter here.
    const upload = ext.processManager.uploadGCode({ autoStart: 1 }).catch((error) => error);
    await new Promise((resolve) => setTimeout(resolve, ms));
    await ext.processManager.cancelUploadGCode();
    await upload;
    expect(machine.job.isBusy || machine.job.phase === 'ready').toBe(false);
  });

  test.each([
    ['does not wait for its button', false, 'idle'],
    ['goes on, if its button was pressed,', true, 'running'],
  ])('%s when its user leaves between its arrival and its start', async (_, isPressed, phase) => {
    const { ext } = await connect();
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    let hasArrived = false;
    // The promise resolves when the last orders are done. hasArrived is set while the order of the
    // job is answered and read at the start of the next call, so the user leaves during the first
    // request after the arrival, heartbeats excepted.
    const left = new Promise<void>((resolve) => {
      machine.distort = async (name, answer) => {
        // The heartbeat may come at any moment.
        if (name === 'GET /user/ping') return answer;
        if (hasArrived) {
          machine.distort = undefined;
          if (isPressed) machine.pressButton();
          // In the row without the button this holds at once, as nothing has started. With the
          // button it waits until the app knows of the start. Leaving then has to spare the
          // running job, while a waiting one is taken back.
          await vi.waitFor(() => expect(ext.deviceInfo.currentStatus === 'START_PROCESS').toBe(isPressed));
          new LastOrders(() => false).close(ext as never, resolve);
        }
        hasArrived = name === 'PUT /project/process/parameter';
        return answer;
      };
    });
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toThrow();
    await left;
    expect(machine.job.phase).toBe(phase);
  });

  test.each([
    ['while it was sent', 0],
    ['over the last check', 1],
  ])('waits for a new tap when the phone has slept before its start, %s', async (_, later) => {
    const { ext } = await connect();
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    // The counter starts at infinity, which stays infinity when lowered. The order of the job sets
    // it to later: with 0 the phone sleeps at that very answer, with 1 the first check gives 1 and
    // the next answer gives 0. After that it is negative and never matches again.
    let left = Number.POSITIVE_INFINITY;
    machine.distort = (name, answer) => {
      if (name === 'PUT /project/process/parameter') left = later;
      if (left-- === 0) sleepPhone(20);
      return answer;
    };
    await expect(ext.processManager.uploadGCode({ autoStart: 1 })).rejects.toThrow('asleep');
    expect(machine.job.phase).toBe('ready');
    // The job was left ready at the machine and not cancelled, so a new tap needs no second
    // upload.
    await ext.processManager.start();
    expect(machine.job.phase).toBe('running');
  });

  test('has begun when its button was pressed while the phone slept before its start', async () => {
    const { ext } = await connect();
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    machine.distort = (name, answer) => {
      if (name === 'PUT /project/process/parameter') {
        // The timer lets the answer to the order go out first. The button comes before the sleep,
        // so when the phone wakes the job is already running, and the upload must count as done
        // instead of failing because of the sleep.
        setTimeout(() => {
          machine.pressButton();
          sleepPhone(20);
        });
      }
      return answer;
    };
    await ext.processManager.uploadGCode({ autoStart: 1 });
    expect(machine.job.phase).toBe('running');
  });

  test('does not begin by itself during a flame alarm, even when the phone has set its clock back', async () => {
    const { ext } = await connect();
    // This id names the machine at which the user is. A later test puts another id here for a user
    // who is at another machine.
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    const { uploadGcodeFile: send } = ext.apis!;
    vi.spyOn(ext.apis!, 'uploadGcodeFile').mockImplementationOnce(async (...args) => {
      // The clock jumps back by 60 000 ms before the flame is switched on. An alarm that is
      // compared by time with the beginning of the upload would then look older than it and be
      // ignored.
      vi.setSystemTime(Date.now() - 60_000);
      switchTo({ flame: true });
      return send!(...args);
    });
    onTestFinished(() => switchTo({ flame: false }));
    const upload = ext.processManager.uploadGCode({ autoStart: 1 });
    await expect(upload).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(machine.job.phase).toBe('idle');
  });

  test('does not begin by itself after a flame that was seen during its checks', async () => {
    const { ext } = await connect();
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    const { programs, deviceErrorManager: errors } = ext;
    const hold = programs.hold.bind(programs);
    // The flame is seen before the program is held, so it falls between the user's tap and the
    // sending. Waiting for hasFlame makes sure that the extension knows of it when the upload goes
    // on.
    vi.spyOn(programs, 'hold').mockImplementationOnce(async (...args) => {
      switchTo({ flame: true });
      await vi.waitFor(() => expect(errors.hasFlame).toBe(true));
      return hold(...args);
    });
    onTestFinished(() => switchTo({ flame: false }));
    const upload = ext.processManager.uploadGCode({ autoStart: 1 });
    await expect(upload).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(machine.job.phase).toBe('idle');
  });

  test('does not begin by itself when the lid is opened while it is being sent', async () => {
    const { ext } = await connect();
    const { processManager: job } = ext;
    // The lid opens just before the chosen request is sent. If that is the file, the job must not
    // be left at the machine and the phase is idle. If it is the order, the job has arrived but
    // must not start, and the phase is ready.
    const openLidAt = (request: 'uploadGcodeFile' | 'uploadGcodeParameter') => {
      const { [request]: send } = ext.apis!;
      vi.spyOn(ext.apis!, request).mockImplementationOnce(async (...args) => {
        switchTo({ lidOpen: true });
        return send!(...args);
      });
    };
    const refusal = { code: 'CM420_LID_OPEN' };
    openLidAt('uploadGcodeFile');
    await expect(job.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('idle');
    switchTo({ lidOpen: false });
    openLidAt('uploadGcodeParameter');
    await expect(job.uploadGCode({ autoStart: 1 })).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('ready');
    switchTo({ lidOpen: false });
    await job.start();
    await job.cancelProcessing();
    openLidAt('uploadGcodeFile');
    // With gapClose ignored, the lid may be open, so the same disturbance as in the first case now
    // ends with a running job. This shows that the refusals above come from the lid and not from
    // the exchange of requests.
    await job.uploadGCode({ autoStart: 1, ignoreKeys: ['gapClose'] });
    expect(machine.job.phase).toBe('running');
  });

  test.each([
    { name: 'does not start the one that another phone sends during its last checks', phase: 'ready' },
    { name: 'starts, though the machine calls it by an old name', phase: 'running' },
  ])('that is to start at once $name', async ({ phase }) => {
    const { ext } = await connect();
    const { uploadGcodeParameter: send } = ext.apis!;
    // The machine takes up a job called T0, and the extension must have heard that name before the
    // test goes on. What the name means depends only on the moment at which it comes.
    const rename = async () => {
      machine.job.prepare({ kind: 'processing', taskId: 'T0' });
      await vi.waitFor(() => expect(ext.status.reportedTaskId).toBe('T0'));
    };
    vi.spyOn(ext.apis!, 'uploadGcodeParameter').mockImplementationOnce(async (...args) => {
      const answer = await send!(...args);
      await vi.waitFor(() => expect(ext.status.reportedTaskId).toBe('T1'));
      // If the name changes before the order is answered, it still belongs to the job that was
      // just sent, and the start goes on. If it changes during the checks after the answer,
      // another phone has sent a job in the meantime, and that one must stay ready.
      if (phase === 'running') await rename();
      else vi.spyOn(ext.head, 'askAgain').mockImplementationOnce(rename);
      return answer;
    });
    const sent = ext.processManager.uploadGCode({ autoStart: 1 }).catch(({ message }) => message);
    expect(await sent).toBe(phase === 'running' ? true : 'the machine has another job by now');
    expect(machine.job.phase).toBe(phase);
  });

  test('does not move the head when the lid is opened after the checks of the upload', async () => {
    const { ext } = await connect();
    const { note } = ext.tasks;
    // The lid opens when the checks are over and before the head would move. The upload may still
    // succeed, since the job only waits at the machine, but the head must stay where it is.
    // apply() is needed because note was taken off its object.
    vi.spyOn(ext.tasks, 'note').mockImplementationOnce(async (...args) => {
      switchTo({ lidOpen: true });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
      return note.apply(ext.tasks, args);
    });
    const move = vi.spyOn(ext.motion, 'gotoPosition');
    await ext.processManager.uploadGCode();
    expect(move).not.toHaveBeenCalled();
    expect(machine.job.phase).toBe('ready');
  });

  test('does not burn when the lid is opened after the checks of its start', async () => {
    const { ext } = await connect();
    const { processManager: job } = ext;
    const openLidBehindChecks = () => {
      const { getLaserHeadTem: ask } = ext.apis!;
      // The question is answered first and the lid opens afterwards, so the checks have seen a
      // closed one. Start and resume must look at the lid again directly before their order. The
      // job stays ready or paused, and can go on after the lid was closed.
      vi.spyOn(ext.apis!, 'getLaserHeadTem').mockImplementationOnce(async (...args) => {
        const answer = await ask!(...args);
        switchTo({ lidOpen: true });
        await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
        return answer;
      });
    };
    const closeLid = async () => {
      switchTo({ lidOpen: false });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(false));
    };
    const refusal = { code: 'CM420_LID_OPEN' };
    await job.uploadGCode();
    openLidBehindChecks();
    await expect(job.start()).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('ready');
    await closeLid();
    await job.start();
    await job.pauseProcessing();
    openLidBehindChecks();
    await expect(job.continueProcess()).rejects.toMatchObject(refusal);
    expect(machine.job.phase).toBe('paused');
    await closeLid();
    await job.continueProcess();
    expect(machine.job.phase).toBe('running');
  });

  test('that the machine begins after its cancel is cancelled again', async () => {
    const { ext } = await connect();
    for (const orderDelay of [300, 900]) {
      switchTo({ orderDelay });
      const takesUp = vi.spyOn(machine.job, 'prepare');
      await ext.processManager.uploadGCode();
      await ext.processManager.cancelUploadGCode();
      // The machine takes the job up only after the cancel, and idle is also its phase before
      // that. Without first waiting for prepare(), the next line would pass before there was
      // anything to cancel again.
      await vi.waitFor(() => expect(takesUp).toHaveBeenCalled());
      await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
      takesUp.mockRestore();
    }
  });

  test('that a slow machine resumes only after its pause is paused again', async () => {
    const { ext } = await connect();
    const { processManager: job } = ext;
    await job.uploadGCode({ autoStart: 1 });
    await job.pauseProcessing();
    // The machine answers the resume at once but carries it out 500 later. The original is put
    // back before the pause, so the pause takes effect immediately and the old resume overtakes
    // it. The extension has to notice the job running and pause it again.
    const calls = machine.ways.calls!.new!;
    const path = 'POST /project/device/control';
    const { [path]: carryOut } = calls;
    // The spy is set after the job has started, so a call that it records is the late resume. Only
    // after that does the paused phase prove anything.
    const goesOn = vi.spyOn(machine.job, 'start');
    calls[path] = (...request) => {
      setTimeout(() => void carryOut!(...request), 500);
      return {};
    };
    await job.continueProcess();
    calls[path] = carryOut!;
    await job.pauseProcessing();
    await vi.waitFor(() => expect(goesOn).toHaveBeenCalled());
    await vi.waitFor(() => expect(machine.job.phase).toBe('paused'));
  });

  test.each(['before', 'after'])(
    'takes the place of a frame that the machine begins late, %s it got the job’s file',
    async (when) => {
      const { ext } = await connect();
      // The frame is ordered first but taken up only after this delay, while the job is already
      // being sent. It therefore appears either just before or just after the machine has the
      // file, and the extension must end it without losing its own job.
      switchTo({ orderDelay: 1300 });
      const begins = vi.spyOn(machine.job, 'prepare');
      const { uploadGcodeFile: send } = ext.apis!;
      vi.spyOn(ext.apis!, 'uploadGcodeFile').mockImplementationOnce(async (request) => {
        if (when === 'after') await send!(request);
        await vi.waitFor(() => expect(begins).toHaveBeenCalled());
        begins.mockRestore();
        await sleep(1000);
        return (when === 'before' && send!(request)) as never;
      });
      await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
      await ext.processManager.uploadGCode();
      await vi.waitFor(() => expect(machine.job.current?.kind).toBe('processing'));
      expect(ext.processManager.state.isLocalTask).toBe(true);
    },
  );

  test('that begins after its cancel does not hide a frame that is cancelled, too', async () => {
    const { ext } = await connect();
    // Both the job and the frame are cancelled before the machine has begun either. When the late
    // job turns up, ending it must not use up the extension's readiness to end the frame as well,
    // which comes still later.
    switchTo({ orderDelay: 1300 });
    const takesUp = vi.spyOn(machine.job, 'prepare');
    await ext.processManager.uploadGCode();
    await ext.processManager.cancelUploadGCode();
    await ext.frame.start('G0 X60 Y50\nG1 X80 Y50\n');
    await ext.processManager.cancelProcessing();
    const frame = expect.objectContaining({ kind: 'frame' });
    // The wait for the frame has to come before the check for idle, since the machine is idle
    // before it takes the frame up, too.
    await vi.waitFor(() => expect(takesUp).toHaveBeenCalledWith(frame), 5000);
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  });

  describe('that the machine does not name', () => {
    // A fresh database keeps jobs that were stored by other tests from being found here, as there
    // is no name by which to tell them apart. The returned function gives the former store back
    // after each test.
    beforeEach(() => {
      const store = BaseProcessManager.getTaskStore();
      BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
      switchTo({ namesNoTask: true });
      return () => {
        switchTo({ namesNoTask: false });
        BaseProcessManager.setTaskStore(store);
      };
    });

    // With isNewStart the first extension is disposed and a second one has to recognise the
    // waiting job as its own. It is returned only when its state shows the same task and
    // isLocalTask, since the tests rely on that ownership.
    async function upload({ isNewStart }: { isNewStart: boolean }) {
      const { ext } = await connect();
      await ext.processManager.uploadGCode();
      if (!isNewStart) return ext;
      ext.dispose();
      const next = await connect();
      const own = { taskId: ext.processManager.state.taskId, isLocalTask: true };
      await vi.waitFor(() => expect(next.ext.processManager.state).toMatchObject(own));
      return next.ext;
    }

    test.each([false, true])(
      'is cancelled as its phone’s own (after a new start: %s)',
      async (isNewStart) => {
        const ext = await upload({ isNewStart });
        await ext.processManager.cancelUploadGCode();
        expect(machine.job.phase).toBe('idle');
      },
    );

    test.each([false, true])('is not taken for the next one of another phone (%s)', async (isNewStart) => {
      const ext = await upload({ isNewStart });
      const reaches = (stage: string) => vi.waitFor(() => expect(ext.processManager.state.stage).toBe(stage));
      machine.job.start();
      await reaches('START_PROCESS');
      machine.job.finish();
      await reaches('FINISH_PROCESS');
      // The own job must be over at the machine, too, before the foreign one is prepared. Since
      // neither is named, only the end in between tells the extension that the next start isn't
      // its own, and its cancel must then leave that job running.
      await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
      machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
      machine.job.start();
      await reaches('START_PROCESS');
      await ext.processManager.cancelUploadGCode();
      expect(machine.job.phase).toBe('running');
    });
  });

  // Each row replaces one step of the upload by a write to the task folder. The first comes during
  // the checks and the second when the head would move, and at both moments the program must
  // already be held elsewhere.
  test.each<[string, (ext: InstanceType<typeof Ext>, write: () => Promise<void>) => unknown]>([
    ['the checks ask the machine', ({ head }, write) => vi.spyOn(head, 'askAgain').mockImplementation(write)],
    ['the head goes home', ({ motion }, write) => vi.spyOn(motion, 'gotoPosition').mockImplementation(write)],
  ])('is sent as it was when the order came, whatever is written while %s', async (_, interrupt) => {
    const { ext } = await connect();
    const write = vi.fn(() => phone.write('task/gcode.txt', 'of another machine'));
    interrupt(ext, write);
    await ext.processManager.uploadGCode();
    // If the replaced step were never reached, the next line would hold without proving anything,
    // so the test first makes sure that the file was overwritten.
    expect(write).toHaveBeenCalled();
    expect(machine.program?.motion).toBe(JOB);
  });

  test('warns of an open lid while the laser works', async () => {
    const { ext, messages } = await connect();
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkPlay'));
    switchTo({ lidOpen: true });
    await vi.waitFor(() =>
      expect(messages('ext:device:alarm')).toMatchObject([
        { code: 'LID_OPEN', level: 'warning', ignore: true },
      ]),
    );
    expect(machine.job.phase).toBe('paused');
    // A report without a value says nothing about the lid. The extension must keep true and leave
    // the warning open until a real report says that the lid is closed.
    ext.deviceCmdParsing({ url: '/v1/project/peripheral/lid', data: { state: null } });
    expect(ext.deviceInfo.lidState).toBe(true);
    expect(ext.deviceErrorManager.isShowDeviceErrorModal.value).toBe(true);
    switchTo({ lidOpen: false });
    await vi.waitFor(() => expect(ext.deviceErrorManager.isShowDeviceErrorModal.value).toBe(false));
  });

  test('that does not go on after a flame is no success, but the alarm counts as answered', async () => {
    const { ext } = await connect();
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // Both outcomes become text, so that a failure can be compared like a success and leaves no
    // rejection behind.
    const answer = () =>
      ext.continueProcessingAfterFlame().then(
        () => 'goes on',
        () => 'fails',
      );
    onTestFinished(() => switchTo({ refuses: false, flame: false }));
    switchTo({ flame: true, refuses: true });
    await vi.waitFor(() => expect(ext.deviceErrorManager.hasFlame).toBe(true));
    // The machine refuses orders at this point, but the job has been started again at the machine
    // itself. The goal is reached without an order, so the answer is a success and the alarm is
    // cleared.
    machine.job.start();
    await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkPlay'));
    expect([await answer(), ext.deviceErrorManager.hasFlame]).toEqual(['goes on', false]);
    machine.job.pause();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
    // Now the job is paused and the machine still refuses, so nothing goes on and the caller must
    // be told so. As soon as refuses is off, the same call succeeds.
    expect(await answer()).toBe('fails');
    switchTo({ refuses: false });
    expect(await answer()).toBe('goes on');
    // An order without an answer is taken back by a pause, which may come late.
    for (const name of ['resumePrint', 'pausePrint'] as const)
      vi.spyOn(apisOf(ext), name).mockRejectedValueOnce(new Error('timeout'));
    expect(await answer()).toBe('fails');
    // Both calls have lost their answer once, so the app can't tell whether the job was resumed.
    // It must end paused, even though the first attempt at the pause has failed, too.
    await vi.waitFor(() => expect(machine.job.phase).toBe('paused'));
  });

  test.each(['waits', 'is paused'])(
    'that %s is not resumed by the alarm of a flame in the job before',
    async (how) => {
      const { ext } = await connect();
      const run = async (taskId: string) => {
        // T1 is run up to its start in both rows, as the flame belongs to it. T2 either stays
        // waiting or is started as well, so the old alarm meets the next job in two different
        // states.
        machine.job.prepare({ kind: 'processing', taskId });
        await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
        if (how === 'waits' && taskId === 'T2') return;
        machine.job.start();
        await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      };
      onTestFinished(() => switchTo({ flame: false }));
      await run('T1');
      switchTo({ flame: true });
      await vi.waitFor(() => expect(ext.deviceErrorManager.hasFlame).toBe(true));
      switchTo({ flame: false });
      machine.job.stop();
      await run('T2');
      machine.job.pause();
      // The phase is read after the pause because it differs between the rows. The call must leave
      // it as it is and still clear the alarm, since that alarm has nothing to do with T2.
      const { phase } = machine.job;
      await expect(ext.continueProcessingAfterFlame()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
      expect([machine.job.phase, ext.deviceErrorManager.hasFlame]).toEqual([phase, false]);
    },
  );

  test('is not resumed by a tap that is still being checked when a flame is seen', async () => {
    const { ext } = await connect();
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    const { processManager: job, deviceErrorManager: errors } = ext;
    await job.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await job.pause();
    // The flame is seen while the tap is being checked, so the user tapped without knowing of it.
    // This tap must be dropped. The second one comes after the alarm and is carried out, although
    // the flame switch is still on.
    vi.spyOn(job, 'isForAnotherHead').mockImplementationOnce(async () => {
      switchTo({ flame: true });
      await vi.waitFor(() => expect(errors.hasFlame).toBe(true));
      return false;
    });
    onTestFinished(() => switchTo({ flame: false }));
    await expect(job.continueProcess()).rejects.toBeDefined();
    expect(machine.job.phase).toBe('paused');
    await job.continueProcess();
    expect(machine.job.phase).toBe('running');
  });

  test('that a flame has stopped does not go on through the cloud alone', async () => {
    const { ext } = await connect();
    await ext.processManager.uploadGCode({ autoStart: 1 });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    onTestFinished(() => switchTo({ flame: false }));
    switchTo({ flame: true });
    await vi.waitFor(() => expect(ext.deviceErrorManager.hasFlame).toBe(true));
    machine.job.pause();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
    leaveLan(ext, machine);
    // Both ways to go on have to be closed, the one of the alarm and the ordinary one, since the
    // app can't be near the machine without the LAN. A cancel is still allowed through the cloud,
    // as the last lines show.
    for (const goOn of [
      () => ext.continueProcessingAfterFlame(),
      () => ext.processManager.continueProcess(),
    ]) {
      await expect(goOn()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
    }
    expect(machine.job.phase).toBe('paused');
    await ext.processManager.cancelProcessing();
    expect(machine.job.phase).toBe('idle');
  });

  test('that has burnt before its pause is not resumed through the cloud alone either, though the machine names no task', async () => {
    const { ext } = await connect();
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    machine.program = { motion: JOB };
    machine.job.prepare({ kind: 'processing', taskId: '' });
    machine.job.start();
    await becomes('START_PROCESS');
    onTestFinished(() => switchTo({ flame: false }));
    switchTo({ flame: true });
    await becomes('PAUSE_PROCESS');
    machine.job.start();
    await becomes('START_PROCESS');
    leaveLan(ext, machine);
    // This pause is made by the app itself, which the next test accepts as a reason to go on
    // through the cloud. It isn't enough here, because a flame was seen earlier in the same job.
    await ext.processManager.pause();
    await expect(ext.processManager.continueProcess()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  });

  test('is resumed through the cloud alone only if this app has paused it: a flame may have done so without a report', async () => {
    const { ext } = await connect();
    const { processManager } = ext;
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    machine.program = { motion: JOB };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    machine.job.start();
    await becomes('START_PROCESS');
    leaveLan(ext, machine);
    // The first round shows what is allowed: a pause by this app can be undone through the cloud.
    await processManager.pause();
    await becomes('PAUSE_PROCESS');
    await processManager.continueProcess();
    await becomes('START_PROCESS');
    // A second tap.
    await processManager.continueProcess();
    machine.job.pause();
    await becomes('PAUSE_PROCESS');
    // Changes nothing.
    await processManager.pause();
    // The earlier own pause was used up when the job went on. Neither the second tap nor a pause
    // of a job that is already paused may turn the machine's pause into one of this app, so the
    // cause is unknown and the order is refused.
    await expect(processManager.continueProcess()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
    expect(machine.job.phase).toBe('paused');
  });

  test.each([
    { isAway: 'is lost', isTold: true },
    { isAway: 'sleeps over it beside the cloud', isTold: true },
    { isAway: 'sleeps from before its start', isTold: true },
    { isAway: 'sleeps at a frame, from before its start', isTold: true },
    { isAway: 'is started anew', isTold: true },
    { isAway: 'is lost after its own pause', isTold: false },
  ])('that a flame stops while the app $isAway warns of that (told: $isTold)', async (row) => {
    // The text in isAway is the name of the test and also steers it: the words frame, before, own
    // pause, sleeps and anew each switch a step on. Rewording a row can therefore change what it
    // tests. The first row contains none of them and simply loses and finds its link.
    const { isAway, isTold } = row;
    const start = async () => {
      const ext = createExt();
      const link = linkApp(ext as never, machine);
      await link.findLink();
      onTestFinished(() => link.close());
      return { ext, link };
    };
    let { ext, link } = await start();
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    onTestFinished(() => {
      switchTo({ flame: false });
      machine.job.stop();
    });
    // This puts the job at the machine without an upload. For the frame it is called only later,
    // while the app hears nothing, so that the job takes the place of a frame unnoticed.
    const prepare = () => {
      machine.program = { motion: JOB };
      machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    };
    const isFraming = isAway.includes('frame');
    if (isFraming) await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
    else prepare();
    const isWaiting = isAway.includes('before');
    if (!isWaiting) machine.job.start();
    await becomes(isWaiting ? 'BEFORE_START' : 'START_PROCESS');
    if (isAway.includes('own pause')) await ext.processManager.pause();
    // A sleeping app keeps its link, but the reports that arrive are dropped. deaf is false in the
    // other rows, which really lose the link instead.
    const deaf = isAway.includes('sleeps') && vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
    if (!deaf) link.loseLink();
    if (isFraming) {
      machine.job.stop();
      prepare();
    }
    if (isWaiting) machine.job.start();
    switchTo({ flame: true });
    await sleep(100);
    // There are three ways back: a new extension with a new link, the old one finding its link, or
    // the old one waking up and reading the state anew. Each of them can only see that the job is
    // paused, not why.
    if (isAway.includes('anew')) ({ ext, link } = await start());
    else if (!deaf) await link.findLink();
    else {
      deaf.mockRestore();
      await ext.initDeviceInfo();
    }
    await becomes('PAUSE_PROCESS');
    await sleep(500);
    const { deviceErrorManager: alarms } = ext;
    // A pause that nobody has explained has to be shown, since a flame may be behind it. After the
    // app's own pause the cause is known, and the list must stay empty.
    expect(alarms.errorModalList.map(({ code }) => code)).toEqual(isTold ? ['PAUSED_UNHEARD'] : []);
    machine.job.start();
    await becomes('START_PROCESS');
    expect(alarms.hasError).toBe(false);
  });

  test('of another phone is not resumed by a flame alarm that is older than this start of the app', async () => {
    // Start and pause both happen before this extension exists, so it finds a paused job and knows
    // of no flame in it. An answer to an alarm from an earlier start must not resume it.
    machine.program = { motion: JOB };
    machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
    machine.job.start();
    machine.job.pause();
    const { ext } = await connect();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS'));
    await expect(ext.continueProcessingAfterFlame()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    expect(machine.job.phase).toBe('paused');
  });

  test('is refused for what stands in its way', async () => {
    const { ext } = await connect();
    // A passed upload and a refusal both become a plain value, so the obstacles can be checked one
    // after the other.
    const refused = (options = {}) =>
      ext.processManager.uploadGCode(options).then(
        () => 'passed',
        (error) => error.code,
      );
    switchTo({ lidOpen: true });
    expect(await refused()).toBe('CM420_LID_OPEN');
    switchTo({ laserHot: true });
    // The lid is still open here. Ignoring gapClose lets it pass, so the next obstacle shows
    // itself instead of the lid, and the same is done for the pallet.
    expect(await refused({ ignoreKeys: ['gapClose'] })).toBe('CM420_LASER_TEMP_TOO_HIGH');
    switchTo({ laserHot: false, palletMissing: true });
    expect(await refused({ ignoreKeys: ['gapClose'] })).toBe('CM420_PALLET_NOT_INSTALLED');
    switchTo({ palletMissing: false, lidOpen: false });
    expect(await refused()).toBe('passed');
    // The upload before has passed and its job waits at the machine, so a second one is refused as
    // busy without any obstacle being there.
    expect(await refused()).toBe('COMMON_BUSY');
  });

  test.each([
    { part: 'lid', open: { lidOpen: true }, shut: { lidOpen: false }, code: 'CM420_LID_OPEN' },
    {
      part: 'pallet',
      open: { palletMissing: true },
      shut: { palletMissing: false },
      code: 'CM420_PALLET_NOT_INSTALLED',
    },
  ])("is refused by the last report of the $part when that can't be read again", async (row) => {
    const { ext } = await connect();
    const read = () => (row.part === 'lid' ? ext.getLidState() : ext.getPalletState());
    const { new: calls } = machine.ways.calls!;
    const name = `GET /project/peripheral/${row.part}`;
    const { [name]: ask } = calls!;
    onTestFinished(() => {
      switchTo(row.shut);
      calls![name] = ask!;
    });
    switchTo(row.open);
    // The extension reads the obstacle once while the machine still answers. From then on each
    // question fails, and the last known state has to be used for upload, resume and start.
    await read();
    calls![name] = () => {
      throw new MachineRefusal(503, 'busy');
    };
    const { processManager: manager } = ext;
    await expect(manager.uploadGCode({})).rejects.toMatchObject({ code: row.code });
    await expect(manager.continueProcess()).rejects.toMatchObject({ code: row.code });
    await expect(manager.startProcess()).rejects.toMatchObject({ code: row.code });
    // What was reported before a lost link says nothing about the present.
    ext.deviceInfo = { lidState: false, palletState: false };
    ext.onDisconnect();
    ext.connected = true;
    ext.deviceInfo = { connected: true, currentStatus: 'IDLE' };
    // The values planted before the lost link were those without an obstacle, so this refusal
    // can't come from them. After a new connection an unreadable lid or pallet counts as standing
    // in the way.
    await expect(manager.continueProcess()).rejects.toMatchObject({ code: row.code });
  });
});

test('its head does not leave the bed on the way to a frame', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  // The first frame begins at X-50, left of the bed. In the second the last line gives only Y330,
  // which is too far, while Y320 is accepted below. The whole path must be checked before the head
  // moves to its first point.
  for (const frame of ['G0X-50Y10\nG1X10Y10\n', 'G0X10Y10\nG1X10\nG1Y330\n']) {
    await expect(ext.startWalkBorder(frame)).rejects.toMatchObject({ toast: { type: 'warning' } });
  }
  expect(move).not.toHaveBeenCalled();
  await ext.startWalkBorder('G0X426Y320\nG1X10Y10\n');
  await ext.stopWalkBorder();
});

test.each<[string, (ext: InstanceType<typeof Ext>) => Promise<unknown>]>([
  ['frame', (ext) => ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n')],
  ['job', (ext) => ext.processManager.uploadGCode()],
  ['photo of the bed', (ext) => ext.setBackGroundImg()],
  ['photo from near', (ext) => ext.takeLocalPhoto()],
])("its head does not move for a %s that can't be sent through the cloud alone", async (_, begin) => {
  const { ext } = await connect();
  leaveLan(ext, machine);
  const commands: string[] = [];
  const note = ({ path }: { path: string }) => commands.push(path);
  machine.on('command', note);
  onTestFinished(() => void machine.off('command', note));
  await expect(begin(ext)).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  // Other requests may well go out during the attempt, so only the paths with /control are looked
  // at. None may be there, because the head would otherwise move for something that can't follow.
  expect(commands.filter((path) => path.includes('/control'))).toEqual([]);
});

test('a head that was just put in, and reaches less far, does not leave the bed either', async () => {
  const { ext } = await connect();
  switchTo({ module: HEADS.inkjet });
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('RECOGNIZE'));
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  // The blue head may frame up to X426 Y320, as an earlier test shows, but the same path is
  // refused here. The head is still being recognised at this point, so the extension must not go
  // on using the reach of the former one.
  await expect(ext.startWalkBorder('G0X426Y320\nG1X10Y10\n')).rejects.toMatchObject({
    toast: { type: 'warning' },
  });
  expect(move).not.toHaveBeenCalled();
});

test('a frame fails because of the lost link, and not because of the pallet', async () => {
  const { ext } = await connect();
  // After the link is lost the state of the pallet is unknown, and an unknown pallet is refused,
  // too. The lost link has to be checked first, or the user would be sent to look for a pallet.
  ext.onDisconnect();
  const toast = { text: 'device.status.please_connect_device' };
  await expect(ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n')).rejects.toMatchObject({ toast });
});

test('it frames with its aiming laser until it is stopped', async () => {
  const { ext } = await connect();
  const aims = vi.spyOn(apisOf(ext), 'weakLaser');
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  expect(machine.job.current?.kind).toBe('frame');
  // The head has been moved to X190 Y140, the first point of the path.
  expect(machine.ways.status!()).toMatchObject({ position: { x: 190, y: 140 } });
  await expect(ext.startWalkBorder('G0X1Y1')).rejects.toMatchObject({ toast: { type: 'warning' } });
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe('idle');
  // The order to switch the laser off may still be on its way when the stop has been answered,
  // hence the wait for the last call.
  await vi.waitFor(() => expect(aims.mock.lastCall).toMatchObject([{ data: { enable: false } }]));
});

test.each([
  { name: 'its frame ends, though it tells that as a running job', taskId: 'T0', phase: 'idle' },
  { name: 'the job of another phone goes on', taskId: 'of another phone', phase: 'running' },
])('ending a frame after a lost link: $name', async ({ taskId, phase }) => {
  machine.configs.taskId = 'T0';
  const { ext } = await connect();
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  ext.updateDeviceInfo({ currentStatus: 'DISCONNECT' });
  // In the simulation the same frame is running in both rows, and only this name differs. T0 is
  // the name from before, so the work counts as the extension's own frame and is ended. Another
  // name makes it look like a job of another phone, which must be left alone.
  machine.configs.taskId = taskId;
  await ext.status.renewTask('WorkPlay');
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe(phase);
});

test('a frame can be ended, though the machine reports it under the name of its last job', async () => {
  machine.configs.taskId = 'T0';
  const { ext } = await connect();
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  // The machine reports the start of a task T0 although it is framing, so by status and name it
  // looks like a running job. The extension must remember that it has begun a frame itself and
  // still end it.
  machine.notice('/v1/platform/device/process', '', { action: 'start', taskId: 'T0' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe('idle');
});

test.each([
  { end: 'is stopped', halt: () => machine.job.stop() },
  { end: 'comes to its end', halt: () => machine.job.finish() },
])('no light stays on after a frame that $end before its order is answered', async ({ halt }) => {
  const { ext } = await connect();
  const { setWalkBorderParam: order } = ext.apis!;
  vi.spyOn(ext.apis!, 'setWalkBorderParam').mockImplementationOnce(async (request) => {
    // The machine has carried out the order, but the answer is held back while the frame ends. The
    // extension thus gets the confirmation of a frame that is already over and must not leave the
    // aiming laser on because of it.
    const answer = await order!(request);
    await sleep(300);
    halt();
    await sleep(300);
    return answer as never;
  });
  // startWalkBorder() returns after the end of the frame here, so both the state and the light are
  // awaited separately.
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  await vi.waitFor(() => expect(ext.frame.isRunning).toBe(false));
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ aimingLaser: false }));
});

test.each<[string, (ext: InstanceType<typeof Ext>) => void]>([
  ['by itself', () => machine.job.finish()],
  [
    'in idleness alone',
    () => {
      // The notice of the stop is swallowed, and a plain Idle is sent by hand afterwards. That one
      // report has to be enough to recognise the end of the frame.
      const tells = vi.spyOn(machine, 'notice').mockReturnValue();
      machine.job.stop();
      tells.mockRestore();
      machine.notice('/v1/platform/device/state', '', { mode: 'Idle' });
    },
  ],
  [
    'while only the cloud is there',
    (ext) => {
      ext.onConnectStatusChange(false, true);
      machine.job.stop();
    },
  ],
  [
    "without a report, as another phone's job takes its place",
    () => {
      const tells = vi.spyOn(machine, 'notice').mockReturnValue();
      machine.job.stop();
      tells.mockRestore();
      machine.configs.taskId = 'of another phone';
      machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
    },
  ],
])('after a frame that ends %s its aiming laser is off, and the lid counts again', async (_, end) => {
  const { ext, messages } = await connect();
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ aimingLaser: true }));
  end(ext);
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ aimingLaser: false }));
  // While a frame runs, closing the lid sends no lidClosed message. One message here therefore
  // shows that the extension has really left the frame and not only switched off the light.
  switchTo({ lidOpen: true });
  switchTo({ lidOpen: false });
  await vi.waitFor(() => expect(messages('ext:cm420:lidClosed')).toHaveLength(1));
});

test.each([
  ['counts once the frame has ended', 1],
  ['counts also behind a refused job', 1, true],
  ['holds up no job that follows at once', 0],
])('a lid that was closed while it frames %s', async (_, count, isRefused = false) => {
  const { ext, messages } = await connect();
  // This stands for a job that was ordered and refused before the frame. It must not be mistaken
  // for one that follows the frame, so the lid still counts.
  if (isRefused) ext.orders.begin('job');
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  for (const lidOpen of [true, false]) {
    switchTo({ lidOpen });
    await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(lidOpen));
  }
  expect(messages('ext:cm420:lidClosed')).toEqual([]);
  // The app knows what has paused the frame.
  expect(ext.deviceErrorManager.errorModalList).toEqual([]);
  await ext.stopWalkBorder();
  if (!count) ext.orders.begin('job');
  // The message may come late after the end of a frame. The long wait also serves the row with 0,
  // where a job follows at once and a message that does come must have time to show itself.
  await sleep(9000);
  expect(messages('ext:cm420:lidClosed')).toHaveLength(count);
});

test('a lid that was closed while a job waits counts again after its cancel, as no picture could be taken before', async () => {
  const { ext, messages } = await connect();
  await writeJob();
  await ext.processManager.uploadGCode();
  for (const lidOpen of [true, false]) {
    switchTo({ lidOpen });
    await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(lidOpen));
  }
  // The message about the lid goes out while the job waits, but the picture that it asks for is
  // refused. For that reason it has to be sent a second time after the cancel, when a picture is
  // possible again.
  await expect(ext.setBackGroundImg()).rejects.toBeDefined();
  expect(messages('ext:cm420:lidClosed')).toHaveLength(1);
  await ext.processManager.cancelProcessing();
  await vi.waitFor(() => expect(messages('ext:cm420:lidClosed')).toHaveLength(2));
});

// Each row takes the user away and returns the function that brings them back. The connector is
// read before leaveLan() and assigned again later, so the test needs no new connection.
test.each<[string, (ext: InstanceType<typeof Ext>) => () => void]>([
  [
    'the user is at another machine',
    ({ appContext, instanceId }) => {
      Object.assign(appContext, { instanceId: 'LR310:1' });
      return () => Object.assign(appContext, { instanceId });
    },
  ],
  [
    'the phone is out of the LAN',
    (ext) => {
      const { connector } = ext;
      leaveLan(ext as never, machine);
      return () => Object.assign(ext, { connector });
    },
  ],
])('a lid that was closed while %s counts again afterwards', async (_, leave) => {
  const { ext, messages } = await connect();
  const comeBack = leave(ext);
  ext.updateDeviceInfo({ lidState: true });
  ext.updateDeviceInfo({ lidState: false });
  // One message comes at once, although nobody can use it. The wait makes sure that no second one
  // follows before the user has come back.
  await sleep(9000);
  expect(messages('ext:cm420:lidClosed')).toHaveLength(1);
  comeBack();
  await sleep(9000);
  expect(messages('ext:cm420:lidClosed')).toHaveLength(2);
});

test('between the rounds of a frame its aiming laser stays on', async () => {
  const { ext } = await connect();
  await ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n');
  await vi.waitFor(() => expect(machine.ways.status!()).toMatchObject({ aimingLaser: true }));
  // The spy is set only when the laser is already on, so the orders that began the frame are not
  // among its calls.
  const aims = vi.spyOn(apisOf(ext), 'weakLaser');
  // Between two rounds the machine reports an end and then that it is ready. The first looks like
  // the end of the frame, but isWalkBorder has to stay true and no order to switch the laser off
  // may go out.
  for (const mode of ['finish', 'WorkReady']) machine.notice('/v1/platform/device/state', '', { mode });
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkReady'));
  await sleep(100);
  expect(aims).not.toHaveBeenCalledWith({ data: { enable: false } });
  expect(ext.isWalkBorder).toBe(true);
  await ext.stopWalkBorder();
});

test('the native screens are told of lid, ink and alarms', async () => {
  const { ext, messages } = await connect('inkjet');
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const ink = () => messages('ext:cm420:printerInfo').at(-1)?.printerInfo;
  await vi.waitFor(() => expect(ink()).toMatchObject({ status: 'CONNECTED', mInkQuantity: 64 }));
  switchTo({ lidOpen: true });
  switchTo({ lidOpen: false });
  await vi.waitFor(() => expect(messages('ext:cm420:lidClosed')).toHaveLength(1));
  switchTo({ cartridgeMissing: true });
  // Without a cartridge the amounts must be emptied. If the old ones stayed, the screens would go
  // on showing the ink of a cartridge that isn't there.
  await vi.waitFor(() => expect(ink()).toMatchObject({ tonerInstalled: false, cInkQuantity: undefined }));
  switchTo({ cartridgeMissing: false });
  await vi.waitFor(() => expect(ink()).toMatchObject({ tonerInstalled: true, mInkQuantity: 64 }));
  switchTo({ flame: true });
  await vi.waitFor(() =>
    expect(messages('ext:device:alarm')).toMatchObject([
      {
        code: 'FIRE_RECOGNITION',
        title: 'device_cm420_flame_two_level_title',
        useNativeI18n: true,
        level: 'error',
      },
    ]),
  );
  // The cleanup of connect() does not know this switch, so the flame is put out here for the tests
  // that follow.
  switchTo({ flame: false });
});

test('the calibration of its head is fetched once, and a missing one is no failure', async () => {
  const { ext } = await connect();
  expect(await readDeviceCalibMd5(ext, 'NEVER')).toBeNull();
  const fetched = vi.spyOn(apisOf(ext), 'downLoadConfig');
  // Forgetting the calibration makes the next load look for it again. The first load may fetch it,
  // while the second has to find it on the phone.
  await invalidateCameraCalibration(ext);
  const record = { maxZVDistance: 31.5, touch_offset_x: 12.5 };
  expect(await loadHeadCalibration(ext)).toMatchObject(record);
  await invalidateCameraCalibration(ext);
  fetched.mockClear();
  expect(await loadHeadCalibration(ext)).toMatchObject(record);
  // The files of its cameras were fetched in advance when the machine was connected.
  const files = JSON.stringify(fetched.mock.calls).match(/BLUE10SIM\/(?!global|local)[^"]+/g);
  expect(files).toEqual(['BLUE10SIM/calib_md5.json']);
});

test('a head calibration that a full phone only claims to have written is fetched again, and no older one counts', async () => {
  const { ext } = await connect();
  let calib = 'older';
  // The function reads calib at each call, so changing the variable changes the answers from then
  // on.
  vi.spyOn(apisOf(ext), 'downLoadConfig').mockImplementation(async () => ({ calib }) as never);
  const load = async () => {
    await invalidateCameraCalibration(ext);
    return loadHeadCalibration(ext);
  };
  await load();
  calib = 'newer';
  const { writeData } = ext.fileHelper;
  // Writing calib.json claims success without doing anything, and other files are written
  // normally. The digest can therefore be the new one beside the old calibration. The last load
  // must notice that and return 'newer', not the older file.
  vi.spyOn(ext.fileHelper, 'writeData').mockImplementation(
    async (path, data) => /\/calib\.json/.test(path) || writeData(path, data),
  );
  await load();
  expect(await load()).toEqual({ calib: 'newer' });
});

test.each(['calib_md5.json', 'global_calib.json'])(
  'a head that is exchanged while its %s is being fetched leaves nothing of that to the next head',
  async (file) => {
    const { ext } = await connect();
    const mount = (sn: string) => {
      ext.updateDeviceInfo({ laserHeadInfo: { type: 'LASER_BLUE_20W', sn } });
      return invalidateCameraCalibration(ext);
    };
    let isExchanged = false;
    // Each answer carries the serial number for which it was asked. If the head is exchanged
    // during the fetch, the answer for FIRST arrives when NEXT is already mounted, and its content
    // would give it away if it were stored for the wrong head.
    vi.spyOn(apisOf(ext), 'downLoadConfig').mockImplementation(async (request) => {
      const [sn, part] = String(request!.params!.filename).split('/');
      if (part === file && !isExchanged) await mount('NEXT');
      isExchanged ||= part === file;
      return { calib: sn } as never;
    });
    await mount('FIRST');
    await isCameraCalibrated(ext);
    await loadHeadCalibration(ext);
    const photos = () => ext.fileHelper.read2JSON(photoPath(ext, 'globalCalib'));
    // NEXT is checked first because it is mounted already. Going back to FIRST then shows that its
    // interrupted fetch has left nothing wrong for its own return either.
    for (const sn of ['NEXT', 'FIRST']) {
      if (ext.deviceInfo.laserHeadInfo?.sn !== sn) await mount(sn);
      expect(await isCameraCalibrated(ext)).toBe(true);
      expect([await loadHeadCalibration(ext), await photos()]).toEqual([{ calib: sn }, { calib: sn }]);
    }
  },
);

test('it measures the material and frees its Z axis', async () => {
  const { ext } = await connect();
  // The thickness is the maxZVDistance of the head's calibration less the measured distance: 31.5
  // - 28.5 = 3.
  const result = { code: 0, distance: 28.5, thickness: 3, diagnosis: { variant: 'ok', code: 0 } };
  expect(await ext.accurateMeasure({ x: 50, y: 60 })).toEqual(result);
  expect(ext.deviceInfo.thickness).toBe(3);
  switchTo({ thickness: 3.2 });
  expect(await ext.accurateMeasure({ x: 50, y: 60 })).toMatchObject({ thickness: 3.2 });
  // So far below the bed there is nothing to be found.
  vi.spyOn(ext.motion, 'doMeasureDistance').mockResolvedValueOnce({ code: 0, distance: 255 });
  // A distance of 255 is a failed measurement, though the machine reports code 0 for it. The
  // thickness of 3.2 from before stays, as nothing new is known.
  expect(await ext.accurateMeasure({ x: 50, y: 60 })).toMatchObject({ code: -1 });
  expect(ext.deviceInfo.thickness).toBe(3.2);
  // With this thickness, photos of the bare bed would show everything in the wrong place.
  switchTo({ thickness: 0 });
  await ext.accurateMeasure({ x: 50, y: 60 });
  // An empty bed is a valid result, unlike the failure above, so the former value has to be
  // dropped here.
  expect(ext.deviceInfo.thickness).toBeUndefined();
  switchTo({ zAxisStuck: true });
  expect(await ext.selfRepairZAxis()).toMatchObject({ diagnosis: { variant: 'nozzle', code: 100_002 } });
  switchTo({ zAxisStuck: false });
});

test('it measures with the calibration that the computer has made for its head since the last time', async () => {
  const { ext } = await connect();
  expect(await ext.accurateMeasure()).toMatchObject({ thickness: 3 });
  // The digest has changed, so the calibration is fetched again and its limit is 30.5 instead of
  // 31.5. With the same distance of 28.5 the result is 2 and no longer 3.
  const fetched = vi.spyOn(apisOf(ext), 'downLoadConfig').mockImplementation(async (request) => {
    const isDigest = String(request!.params!.filename).endsWith('calib_md5.json');
    return (isDigest ? { calib: 'newer' } : { maxZVDistance: 30.5 }) as never;
  });
  expect(await ext.accurateMeasure()).toMatchObject({ thickness: 2 });
  // The link comes back just then.
  fetched.mockImplementation(async () => {
    await invalidateCameraCalibration(ext);
    throw new Error('no answer');
  });
  // The cached calibration is forgotten and then can't be fetched. The result must still be 2, so
  // the one fetched last is kept on the phone and used, and not the one from before it.
  expect(await ext.accurateMeasure()).toMatchObject({ thickness: 2 });
});

test('a measurement that is cancelled at its last question answers no thickness', async () => {
  const { ext } = await connect();
  // The cancel comes while the calibration is fetched, and the answer is still delivered in good
  // order. The measurement has to look at the cancel after that answer, or it would set a
  // thickness that nobody waits for.
  vi.spyOn(apisOf(ext), 'downLoadConfig').mockImplementation(async () => {
    ext.cancelActiveOperation();
    return { maxZVDistance: 30.5 } as never;
  });
  await expect(ext.accurateMeasure()).rejects.toThrow('aborted');
  expect(ext.deviceInfo.thickness).toBeUndefined();
});

test.each([
  { name: 'a measurement', begin: (ext: InstanceType<typeof Ext>) => ext.accurateMeasure() },
  { name: 'a photo from near', begin: (ext: InstanceType<typeof Ext>) => ext.takeLocalPhoto({ x: 9, y: 9 }) },
  {
    name: 'a move after a job whose end was not reported',
    begin: (ext: InstanceType<typeof Ext>) => {
      ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
      return ext.gotoPosition({ x: 9, y: 9, z: 0 });
    },
  },
])('$name does not move the head when the phone has slept during its checks', async ({ begin }) => {
  const { ext } = await connect();
  const goto = vi.spyOn(ext.motion, 'gotoPosition');
  const { getRunningStatus: ask } = ext.apis!;
  // The question goes out and then the phone sleeps, so the answer is old by the time it is used.
  // All three actions must give up after that and not trust it. The spy sits on ext.motion, which
  // is where the head would really be moved.
  vi.spyOn(ext.apis!, 'getRunningStatus').mockImplementationOnce((request) => {
    const answer = ask!(request);
    sleepPhone(20);
    return answer as never;
  });
  await expect(begin(ext)).rejects.toThrow('asleep');
  expect(goto).not.toHaveBeenCalled();
});

test('a move after a job whose end was not reported does not begin once the machine is left', async () => {
  const { ext } = await connect();
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  const goto = vi.spyOn(ext.motion, 'gotoPosition');
  const { getRunningStatus: ask } = ext.apis!;
  // The user leaves the machine while it is still being asked whether the old job has ended. The
  // answer would allow the move, so the extension must check again after it that the machine is
  // still in use.
  vi.spyOn(ext.apis!, 'getRunningStatus').mockImplementationOnce((request) => {
    ext.onInactivate();
    return ask!(request) as never;
  });
  await expect(ext.gotoPosition({ x: 9, y: 9, z: 0 })).rejects.toBeDefined();
  expect(goto).not.toHaveBeenCalled();
});

test.each([
  { name: 'measures with', begin: (ext: InstanceType<typeof Ext>) => ext.accurateMeasure(), deepest: 0 },
  {
    name: 'works its Z axis free with',
    begin: (ext: InstanceType<typeof Ext>) => ext.selfRepairZAxis(),
    deepest: 20,
  },
])('it $name a new head once the machine knows which one that is', async ({ begin, deepest }) => {
  const { ext } = await connect();
  const goto = vi.spyOn(ext.motion, 'gotoPosition');
  switchTo({ module: HEADS.inkjet, inkCapOn: true });
  onTestFinished(() => switchTo({ inkCapOn: false }));
  // The action begins while the machine still recognises the head, so the extension has to wait
  // for the result before it chooses its depths.
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('RECOGNIZE'));
  expect(await begin(ext)).toMatchObject({ thickness: 3 });
  // This is the largest z among the moves. Measuring lowers the head nowhere by such a move, while
  // freeing the axis goes down to 20 with the inkjet head.
  expect(Math.max(...goto.mock.calls.map(([{ z }]) => z))).toBe(deepest);
});

test('a head that the machine does not name is lowered no further than the inkjet head', async () => {
  const { ext } = await connect('inkjet');
  const goto = vi.spyOn(ext.motion, 'gotoPosition');
  vi.spyOn(apisOf(ext), 'getLaserHeadInfo').mockRejectedValue(new Error('no answer'));
  // After this the extension knows no head, since each question fails. It then has to keep to 20,
  // the depth that the test before expects for the inkjet head, and not assume one that may go
  // deeper.
  await ext.head.renew();
  await ext.selfRepairZAxis();
  expect(Math.max(...goto.mock.calls.map(([{ z }]) => z))).toBe(20);
});

test.each(['getPrinterCapStatus', 'downLoadConfig'] as const)(
  'material is not measured when the machine does not answer: %s',
  async (question) => {
    const { ext } = await connect('inkjet');
    await invalidateCameraCalibration(ext);
    vi.spyOn(apisOf(ext), question).mockRejectedValue(new Error('the link is gone'));
    // No file counts as present on the phone, so a calibration that was fetched earlier can't
    // stand in for the missing answer. After the spies are removed the same measurement must
    // succeed, which shows that the failure has left nothing behind.
    vi.spyOn(ext.fileHelper, 'exists').mockResolvedValue(false);
    await expect(ext.accurateMeasure()).rejects.toThrow();
    expect(ext.deviceInfo.thickness).toBeUndefined();
    vi.restoreAllMocks();
    await ext.accurateMeasure();
    expect(ext.deviceInfo.thickness).toBeGreaterThan(0);
  },
);

test('a cap does not count as on when the machine does not mention it', async () => {
  const { ext } = await connect('inkjet');
  const calls = machine.ways.calls!.new!;
  const path = 'GET /project/inkjet/cap-status';
  const { [path]: tell } = calls;
  onTestFinished(() => void Object.assign(calls, { [path]: tell }));
  // The machine answers, but without a state of the cap. That must end in an error about the cap
  // and not in a measurement based on a guess. The original answer is put back in the cleanup, as
  // the machine is shared.
  calls[path] = () => ({ status: null });
  await expect(ext.accurateMeasure()).rejects.toThrow('cap');
  expect(ext.deviceInfo.thickness).toBeUndefined();
});

describe('its cameras', () => {
  /** How bright the picture is at a place of the bed, which begins at the picture's top left. */
  async function brightnessAt(
    { diskPath, x = 0, y = 0 }: { diskPath: string; x?: number; y?: number },
    scale: number,
  ) {
    const { width, data } = await decodePng(await readFile(phone.onDisk(diskPath)));
    // The place is shifted by the corner of the picture, scaled to pixels and turned into an index
    // with three bytes per pixel, of which the first is read. For a photo that begins at 150, 90
    // with scale 10, the place 200, 150 is column 500 in row 600.
    return (atX: number, atY: number) =>
      data[(Math.round((atY - y) * scale) * width + Math.round((atX - x) * scale)) * 3]!;
  }

  async function burn(ext: InstanceType<typeof Ext>) {
    await phone.write('task/gcode.txt', JOB);
    await ext.processManager.uploadGCode({ autoStart: 1 });
    machine.job.finish();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  }

  test('show a burnt mark where it lies in the design, however thick the material is', async () => {
    const { ext, messages } = await connect();
    await burn(ext);
    ext.setProcessThickness(3);
    const far = await brightnessAt({ diskPath: (await ext.setBackGroundImg())! }, 5);
    // Three places lie on the burnt mark and must be darker than 100, and the fourth lies just
    // beside it. The fourth matters as much as the others, since a picture that is dark all over
    // would otherwise pass.
    expect([far(200, 150), far(209, 150), far(200, 141), far(212, 153)].map((level) => level < 100)).toEqual([
      true,
      true,
      true,
      false,
    ]);

    const area = { x: 150, y: 90, width: 100, height: 130 };
    const photo = (await ext.fetchMultiple(area))!;
    expect(photo).toMatchObject(area);
    const near = await brightnessAt(photo, 10);
    expect(
      [near(200, 150), near(191, 150), near(200, 159), near(195, 145)].map((level) => level < 100),
    ).toEqual([true, true, true, false]);
    const percents = messages('ext:cm420:cameraCaptureProgress').map(({ percent }) => percent);
    // The progress goes up in four steps of 22.5, cut to whole numbers, and ends at 90 while the
    // picture is still being put together.
    expect(percents).toEqual([0, 22, 45, 67, 90]);
  });

  test('give no picture of another day for a new thickness', async () => {
    const { ext } = await connect();
    const path = await ext.setBackGroundImg();
    expect(await ext.correctBgImgWithThickness(3)).toBe(path);
    // utimes() takes seconds, hence the division by 1000, and 86 400 of them are one day. Only the
    // file of the original photo is made older, so its age alone has to prevent the correction.
    const yesterday = Date.now() / 1000 - 86_400;
    await utimes(phone.onDisk(photoPath(ext, 'globalSrc')), yesterday, yesterday);
    expect(await ext.correctBgImgWithThickness(3)).toBeUndefined();
  });

  test('show no older picture when a full phone only claims to have written the new one', async () => {
    const { ext } = await connect();
    await ext.takeLocalPhoto();
    // The first photo is still on the phone, and each write now claims success without changing
    // it. Returning that path would show the old picture as a new one, so the second call has to
    // fail.
    const write = vi.spyOn(ext.fileHelper, 'writeData').mockResolvedValue(true);
    onTestFinished(() => write.mockRestore());
    await expect(ext.takeLocalPhoto()).rejects.toThrow('code=-1');
  });

  test('show the bed for the thickness that was given last', async () => {
    const { ext } = await connect();
    const path = (await ext.setBackGroundImg())!;
    const picture = () => readFile(phone.onDisk(path), 'base64');
    await ext.correctBgImgWithThickness(3);
    const expected = await picture();
    const { correctImageGVCameraSync: correct } = kitOf(ext);
    const kit = vi.spyOn(kitOf(ext) as Required<CameraKit>, 'correctImageGVCameraSync');
    onTestFinished(() => kit.mockRestore());
    // The correction for 5 is slowed down by 1500 and a look for a file by 50, so the two calls
    // could overtake each other. The order of the requests must decide and not that of their ends:
    // the picture has to be the one for 3.
    kit.mockImplementationOnce((options) => sleep(1500).then(() => correct!(options)));
    const { fileHelper } = ext;
    const findFile = fileHelper.statFile.bind(fileHelper);
    const late = vi.spyOn(fileHelper, 'statFile');
    onTestFinished(() => late.mockRestore());
    late.mockImplementationOnce((file) => sleep(50).then(() => findFile(file)));
    await Promise.all([5, 3].map((thickness) => ext.correctBgImgWithThickness(thickness)));
    // The comparison is reduced to true or false, so a failure does not print two whole pictures
    // in base64.
    expect((await picture()) === expected).toBe(true);
  });

  test('photograph the lower edge of the bed, and do so again', async () => {
    const { ext } = await connect();
    await ext.fetchMultiple({ x: 100, y: 262, width: 200, height: 77 });
    // Without a place of its own, the refresh has to return to that of the last photo. x stays at
    // 100, while y comes out as 258.5 and not as the 262 that was asked for.
    const again = await ext.takeLocalPhoto(undefined, { isRefresh: true });
    expect(again).toMatchObject({ x: 100, y: 258.5 });
  });

  test('measure the material of the next user again', async () => {
    const { ext } = await connect();
    await ext.takeLocalPhoto();
    // The first photo has measured a thickness of 3. Once the job is forgotten, that value belongs
    // to a former user and must not be kept for the next photo.
    ext.job!.forget();
    switchTo({ thickness: 8 });
    await ext.takeLocalPhoto();
    expect(ext.deviceInfo.thickness).toBe(8);
  });

  test('measure the next piece again, unless the user has entered its thickness', async () => {
    const { ext } = await connect();
    const exchange = async (thickness: number) => {
      switchTo({ lidOpen: true, thickness });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
      switchTo({ lidOpen: false });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(false));
      await ext.takeLocalPhoto();
      return ext.deviceInfo.thickness;
    };
    const { doMeasureDistance } = ext.motion;
    // The distance is measured properly, but the lid opens before it is used. The photo has to
    // fail because of the lid, or a value for a piece that is just being moved would be stored.
    vi.spyOn(ext.motion, 'doMeasureDistance').mockImplementationOnce(async (signal) => {
      const distance = await doMeasureDistance.call(ext.motion, signal);
      // Meanwhile the user sees that the material lies askew.
      switchTo({ lidOpen: true });
      await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
      return distance;
    });
    await expect(ext.takeLocalPhoto()).rejects.toThrow('lid');
    expect(await exchange(20)).toBe(20);
    // Nothing lies where it was measured.
    expect(await exchange(0)).toBe(20);
    switchTo({ thickness: 6 });
    await ext.accurateMeasure();
    // The value was measured and not entered by the user, so it gives way to 9.04 when the next
    // piece is put in.
    expect(await exchange(9.04)).toBe(9.04);
    // Given back by the box of the native screens.
    ext.setProcessThickness(9);
    // The box has returned 9 for a measured 9.04, which is only the rounded value and no entry by
    // the user. The next piece is therefore measured again and gives 4.
    expect(await exchange(4)).toBe(4);
    ext.setProcessThickness(5);
    // 5 differs from the measured 4, so it counts as entered by the user. It must stay, although
    // the piece that lies there now is 8 thick.
    expect(await exchange(8)).toBe(5);
  });

  test('show everything in its place when the computer has calibrated them meanwhile', async () => {
    const { ext } = await connect();
    await ext.setBackGroundImg();
    const fetch = vi.spyOn(apisOf(ext), 'downLoadConfig');
    const calibration = () => ext.fileHelper.read2JSON(photoPath(ext, 'globalCalib'));
    // The added field changes no measure but makes the new calibration recognisable when it is
    // read back from the phone.
    const renewed = { ...((await calibration()) as object), by: 'the computer' };
    const photograph = async () => {
      expect(await ext.setBackGroundImg()).toBeDefined();
      expect(await calibration()).toEqual(renewed);
    };
    fetch.mockResolvedValue(renewed);
    await photograph();
    fetch.mockRejectedValue(new Error('no answer'));
    await photograph();
    // This answer is cut off in the middle and can't be parsed. Like the missing answer before, it
    // must neither stop the photo nor replace the good calibration on the phone.
    fetch.mockResolvedValue('{ "half of');
    await photograph();
  });

  test.each([
    ['fails to correct', { code: -2, msg: 'blurred' }, 'code=-2'],
    ['has no room for', { code: 0 }, 'has not written'],
  ])('show no area if the kit %s a part of it', async (_, answer, failure) => {
    const { ext } = await connect();
    ext.setProcessThickness(3);
    const { correctImageGVCameraSync: correct } = kitOf(ext);
    const kit = vi.spyOn(kitOf(ext) as Required<CameraKit>, 'correctImageGVCameraSync');
    onTestFinished(() => kit.mockRestore());
    // The area needs more than one part. The first is corrected as usual and the second gets the
    // answer of the row, so an area with one good part must still fail as a whole. Code 0 isn't
    // enough either if the file was not written.
    kit.mockImplementationOnce(correct!).mockResolvedValueOnce(answer);
    await expect(ext.fetchMultiple({ x: 100, y: 90, width: 200, height: 100 })).rejects.toThrow(failure);
  });

  test.each([
    [
      'copied a part',
      (ext: InstanceType<typeof Ext>) => vi.spyOn(ext.fileHelper, 'copy').mockResolvedValueOnce(true),
    ],
    [
      'joined the parts',
      (ext: InstanceType<typeof Ext>) =>
        vi.spyOn(kitOf(ext) as Required<CameraKit>, 'nearCamStitchSync').mockResolvedValue({ code: 0 }),
    ],
  ])('show no area if a full phone only claims to have %s', async (_, claim) => {
    const { ext } = await connect();
    ext.setProcessThickness(3);
    const area = { x: 100, y: 90, width: 200, height: 130 };
    // The first run succeeds and leaves its parts and the joined picture on the phone. The second
    // one must not take these older files for its own when a copy or the joining only claims to
    // have worked.
    await ext.fetchMultiple(area);
    const claimed = claim(ext);
    onTestFinished(() => claimed.mockRestore());
    await expect(ext.fetchMultiple(area)).rejects.toThrow();
  });

  test('say which ring is covered', async () => {
    const { ext, messages } = await connect();
    switchTo({ ringCovered: true });
    await expect(ext.setBackGroundImg()).rejects.toMatchObject({ name: 'CameraCorrectError', code: -503 });
    // Besides the error the native screens get the position of the covered ring, so that the user
    // can be shown where to look.
    expect(messages('ext:cm420:ringDetectHint')).toMatchObject([{ positions: [1] }]);
  });
});
