/*
 * Runs the extensions of the LR310 and the LR350 against simulated machines, and compares what the
 * app shows with what the machine does. `connect` links a new extension to a machine that all
 * tests share, and registers the clean-up of its link, switches and job. Other changes to the
 * machine, as to `distort`, `configs` or `ways`, last into later tests unless a test puts them
 * back. Faults come from either side: the machine refuses, distorts or withholds an answer, or a
 * spy stands in for one question of the extension.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { readCloudCopy } from '@/exts/LR310/wire/answers';
import { Ext as Lr350Ext } from '@/exts/LR350';
import { sleepPhone, startFastClock } from './fast-clock';
import { beginRest, leaveLan, linkApp, loseWork } from './join-extension';
import type { Report } from './machine';
import { rename } from './operations';
import { MachineRefusal } from './request';
import { createSabloOnPhone, JOB } from './sablo-phone';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

// The laser warms up for so long because on a busy computer a cancel takes a while, too, and has to come before its end.
const machines = await startTestMachines({ job: 60_000, frame: 60_000, heat: 2000, done: 20 });
// Vitest calls the returned function after each test. Until then every key of the storage reads as
// 'true', and whatever is stored is dropped.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  return () => vi.unstubAllGlobals();
});

/**
 * The cast hides that a code without a machine gives undefined, so a new code has to be among the
 * started machines first.
 */
const machineOf = (code: string) =>
  machines.list.find(({ model }) => model.deviceCode === code) as SimulatedMachine;

/**
 * Each call makes an extension on a phone of its own, so a second call within a test stands for
 * another phone at the same machine, or for the app after a restart. It resolves once the link is
 * found. The extension is not disposed here: a test that plays a restart does that itself.
 */
async function connect(code = 'QB7', Model: typeof Lr310Ext = Lr310Ext) {
  const machine = machineOf(code);
  const { ext, phone } = createSabloOnPhone(Model);
  // The spy passes each message on. It is set before the link, so that it also sees what is told
  // while the app connects.
  const told = vi.spyOn(ext, 'emitExtMsg');
  const link = linkApp(ext, machine);
  await link.findLink();
  // The link goes first, so that this app does not follow the clean-up of the machine. The wait at
  // the end keeps connections of this test out of the next one. The switch `silent` is not reset
  // here: a test that sets it has to clear it, or the machine answers nobody any more.
  onTestFinished(async () => {
    link.close();
    machine.setSwitches({ lidOpen: false, keyInserted: true, emergencyStop: false, usb: false });
    machine.setSwitches({ refuses: false, answerDelay: 0 });
    machine.setSwitches({ homeSwitchStuck: false, focusButton: false, flame: false, moved: false } as object);
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // The empty array adds nothing to the result of flatMap, so just the states of the origin
  // remain, in the order in which they were told.
  const origins = () =>
    told.mock.calls.flatMap(([type, payload]) =>
      type === 'ext:lr310:originInitStatus' ? (payload as { state: string }).state : [],
    );
  return { ext, machine, phone, told, origins, link };
}

/** The machine works on the job of another phone. */
function beginOthers(machine: SimulatedMachine): void {
  // The configs and the job name the same task, an id that no upload in these tests uses. So the
  // app can't take the job for its own.
  machine.configs.taskId = 'others';
  machine.program = { motion: JOB };
  machine.job.prepare({ kind: 'processing', taskId: 'others' });
  machine.job.start();
}

/** Changes something after the machine has answered with the state of its parts, but before the app gets the answer. */
function behindNextLook({ deviceCommandPort }: Lr310Ext, change: () => Promise<void>): void {
  // The original is taken before the spy replaces it, and is called without its object. Just the
  // next question is held up; later ones reach the original again.
  const { getPeripheralStatus: ask } = deviceCommandPort;
  vi.spyOn(deviceCommandPort, 'getPeripheralStatus').mockImplementationOnce(async () => {
    const answer = await ask();
    await change();
    return answer;
  });
}

// Both models go through the same steps. They differ in `irPreheat`, which the LR350 neither lists
// among its settings nor lets anybody set.
test.each([
  { code: 'QB7', Model: Lr310Ext, hasInfrared: true },
  { code: 'LR350', Model: Lr350Ext, hasInfrared: false },
])('a $code reports what it is, and accepts its switches', async ({ code, Model, hasInfrared }) => {
  const { ext, machine } = await connect(code, Model as typeof Lr310Ext);
  expect(ext.instanceId).toBe(`${code}:${machine.model.sn}`);
  expect(ext.deviceInfo).toMatchObject({
    power: [10, 2],
    currentStatus: 'IDLE',
    workTime: 1.5,
    connected: true,
  });
  expect('irPreheat' in (await ext.deviceSettings.getSettings())).toBe(hasInfrared);
  const warm = ext.deviceSettings.setSwitch('irPreheat', true);
  if (hasInfrared) await warm;
  else await expect(warm).rejects.toMatchObject({ code: 'LR310_CAPABILITY_NOT_SUPPORTED' });

  await ext.deviceSettings.setSwitch('stopMove', false);
  expect(machine.configs.workingMode).toBe('HANDLE');
  machine.configs.flameAlarm = false;
  await ext.openFlameAlarm();
  expect(machine.configs.flameAlarm).toBe(true);
  // From here on the machine refuses commands. The refused switch has changed nothing in it, so
  // the app must still show HANDLE at the end, and not the mode that was asked for.
  machine.setSwitches({ refuses: true });
  await expect(ext.deviceSettings.setSwitch('stopMove', true)).rejects.toMatchObject({
    code: 'LR310_SET_CONFIG_FAILED',
  });
  expect(ext.deviceInfo.workingMode).toBe('HANDLE');
});

test("keeps a switch at the user's last choice, however late the machine reports its state for the choice before", async () => {
  const { ext, machine } = await connect();
  const { deviceCommandPort: port, deviceSettings } = ext;
  const { getMachineStatus: ask } = port;
  // The first question for the state is asked 300 ms late, while later ones go through at once. So
  // the choice of `false` is confirmed at a time when `true` was already chosen, and must not
  // bring the old value back.
  vi.spyOn(port, 'getMachineStatus').mockImplementationOnce(() => sleep(300).then(ask));
  await Promise.all([
    deviceSettings.setSwitch('flameAlarm', false),
    deviceSettings.setSwitch('flameAlarm', true),
  ]);
  expect([machine.configs.flameAlarm, ext.deviceInfo.flameAlarm]).toEqual([true, true]);
});

test('a job goes on undisturbed and stays shown, though its machine once reports to be idle', async () => {
  const { ext, machine } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', autoStart: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  onTestFinished(startFastClock(10));
  // Makes one answer say IDLE while the job runs on. It is set anew before each step below, as it
  // is used up by the first question.
  const rest = () =>
    vi.spyOn(ext.deviceCommandPort, 'getMachineStatus').mockResolvedValueOnce({ mode: 'IDLE' });
  // Collects just the updates that carry a status. The Set below folds repeats together, so even a
  // short IDLE in between would appear as an entry of its own.
  const shown: unknown[] = [];
  ext.on('UPDATE_DEVICE_INFO', (_, news) => news?.currentStatus && shown.push(news.currentStatus));
  rest();
  await expect(ext.factoryReset.resetFactory()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  rest();
  await ext.events.onTransportChange();
  expect([machine.job.phase, ...new Set(shown)]).toEqual(['running', 'START_PROCESS']);
});

test('a job whose machine reports none of its steps is shown, and can be cancelled', async () => {
  const machine = machineOf('QB7');
  // The job starts before the app is linked, so the app misses the report of its start. The answer
  // to the app's question names the mode Work with an empty step, which must be enough to show a
  // job.
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T0' });
  machine.job.start();
  machine.distort = (name, answer) =>
    name.endsWith('/runtime-infos') ? { curMode: { mode: 'Work', subMode: '' } } : answer;
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  const { ext } = await connect();
  expect(ext.processManager.state.stage).toBe('START_PROCESS');
  // The cancel has to see the true state of the machine again; with the distorted answer the job
  // would look as if it went on after its end.
  machine.distort = undefined;
  await ext.processManager.cancelProcessing();
  expect(machine.job.phase).toBe('idle');
});

test('a job that goes on after an alarm is shown again, even while its machine sends nothing', async () => {
  const { ext, machine } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', autoStart: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  onTestFinished(startFastClock(20));
  // After the alarm the app asks for the state and is told IDLE once, so it shows the job as
  // cancelled although the machine works on. No report corrects this, so the app has to find out
  // by asking again.
  const ask = vi.spyOn(ext.deviceCommandPort, 'getMachineStatus').mockResolvedValueOnce({ mode: 'IDLE' });
  machine.report({ level: 'warnning', module: 'GYRO_SENSOR', type: 'ALARM' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('CANCEL_PROCESS'));
  await sleep(20_000);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // If the question fails, the status known so far has to be the result, and not an error.
  ask.mockRejectedValueOnce(new Error('timeout'));
  expect(await ext.getCurrentStatus()).toBe('START_PROCESS');
});

test('accepts jobs though its firmware knows neither purifiers nor counters', async () => {
  const { distort } = machineOf('QB7');
  onTestFinished(() => void Object.assign(machineOf('QB7'), { distort }));
  // This is set before the app connects, so that the questions asked while connecting fail as
  // well. The thrown refusal reaches the app as a reply with the code 404, as from a machine that
  // knows no such call.
  machineOf('QB7').distort = (_, answer, { params, path }) => {
    // One pattern covers both forms: the purifier is named by the type in the parameters, the
    // counters by the path. Without a type the text starts with "undefined", which matches
    // neither.
    if (!/ext_purifier|statistics/.test(`${params.type} ${path}`)) return answer;
    throw new MachineRefusal(404, 'unknown');
  };
  const { ext } = await connect();
  expect(await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' })).toMatchObject({ success: true });
});

test('tells its user that a job has lost its purifier, until that is back', async () => {
  const { ext, machine } = await connect();
  const alarms = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const withdrawn = vi.spyOn(ext.deviceErrorManager, 'withdrawError');
  // Waits until the app has taken in the report, so that the next one meets the state that the
  // test expects.
  const report = async (type: string, purifierExist: boolean) => {
    machine.notice('BOARDS', type, 'EXT_PURIFIER');
    await vi.waitFor(() => expect(ext.addonStatus).toMatchObject({ purifierExist }));
  };
  await report('CONNNECT', true);
  await report('DISCONNECT', false);
  expect(alarms).not.toHaveBeenCalled();
  await report('CONNNECT', true);
  // The same loss that raised no alarm above must raise exactly one now that a job runs, even
  // though the job is that of another phone.
  beginOthers(machine);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await report('DISCONNECT', false);
  expect(alarms.mock.calls).toMatchObject([[{ code: 'PURIFIER DISCONNECT' }]]);
  // An earlier connect may have withdrawn this error already. Without clearing these calls the
  // last check could pass on one of them.
  withdrawn.mockClear();
  await report('CONNNECT', true);
  expect(withdrawn).toHaveBeenCalledWith('PURIFIER DISCONNECT');
});

test('shows a job whose reports do not say that they are about one', async () => {
  const { ext, machine } = await connect();
  const { workInfo } = machine.ways;
  onTestFinished(() => void Object.assign(machine.ways, { workInfo }));
  // The job below has no task id either, so neither this function nor the job itself says what the
  // reports belong to. The program is empty, and the start of work alone has to be enough.
  machine.ways.workInfo = () => null;
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
});

test('has the name that another phone has given it', async () => {
  const { ext, machine } = await connect();
  const { name } = ext.deviceInfo;
  rename(machine as never, 'Workshop');
  // The name is kept by the shared machine, so it is given back in the same way in which it was
  // changed.
  onTestFinished(() => rename(machine as never, name));
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ name: 'Workshop', deviceName: 'Workshop' }));
});

test('after a restart of the app an upload does not count as cancelled if the machine does not name its task', async () => {
  const { ext, machine, link } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' });
  // Closing the link and disposing the extension plays the end of the app. The uploaded job stays
  // in the machine, waiting for its start.
  link.close();
  ext.dispose();
  const { distort } = machine;
  onTestFinished(() => void Object.assign(machine, { distort }));
  // The configs name the task of the machine. Without them the new app can't tell whose job is
  // waiting, so its cancel has to fail with a warning instead of passing for done. Once the
  // answers are true again, the same call succeeds.
  machine.distort = (name, answer) => {
    if (name.endsWith('/configs')) throw new MachineRefusal(500, 'busy');
    return answer;
  };
  const { ext: next } = await connect();
  await expect(next.job!.cancelUpload()).rejects.toThrow('may still start');
  machine.distort = distort;
  await next.job!.cancelUpload();
  expect(machine.job.phase).toBe('idle');
});

test.each([
  ['did not get', false],
  ['got between two steps', true],
])('a cancel that the machine %s still counts after a restart of the app', async (_, rests) => {
  const { ext, machine, link } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'kept', autoStart: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Each case has its own way of holding up the machine, and `goOn` ends it. A silent machine
  // leaves a call without any reply until its switch is cleared.
  const goOn = rests ? beginRest(machine) : () => machine.setSwitches({ silent: false });
  if (!rests) machine.setSwitches({ silent: true });
  // The error is caught at once, since the app is disposed while the cancel may still be open. A
  // silent machine lets the cancel hang, so that case waits 100 ms instead of for its end.
  const cancelled = ext.job!.cancel().catch(() => undefined);
  await (rests ? cancelled : sleep(100));
  link.close();
  ext.dispose();
  goOn();
  // Shows that the first app has not stopped the job. Its end can then be put down to the app that
  // connects next, which has to make up for the cancel.
  expect(machine.job.phase).toBe('running');
  await connect();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'), 5000);
});

test('a pause that comes right as the machine rests between two steps stops the next step', async () => {
  const { ext, machine } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', autoStart: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  onTestFinished(startFastClock(10));
  // The rest begins before the pause is asked for, and ends while the pause is still open.
  // Awaiting the pause earlier would leave nobody to let the machine go on.
  const goOn = beginRest(machine);
  const paused = ext.job!.pause();
  await sleep(500);
  goOn();
  await paused;
  expect(machine.job.phase).toBe('paused');
});

describe('the head', () => {
  test('homes, focuses, and stops for the buttons of the machine', async () => {
    const { ext, machine, origins, told } = await connect();
    // This resolves when the homing has begun, not when it has ended. That is why a second call is
    // refused as busy, and why the test then waits for the state "homed".
    await ext.focus.initOrigin();
    await expect(ext.focus.initOrigin()).rejects.toMatchObject({ code: 'LR310_DEVICE_BUSY' });
    await vi.waitFor(() => expect(origins().at(-1)).toBe('homed'));
    expect(told).toHaveBeenCalledWith('ext:laserHead:z', { z: 23.5, thickness: 0 });

    // As with two taps.
    await Promise.all(['12.34', 12.34].map((thickness) => ext.focus.focusToThickness(thickness)));
    // The head stands at 23.5 for a thickness of 0, so 12.34 leads to 35.84, which is read as
    // 35.8. The text and the number have to give the same height.
    expect(await ext.deviceCommandPort.getFocusCoord()).toBe(35.8);

    // Presses the button of the machine as soon as the focusing is reported as begun, so that the
    // head stops on its way.
    const press = ({ type }: Report) => {
      if (type === 'FOCUS_STARTED') machine.setSwitches({ focusButton: true } as object);
    };
    machine.on('report', press);
    onTestFinished(() => void machine.off('report', press));
    await expect(ext.focus.focusToThickness(5)).rejects.toMatchObject({
      code: 'LR310_FOCUS_ABORTED_BY_PANEL',
    });
    // The height where the head has stopped is known to the machine alone, so it is asked for. The
    // app must show exactly this, and neither the old 35.8 nor the 28.5 of the thickness that was
    // wanted.
    const z = await ext.deviceCommandPort.getFocusCoord();
    expect(z).not.toBe(35.8);
    await vi.waitFor(() =>
      expect(told).toHaveBeenLastCalledWith('ext:laserHead:z', expect.objectContaining({ z })),
    );
  });
});

test('a head that another phone has moved without a report is not shown where it was', async () => {
  const { ext, told, link } = await connect();
  await ext.focus.focusToThickness(10);
  // This app last saw the head at a thickness of 10, which is 33.5. It misses the move to 5 and
  // has to learn of 28.5 when its link is back.
  link.loseLink();
  const other = await connect();
  await other.ext.focus.focusToThickness(5);
  told.mockClear();
  await link.findLink();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:laserHead:z', { z: 28.5, thickness: 5 }));
});

test('an app that was just started shows the head where it was focused before', async () => {
  const before = await connect();
  await before.ext.focus.focusToThickness(7);
  // The second app has a fake phone of its own and has not moved the head. It must still tell
  // 30.5, which is 23.5 for the empty bed plus the thickness of 7.
  const { told } = await connect();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:laserHead:z', { z: 30.5, thickness: 7 }));
});

test('a head that another phone has homed on the way to its focus is shown there', async () => {
  const { ext, machine, told } = await connect();
  const other = await connect();
  loseWork(machine);
  // Both apps are told by hand that the position is lost, so that the other one homes before it
  // focuses. The app that watches has to follow both moves, and its last message must be the focus
  // at 28.5, not the end of the homing.
  for (const { origin } of [ext, other.ext]) origin.update({ isHomed: false });
  told.mockClear();
  await other.ext.focus.focusToThickness(5);
  await vi.waitFor(() => expect(ext.origin.state).toBe('homed'));
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith('ext:laserHead:z', { z: 28.5, thickness: 5 }));
});

test('a head whose user leaves while the machine is asked stays where it is', async () => {
  const { ext, machine } = await connect();
  const moves = vi.fn();
  // The machine emits "command" before it decides whether to refuse, so this counts any order that
  // arrives, even a refused one. Questions are not counted.
  machine.on('command', moves);
  onTestFinished(() => void machine.off('command', moves));
  // The move is not awaited here, so that leaving can overtake it while it is still asking.
  // allSettled takes in the rejection at once, which would otherwise count as unhandled.
  const moved = Promise.allSettled([ext.focus.focusToThickness(5)]);
  await ext.endFrameAndRuns();
  expect(await moved).toMatchObject([{ status: 'rejected' }]);
  expect(moves).not.toHaveBeenCalled();
});

test('a head stays where it is while somebody else has the machine install firmware', async () => {
  const { ext, machine } = await connect();
  // Replaces the getter, so the machine looks as if it installed firmware without doing so. The
  // machine is shared, so the getter has to be restored.
  const installing = vi.spyOn(machine.firmware, 'isBurning', 'get').mockReturnValue(true);
  onTestFinished(() => void installing.mockRestore());
  await expect(ext.focus.initOrigin()).rejects.toMatchObject({ code: 'LR310_DEVICE_BUSY' });
});

test("no job waits for a move whose end can't be reported any more", async () => {
  const { ext } = await connect();
  // The expectation is attached before the link is lost, so that the rejection is handled whenever
  // it comes.
  const focused = expect(ext.focus.focusToThickness(5)).rejects.toMatchObject({
    code: 'LR310_FOCUS_CONTROL_FAILED',
  });
  // Without this wait the link could be lost before the move is under way, which would be a
  // different case.
  await vi.waitFor(() => expect(ext.focus.isMoving).toBe(true));
  ext.onDisconnect();
  await focused;
  expect(ext.runs.isUnderWay()).toBe(false);
});

test('a homing that is lost together with the machine is not reported as begun', async () => {
  const { ext } = await connect();
  // Plays an order whose answer is lost along with the machine. The call must fail, because nobody
  // can tell whether the head has begun to move.
  vi.spyOn(ext.apis!, 'focusControl').mockImplementation(async () => {
    ext.onDisconnect();
    throw new Error('device disconnected');
  });
  await expect(ext.focus.initOrigin()).rejects.toMatchObject({ code: 'LR310_FOCUS_CONTROL_FAILED' });
});

test('a machine that is lost right after its homing does not count as homed', async () => {
  const { ext } = await connect();
  vi.spyOn(ext.apis!, 'focusControl').mockResolvedValue({} as never);
  const asked = vi.spyOn(ext.apis!, 'getFocusInfo').mockImplementation(async () => {
    ext.onDisconnect();
    throw new Error('device disconnected');
  });
  await ext.focus.initOrigin();
  // Plays the report that the homing has ended. The app then asks the machine to confirm it, and
  // loses it during that question.
  ext.origin.followEnd('finished');
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // Gives the failed question time to be handled. Reading the state at once could miss a wrong
  // "homed" that is set just afterwards.
  await sleep(0);
  expect(ext.origin.state).toBe('notHomed');
});

// A state may come as a number or as text. The text '0' is the trap, since it is truthy in
// JavaScript; of these three answers just '1' means homed.
test.each([0, '0', '1'])('a machine that answers %j has homed its head, or not', async (state) => {
  const { ext } = await connect();
  vi.spyOn(ext.apis!, 'getFocusInfo').mockResolvedValue({ state } as never);
  expect(await ext.focus.isHomed()).toBe(state === '1');
});

test('one lost answer does not make a head count as homed as long as the machine is connected', async () => {
  const machine = machineOf('QB7');
  const { distort } = machine;
  onTestFinished(() => void Object.assign(machine, { distort }));
  loseWork(machine);
  let lost = 0;
  // `lost++` gives the old count, so the first answer about the homing becomes an empty object and
  // later ones pass. The check below makes sure that the question was asked at all; otherwise the
  // test would prove nothing.
  machine.distort = (_, answer, { data }) => (data?.action === 'has_homed' && !lost++ ? {} : answer);
  const { origins } = await connect();
  expect(lost).toBeGreaterThan(0);
  await vi.waitFor(() => expect(origins().at(-1)).toBe('notHomed'));
});

test('one lost answer does not hide that a short loss of power has made the head lose its position', async () => {
  const { ext, machine } = await connect();
  // The app is made to show the head as homed before the machine loses its position. Otherwise
  // "notHomed" at the end could be left over from the beginning.
  ext.origin.update({ isHomed: true });
  ext.origin.publish('homed');
  loseWork(machine);
  vi.spyOn(ext.deviceCommandPort, 'hasHomed').mockRejectedValueOnce(new Error('timeout'));
  await ext.events.onTransportChange();
  expect(ext.origin.state).toBe('notHomed');
});

test('a frame waits until the head is homed', async () => {
  const { ext, machine } = await connect();
  // Notes whether the head was still moving at the moment the work began. The value false,
  // together with a single call, shows that the frame did not start during the homing.
  const began = vi.fn(() => ext.focus.isMoving);
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && began());
  await Promise.all([ext.focus.initOrigin(), ext.processingJob.startWalkBorder({ gcode: JOB })]);
  await vi.waitFor(() => expect(began).toHaveReturnedWith(false));
  expect(began).toHaveBeenCalledOnce();
});

test('a machine that was switched off and on without the cloud noticing has neither its job nor a homed head', async () => {
  const { ext, machine, origins } = await connect('LR350', Lr350Ext as never);
  ext.onConnectStatusChange(true, true);
  await ext.focus.focusToThickness(5);
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // Without power it does not answer.
  vi.spyOn(ext.deviceCommandPort, 'getMachineStatus').mockRejectedValueOnce(new Error('timeout'));
  // The app sees its link go and come back, while the machine loses its job and position in
  // between. No report tells of this, so the app has to ask after the return.
  ext.onConnectStatusChange(false, true);
  loseWork(machine);
  ext.onConnectStatusChange(true, true);
  await vi.waitFor(() => expect(origins().at(-1)).toBe('notHomed'));
  await ext.frame.start(JOB);
  // Otherwise nobody would end the frame.
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
});

test('an alarm that another phone has switched off while the LAN was lost is not shown as on', async () => {
  const { ext, machine } = await connect();
  onTestFinished(() => void Object.assign(machine.configs, { flameAlarm: true }));
  await ext.deviceSettings.setSwitch('flameAlarm', true);
  ext.onConnectStatusChange(false, true);
  // Changed in the machine itself while the app takes the LAN as lost. The value false has to come
  // from what the app learns after the return, since its own last choice was true.
  machine.configs.flameAlarm = false;
  ext.onConnectStatusChange(true, true);
  await vi.waitFor(() => expect(ext.deviceInfo.flameAlarm).toBe(false));
});

test('leaving ends a frame, also after a job whose end was not reported', async () => {
  const { ext, machine } = await connect();
  await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // Swallows the report of the end, so the app goes on showing a waiting job that is gone. The spy
  // is removed before the frame starts, because the reports of the frame have to get through.
  const report = vi.spyOn(machine, 'notice').mockReturnValue();
  machine.job.stop();
  report.mockRestore();
  await ext.frame.start(JOB);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('the head homes on its way to a first thickness', async () => {
  const { ext, origins } = await connect('LR350', Lr350Ext as never);
  await ext.focus.focusToThickness(5);
  expect(await ext.deviceCommandPort.getFocusCoord()).toBe(28.5);
  // The last two states show that the homing was part of the move, though nobody asked for it. A
  // further thickness then has to be accepted as well.
  expect(origins().slice(-2)).toEqual(['homing', 'homed']);
  await ext.focus.focusToThickness(6);
});

describe('a job', () => {
  test('is refused while the state of the lid is unknown, unless its check is off', async () => {
    const machine = machineOf('QB7');
    const { calls } = machine.ways;
    // There may be no entry under this key. The clean-up then deletes the replacement, since
    // storing undefined would leave a key without a call behind it.
    const ask = calls!.new!['GET /peripheral/param'];
    calls!.new!['GET /peripheral/param'] = () => {
      throw new MachineRefusal(503, 'busy');
    };
    onTestFinished(() => {
      if (ask) calls!.new!['GET /peripheral/param'] = ask;
      else delete calls!.new!['GET /peripheral/param'];
    });
    const { ext } = await connect();
    const job = { gcodePath: 'task/gcode.txt' };
    // The question fails from the moment the app connects, so the state of the lid stays unknown.
    // This must count like an open lid, and stops mattering once the check is off.
    expect(await ext.processingJob.uploadJob(job)).toMatchObject({ failedKey: 'gapClose' });
    await ext.deviceSettings.setSwitch('gapCheck', false);
    onTestFinished(() => void Object.assign(machine.configs, { gapCheck: true }));
    expect(await ext.processingJob.uploadJob(job)).toEqual({ success: true });
  });

  test('keeps the check of its lid when only the cloud reaches the machine: somebody may rely on it', async () => {
    const { ext, machine } = await connect();
    onTestFinished(() => void Object.assign(machine.configs, { gapCheck: true }));
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    await ext.deviceSettings.setSwitch('gapCheck', false);
    expect(machine.configs.gapCheck).toBe(false);
    // The check is turned on again in the machine, so that the final look can tell a refused
    // switch from one that got through. Over the LAN the same change was accepted with the same
    // waiting job.
    machine.configs.gapCheck = true;
    leaveLan(ext, machine);
    await expect(ext.deviceSettings.setSwitch('gapCheck', false)).rejects.toMatchObject({
      code: 'LR310_DEVICE_BUSY',
    });
    expect(machine.configs.gapCheck).toBe(true);
  });

  test('without the check of its lid is resumed from the phone with an open lid only if this app has paused it', async () => {
    const { ext, machine } = await connect();
    const becomes = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    onTestFinished(() => void Object.assign(machine.configs, { gapCheck: true }));
    await ext.deviceSettings.setSwitch('gapCheck', false);
    machine.setSwitches({ lidOpen: true });
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' });
    await becomes('BEFORE_START');
    await ext.processManager.start();
    await becomes('START_PROCESS');
    leaveLan(ext, machine);
    // This pause comes from the app, so the app may also resume the job through the cloud, even
    // with the lid open.
    await ext.processManager.pause();
    await becomes('PAUSE_PROCESS');
    await ext.processManager.continueProcess();
    await becomes('START_PROCESS');
    // This pause comes from the machine, as if somebody stood next to it. With the lid open and no
    // check, resuming from afar has to be refused, and the job stays paused.
    machine.job.pause();
    await becomes('PAUSE_PROCESS');
    await expect(ext.processManager.continueProcess()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
    expect(machine.job.phase).toBe('paused');
  });

  // The check may be reported as a number or as text. With the lid open, 0 means that nobody
  // checks it, so the job may go; '1' means that the check is on, so it is refused.
  test.each([
    [0, true],
    ['1', false],
  ])('is sent to a machine with an open lid that reports %j for its check: %s', async (gapCheck, success) => {
    const machine = machineOf('QB7');
    Object.assign(machine.configs, { gapCheck });
    onTestFinished(() => void Object.assign(machine.configs, { gapCheck: true }));
    machine.setSwitches({ lidOpen: true });
    const { ext } = await connect();
    expect(await ext.processingJob.precheckUpload()).toMatchObject({ success });
  });

  test('is refused by a machine whose work has failed', async () => {
    const { ext, machine } = await connect();
    const { distort } = machine;
    onTestFinished(() => void Object.assign(machine, { distort }));
    // The machine names the mode Work with the step "error". It must be told apart from a running
    // job, which would lead to a refusal as busy.
    machine.distort = (name, answer) =>
      name.endsWith('/runtime-infos') ? { curMode: { mode: 'Work', subMode: 'error' } } : answer;
    expect(await ext.processingJob.precheckUpload()).toMatchObject({ code: 'LR310_DEVICE_ERROR' });
  });

  test('is refused for what stands in its way', async () => {
    const { ext, machine } = await connect();
    machine.setSwitches({ lidOpen: true });
    await vi.waitFor(() => expect(ext.addonStatus.gapStatus).toBe(true));
    // An open lid comes back as a result with a `failedKey`, which a caller can pass in
    // `ignoredKeys` to go on. A missing key below is thrown instead.
    const refusal = { success: false, failedKey: 'gapClose', code: 'LR_GAP_OPEN' };
    expect(await ext.processingJob.precheckUpload()).toEqual(refusal);
    expect(await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' })).toEqual(refusal);
    // This caller has checked the lid while it was still closed.
    const start = ext.deviceCommandPort.startProcessing();
    // The start has to check the lid itself, and can't rely on a check that was made before.
    await expect(start).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
    // After an unknown report the machine is asked.
    machine.notice('GAP', 'MOVED');
    await vi.waitFor(() => expect(ext.addonStatus.gapStatus).toBeUndefined());
    expect(await ext.processingJob.precheckUpload()).toEqual(refusal);
    expect(await ext.processingJob.precheckUpload({ ignoredKeys: ['gapClose'] })).toEqual({ success: true });
    // The lid is closed in the same step, so that the key alone stands in the way of what follows.
    machine.setSwitches({ lidOpen: false, keyInserted: false });
    await vi.waitFor(() => expect(ext.addonStatus.UsbKeyLockStatus).toBe(false));
    // Functions and not promises, so that each attempt begins when its turn comes. A promise made
    // here could reject while the other one is still awaited.
    const withoutKey = [
      () => ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' }),
      () => ext.processManager.continueProcess(),
    ];
    for (const begin of withoutKey)
      await expect(begin()).rejects.toMatchObject({ code: 'COMMON_NO_KEY_LOCK' });
    machine.setSwitches({ keyInserted: true });
    await vi.waitFor(() => expect(ext.addonStatus.UsbKeyLockStatus).toBe(true));
    await expect(ext.processingJob.uploadJob({ gcodePath: 'gone' })).rejects.toMatchObject({
      code: 'LR310_GCODE_FILE_UNAVAILABLE',
    });
  });

  test('does not begin when the lid is opened after the check of its start', async () => {
    const { ext, machine } = await connect();
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T1' });
    // An unknown lid makes the app ask the machine when the job starts. The answer still says
    // closed, but the report of the opened lid arrives before it, and the newer of the two has to
    // win.
    ext.updateAddonStatus({ gapStatus: undefined });
    behindNextLook(ext, async () => {
      machine.setSwitches({ lidOpen: true });
      await vi.waitFor(() => expect(ext.addonStatus.gapStatus).toBe(true));
    });
    await expect(ext.processManager.start()).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
    expect(machine.job.phase).toBe('ready');
  });

  test('is refused because of the lost link, and not because of its lid', async () => {
    const { ext } = await connect();
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T1' });
    // Nothing can be known about the lid without a link, so the refusal has to name the link,
    // which is the actual reason.
    ext.onDisconnect();
    const refusal = { code: 'COMMON_DISCONNECTED' };
    await expect(ext.processManager.continueProcess()).rejects.toMatchObject(refusal);
  });

  test('is not refused for a key that was put back while the machine was asked for it', async () => {
    const { ext, machine } = await connect();
    machine.setSwitches({ keyInserted: false });
    // The held answer was given while the key was out, and arrives after the report that it is
    // back. Taking the answer over would block jobs for a key that is in place.
    behindNextLook(ext, async () => {
      machine.setSwitches({ keyInserted: true });
      await vi.waitFor(() => expect(ext.addonStatus.UsbKeyLockStatus).toBe(true));
    });
    await ext.events.onActive();
    expect(ext.addonStatus.UsbKeyLockStatus).toBe(true);
  });

  test('is not refused because the cloud reports late that the key was missing', async () => {
    const { ext } = await connect();
    // The copy in the cloud says OPEN for the lock, while the machine on the LAN has its key in.
    // The older copy must not replace what is known from the machine.
    const reports = { '/device/info': { info: {} }, '/machine_lock/status': { type: 'OPEN' } };
    readCloudCopy(ext)({ attribute: reports });
    expect(await ext.processingJob.precheckUpload()).toEqual({ success: true });
  });

  test('is not refused because of a lid and a key from before the LAN was lost, even when the first question gets lost', async () => {
    const { ext } = await connect();
    const ask = vi.spyOn(ext.deviceCommandPort, 'getPeripheralStatus');
    // The first question after the return fails, so the state set below can't be corrected by its
    // answer. The app must drop the old state anyway, or a closed lid and a present key would
    // count as open and missing.
    ask.mockRejectedValueOnce(new Error('timeout'));
    ext.updateAddonStatus({ gapStatus: true, UsbKeyLockStatus: false });
    ext.onConnectStatusChange(true, true);
    // Waits until the question that gets lost has been asked, so that the check below does not use
    // up the prepared failure.
    await vi.waitFor(() => expect(ask).toHaveBeenCalled());
    expect(await ext.processingJob.precheckUpload()).toEqual({ success: true });
  });

  test('waits, runs, pauses, goes on and ends; a frame ends for it', async () => {
    const { ext, machine, phone } = await connect();
    await ext.processingJob.startWalkBorder({ gcode: JOB });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
    // The frame is ended for the upload, and at that moment the file on the phone is overwritten.
    // The machine must still get the old content, which shows that the program was read before the
    // frame was stopped.
    const { stopWalkBorder } = ext.deviceCommandPort;
    vi.spyOn(ext.deviceCommandPort, 'stopWalkBorder').mockImplementation(() => {
      phone.files.set('task/warm.txt', 'of another machine');
      return stopWalkBorder();
    });
    await ext.processingJob.uploadJob({ gcodePath: '/data/task/warm.txt', taskId: 'T1' });
    expect(machine.program?.motion).toBe(`G22\n${JOB}`);
    // This follows from the G22 at the start of the program.
    expect(machine.configs.needPreheat).toBe(true);
    await vi.waitFor(() =>
      expect(ext.processManager.getProcessingState()).toMatchObject({ taskId: 'T1', stage: 'BEFORE_START' }),
    );
    await expect(ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt' })).rejects.toMatchObject({
      code: 'LR310_DEVICE_BUSY',
    });
    await ext.processManager.continueProcess();
    await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('START_PROCESS'));
    // Every answer is now an empty object, so the machine's state can't be read from it. A job
    // that was known to run must still keep the head from being moved.
    machine.distort = () => ({});
    await expect(ext.focus.focusToThickness(5)).rejects.toMatchObject({ code: 'LR310_DEVICE_BUSY' });
    machine.distort = undefined;
    await ext.processManager.pauseProcessing();
    expect(machine.job.phase).toBe('paused');
    await ext.processManager.cancelProcessing();
    expect(machine.job.phase).toBe('idle');
  });

  // Each row spoils the machine in a different way while the job is being sent. The upload has to
  // fail with the reason, and the job must not stay behind in the machine.
  test.each<[string, string | number, (machine: SimulatedMachine) => void]>([
    ['an emergency stop', 409, (machine) => machine.setSwitches({ emergencyStop: true })],
    ['an opened lid', 'LR_GAP_OPEN', (machine) => machine.setSwitches({ lidOpen: true })],
    ['a missing key', 'COMMON_NO_KEY_LOCK', (machine) => machine.setSwitches({ keyInserted: false })],
    [
      'the job of another phone',
      'COMMON_BUSY',
      ({ job }) => job.prepare({ kind: 'processing', taskId: 'others' }),
    ],
  ])('that finds %s when it arrives leaves the machine as it is', async (_, code, change) => {
    const { ext, machine } = await connect();
    // `distort` is called after the call itself has run, so the file has already arrived when the
    // change is made. The check before the upload could not have seen it.
    machine.distort = (name, answer) => {
      if (name === 'PUT /filetransfer/upload') change(machine);
      return answer;
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    const upload = ext.processingJob.uploadJob({
      gcodePath: 'task/gcode.txt',
      taskId: 'T1',
      autoStart: true,
    });
    await expect(upload).rejects.toMatchObject({ code });
    await vi.waitFor(() => expect(machine.job.current?.taskId).not.toBe('T1'));
  });

  test.each([
    ['the light is switched', 'PUT /laser-head/focus/parameter'],
    ['it is sent', 'PUT /filetransfer/upload'],
  ])('reaches a machine whose laser warms up for it, while %s', async (_, step) => {
    // An empty task in the configs leaves the app without a known task at the start, so that the
    // report with T0 is the first one it hears of.
    machineOf('QB7').configs.taskId = '';
    const { ext, machine } = await connect();
    // The answer is held back until the app has taken in the warm-up. So the app is sure to be in
    // the middle of its upload when the machine seems to be at work, and it must not take this for
    // the job of somebody else.
    machine.distort = async (name, answer) => {
      if (name !== step) return answer;
      // This is the first report of the machine's last task.
      machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'Work', taskId: 'T0' });
      machine.notice('STATUS_CONTROLLER', 'HEAT_STARTED', 'working');
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
      return answer;
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    await ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt', taskId: 'T1' });
    expect(machine.job.current?.taskId).toBe('T1');
  });

  test('does not leave the machine "at work" if that has only warmed up for it, when it is refused', async () => {
    machineOf('QB7').configs.taskId = '';
    const { ext, machine } = await connect();
    // Says no unless a single yes has been prepared. The yes is used up by one question about the
    // state, so the machine looks warm once, and later answers are true again.
    const isWarm = vi.fn(() => false);
    machine.distort = async (name, answer) => {
      if (name === 'GET /device/runtime-infos' && isWarm()) {
        return { curMode: { mode: 'Work', subMode: 'heating' } };
      }
      if (name !== 'PUT /filetransfer/upload') return answer;
      isWarm.mockReturnValueOnce(true);
      machine.notice('STATUS_CONTROLLER', 'HEAT_STARTED', 'working');
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
      // Thrown from `distort`, this becomes a reply with the code 500, although the upload itself
      // has been carried out before.
      throw new MachineRefusal(500, 'disk full');
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    await expect(ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt' })).rejects.toBeDefined();
    // The clock is sped up after the refusal, so that the upload itself runs at normal speed and
    // just the wait for the correction is short.
    onTestFinished(startFastClock(10));
    await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
  });

  test('reaches a machine whose laser warms up for the job that it replaces', async () => {
    machineOf('QB7').configs.taskId = '';
    const { ext, machine } = await connect();
    // The first upload announces a warm-up and then hangs until its signal is aborted, so nothing
    // but its replacement can end it. The second upload goes to the original function.
    const upload = vi.spyOn(ext.deviceCommandPort, 'uploadJob').mockImplementationOnce(async ({ signal }) => {
      machine.notice('STATUS_CONTROLLER', 'HEAT_STARTED', 'working');
      await new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)));
    });
    onTestFinished(() => upload.mockRestore());
    // The expectation is attached right away, because the rejection comes while the second upload
    // is being awaited.
    const replaced = expect(
      ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt' }),
    ).rejects.toBeDefined();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T2' });
    await replaced;
    expect(machine.job.current?.taskId).toBe('T2');
  });

  test('has its laser warmed although one answer to that got lost', async () => {
    const { ext, machine } = await connect();
    // Set to false first, so that true at the end proves that the setting was sent again after the
    // lost answer.
    machine.configs.needPreheat = false;
    vi.spyOn(ext.deviceCommandPort, 'setDeviceConfigs').mockRejectedValueOnce(new Error('timeout'));
    await ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt', taskId: 'T1' });
    expect(machine.configs.needPreheat).toBe(true);
  });

  test('has no laser warmed when it is cancelled while its program is read', async () => {
    const { ext, machine } = await connect();
    machine.configs.needPreheat = false;
    const { text } = Blob.prototype;
    // The spy counts a call before it runs it, so the cancel comes during the second read. A plain
    // function is needed here, not an arrow function, to pass on the blob as `this`.
    const read = vi.spyOn(Blob.prototype, 'text').mockImplementation(function (this: Blob) {
      if (read.mock.calls.length === 2) ext.processingJob.abortInflightUpload('cancel');
      return text.call(this);
    });
    onTestFinished(() => read.mockRestore());
    await expect(ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt' })).rejects.toBeDefined();
    expect(machine.configs.needPreheat).toBe(false);
  });

  test('does not burn when it was cancelled without a link while its laser warmed up', async () => {
    const { ext, machine, link } = await connect();
    const began = vi.fn();
    machine.on('report', ({ type }) => type === 'WORK_STARTED' && began());
    await ext.processingJob.uploadJob({ gcodePath: 'task/warm.txt', taskId: 'T5', autoStart: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED'));
    // The cancel can't reach the machine now and fails, but it has to be remembered. When the link
    // is back it must take effect before the warm-up ends, so that no start of work is ever
    // reported.
    link.loseLink();
    await expect(ext.processManager.cancelProcessing()).rejects.toBeDefined();
    await link.findLink();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    expect(began).not.toHaveBeenCalled();
  });

  test('takes the place of a frame that is still being sent', async () => {
    const { ext, machine } = await connect();
    // The error is turned into its name, and a frame that succeeds gives something else. Not
    // awaiting it here lets the upload overtake it.
    const framed = ext.frame.start(JOB).catch((error) => error.name);
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T1' });
    expect(await framed).toBe('OrderWithdrawn');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    expect(machine.program?.motion).toBe(JOB);
  });

  test.each(['for the first time', 'again after a frame', 'again after a cancel without a link'])(
    'of another phone goes on when somebody connects to it %s and ends a frame',
    async (time) => {
      const machine = machineOf('QB7');
      machine.configs.taskId = '';
      const isFirst = time === 'for the first time';
      // In the first case the job of the other phone runs before this app connects, so the app has
      // no frame of its own. In the other two the app has started a frame, which is then replaced
      // without its knowledge.
      if (isFirst) beginOthers(machine);
      const { ext, link } = await connect();
      if (!isFirst) {
        await ext.frame.start(JOB);
        await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
        link.loseLink();
        if (time.includes('cancel'))
          await expect(ext.processManager.cancelProcessing()).rejects.toBeDefined();
        // The machine stops the frame and takes the job of the other phone while this app is away.
        // The app still believes in its frame, and possibly in an open cancel, but neither may be
        // applied to the new job.
        machine.job.stop();
        beginOthers(machine);
        await link.findLink();
      }
      await ext.frame.end();
      await ext.stopWalkBorder();
      expect(machine.job.phase).toBe('running');
    },
  );

  test('of another phone goes on when it has replaced one that was cancelled without a link', async () => {
    machineOf('QB7').configs.taskId = '';
    const { ext, machine, link } = await connect();
    // The machine has not begun the job yet.
    const reports = vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T1' });
    link.loseLink();
    // Reports get through again before the link is found, since the app has to learn of the other
    // job to drop its own cancel.
    reports.mockRestore();
    await expect(ext.processManager.cancelUpload()).rejects.toBeDefined();
    machine.job.stop();
    beginOthers(machine);
    await link.findLink();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // A wrong cancel could arrive a little later than the status. Without this wait the check
    // might pass too early.
    await sleep(100);
    expect(machine.job.phase).toBe('running');
  });

  test('goes on when the user turns to another machine, and a frame ends', async () => {
    const { ext, machine } = await connect();
    await ext.processingJob.startWalkBorder({ gcode: JOB });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
    // The same call is made twice in this test: now it has to end the frame, and below it must
    // leave the job alone.
    ext.onInactivate();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T3', autoStart: true });
    await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
    ext.onInactivate();
    // There is no event to wait for when nothing is meant to happen, so the test leaves a late
    // stop 100 ms to show itself.
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(machine.job.phase).toBe('running');
  });

  // With 20 ms for every answer, these times let the cancel fall into different steps of the
  // sending, from right at the start to late. In each case the job must not run afterwards.
  test.each([0, 30, 60, 120, 250])('does not start when it is cancelled after %i ms', async (ms) => {
    const { ext, machine } = await connect();
    machine.setSwitches({ answerDelay: 20 });
    // An error becomes the value of the promise, so that success and failure can both be looked at
    // below. A result without a `name` gives undefined there, which is allowed like a withdrawn
    // order.
    const upload = ext.processingJob
      .uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T2', autoStart: true })
      .catch((error) => error);
    await new Promise((resolve) => setTimeout(resolve, ms));
    await ext.deviceCommandPort.cancelProcessing();
    // A user who has cancelled the job is told of no failure.
    expect(['OrderWithdrawn', undefined]).toContain((await upload).name);
    // Leaves time for a start that was already on its way, which would show up after the cancel.
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(machine.job.phase).toBe('idle');
  });

  test.each<[string, (ext: Lr310Ext) => Promise<unknown>]>([
    ['job', ({ processingJob }) => processingJob.uploadJob({ gcodePath: 'task/gcode.txt', autoStart: true })],
    ['frame', ({ frame }) => frame.start(JOB)],
  ])('does not start as a %s when the phone has slept while it was sent', async (_, send) => {
    const { ext, machine } = await connect();
    onTestFinished(startFastClock());
    // The phone falls asleep as the file arrives, so the start would come long after the user
    // asked for it. The order has to fail with this reason instead of starting a laser that nobody
    // expects.
    machine.distort = (name, answer) => {
      if (name === 'PUT /filetransfer/upload') sleepPhone(20);
      return answer;
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    await expect(send(ext)).rejects.toMatchObject({ message: expect.stringContaining('asleep') });
    expect(machine.job.phase).toBe('idle');
  });

  test.each([
    ['below a flame alarm', 'flame', { code: 'COMMON_OPERATION_FAIL' }],
    ['in a machine that was moved', 'moved', { name: 'OrderWithdrawn' }],
  ])('does not start by itself %s', async (_, alarm, failure) => {
    const { ext, machine } = await connect();
    // The alarm goes off after the file has arrived and before the automatic start. The two alarms
    // differ in how the order fails: a flame as a failed operation, a moved machine as a withdrawn
    // order.
    machine.distort = (name, answer) => {
      if (name === 'PUT /filetransfer/upload') machine.setSwitches({ [alarm]: true } as object);
      return answer;
    };
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    const job = { gcodePath: 'task/gcode.txt', autoStart: true };
    await expect(ext.processingJob.uploadJob(job)).rejects.toMatchObject(failure);
    expect(machine.job.phase).toBe('idle');
  });

  test('is over when the machine sees a flame', async () => {
    const { ext, machine } = await connect();
    const alarm = vi.spyOn(ext, 'onReceiveError').mockImplementation(() => undefined);
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T3', autoStart: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    machine.setSwitches({ flame: true } as object);
    await vi.waitFor(() => expect(alarm).toHaveBeenCalled());
    expect(alarm.mock.lastCall![0]).toMatchObject({ msg: 'device.error.err_flame_check', type: 'fire' });
    expect(ext.deviceInfo.currentStatus).toBe('CANCEL_PROCESS');

    // The flame has ended the job already, so there is nothing left to cancel. That the machine
    // refuses commands must therefore not keep the alarm from being confirmed.
    const confirm = vi.spyOn(ext.deviceErrorManager, 'confirmFlame');
    machine.setSwitches({ refuses: true });
    await ext.cancelProcessingAfterFlame();
    expect(confirm).toHaveBeenCalledOnce();
  });

  test('burns on after a flame when its cancel is refused, and the alarm stays', async () => {
    const { ext, machine } = await connect();
    const confirm = vi.spyOn(ext.deviceErrorManager, 'confirmFlame');
    await ext.processingJob.uploadJob({ gcodePath: 'task/gcode.txt', taskId: 'T4', autoStart: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // Here the job is still running, so the refusal counts: 500 is the code with which the machine
    // refuses any command. The flame must not be confirmed, as the alarm would vanish while the
    // laser works on.
    machine.setSwitches({ refuses: true });
    await expect(ext.cancelProcessingAfterFlame()).rejects.toMatchObject({ code: 500 });
    expect([machine.job.phase, confirm.mock.calls.length]).toEqual(['running', 0]);
  });
});
