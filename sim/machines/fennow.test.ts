/*
 * Drives the Fennow Max extension against a simulated machine and compares both ends: what the
 * extension shows, tells or refuses, and what the machine has really done. `connect` brings the
 * two together, `set` changes the machine's parts, and `machine.job` and `pressButton` carry a job
 * through its phases. Reports need time to arrive, so tests wait for the shown state before they
 * take the next step. A closed link followed by `connect` with the same phone stands for a restart
 * of the app. A simulated machine outlives its connection, which is why several tests put back in
 * `onTestFinished` what they have changed.
 */
import { IDBFactory } from 'fake-indexeddb';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { calibCrossProgram } from '@/exts/FennowMax/calibration/calib-cross';
import { calibLaserFlow, openLaserCalibration } from '@/exts/FennowMax/calibration/flow';
import { laserOffset } from '@/exts/FennowMax/calibration/offsets';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { identityRows } from '@/exts/FennowMax/settings/base-rows';
import type { CanvasDeviceData } from '@/gcode/job/types';
import { axes } from '@/gcode/strategies/process-params';
import { MoveWriter, machineAxes } from '../phone/kit/axes';
import { startFastClock } from './fast-clock';
import { connect, FIRST, FRAME, machineOf, NEW, OLD, sendDesign } from './fennow-bench';
import { prepare, send } from './fennow-phone';
import { leaveLan, restBetweenSteps } from './join-extension';
import { MachineRefusal } from './request';
import { workpieceOf } from './workpiece';

test('the laser burns where the red cross has pointed', async () => {
  const { machine } = await connect();
  // Runs one program from the ready state to its first burning and gives back the lines on the
  // workpiece. They are worked out with the `shift` that the machine noted for this burning, so a
  // program that left out the distance between cross and laser would end up beside the expected
  // places.
  async function burn(motion: string) {
    machine.program = { motion };
    machine.job.prepare({ kind: 'processing', taskId: 'T0' });
    machine.pressButton();
    await vi.waitFor(() => expect(machine.burnt?.motion).toBe(motion));
    machine.job.stop();
    // Keeps the two ends of a line and drops whatever else a burn carries, so that `toEqual`
    // compares places alone.
    return workpieceOf(motion, machine.burnt!.shift).burns.map(([x1, y1, x2, y2]) => [x1, y1, x2, y2]);
  }
  // The user looks for the middle of the calibration's mark at 40, 40.
  expect(await burn(calibCrossProgram(2, 3))).toEqual([
    [40, 20, 40, 60],
    [60, 40, 20, 40],
  ]);
  // The same must hold for a program that isn't the calibration's own. Its X axis gets the offset
  // that follows from an empty list of calibrations at height 3. The jump to 10, 20 leaves no
  // mark, so one line from there to 30, 20 is expected.
  const writer = new MoveWriter(machineAxes(axes(['X', 1, laserOffset([], 3).x], ['Y', 1])), 600);
  expect(await burn(writer.jump([10, 20]) + writer.burn([30, 20], 500))).toEqual([[10, 20, 30, 20]]);
});

test.each([NEW, FIRST])('%s works without parts and counters that its firmware does not know', async (sn) => {
  const machine = machineOf(sn);
  machine.distort = (_, answer, { params, path }) => {
    // Type and path are searched as one text, because some of these questions are told apart by a
    // parameter and others by their address. What doesn't match gets its normal answer, so the
    // rest of the connection goes on as usual.
    if (!/ext_purifier|airassist|statistics|workingInfo/.test(`${params.type} ${path}`)) return answer;
    throw new MachineRefusal(404, 'unknown');
  };
  // The distortion sits on the machine and not on the connection, so it would also spoil the
  // answers in later tests.
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  const { ext } = await connect(sn);
  expect(await ext.measure()).toBe(3);
});

describe.each([
  { firmware: 'new', sn: NEW },
  { firmware: 'old', sn: OLD },
  { firmware: 'the first', sn: FIRST },
])('with $firmware firmware', ({ sn }) => {
  test('the user is told when a job loses its purifier, even if that was connected before the phone', async () => {
    const { accessories } = machineOf(sn);
    // Paired before `connect`, so the extension hears no report of a purifier that arrives and has
    // to find it by asking.
    accessories.isPaired = true;
    onTestFinished(() => void Object.assign(accessories, { isPaired: false }));
    const { ext, machine, set } = await connect(sn);
    // The loss can be noticed only against a known purifier. Without this wait the job could begin
    // before the extension knows that there is one.
    await vi.waitFor(() => expect(ext.deviceInfo.PURIFIER_INFO_KEY).toMatchObject({ purifierGear: 'A0' }));
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'T0' });
    machine.pressButton();
    await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
    // The alarm is caught here and not carried out, as the test is about its code alone.
    const alarms = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
    onTestFinished(() => set({ purifier: true }));
    set({ purifier: false });
    await vi.waitFor(() =>
      expect(alarms).toHaveBeenCalledWith(expect.objectContaining({ code: 'PURIFIER DISCONNECT' })),
    );
  });

  test.each([
    { part: 'exhaust fan', gone: { smokeFan: false }, when: 'before its start' },
    { part: 'exhaust fan', gone: { smokeFan: false }, when: 'heard' },
    { part: 'exhaust fan', gone: { smokeFan: false }, when: 'unheard' },
    { part: 'baseplate', gone: { baseboard: false }, when: 'unheard' },
    { part: 'riser', there: { baseboard: false, riser: true }, gone: { riser: false }, when: 'unheard' },
  ])('the user is told once when a job loses its $part $when', async ({ there = {}, gone, when }) => {
    // Set before the connection, so that the job starts with the parts that its row describes: the
    // riser's row begins without a baseplate and with a riser, and then loses the riser.
    machineOf(sn).setSwitches(there as object);
    onTestFinished(() => machineOf(sn).setSwitches({ riser: false } as object));
    const { ext, machine, set, link } = await connect(sn);
    expect(await sendDesign(ext)).toBe('success');
    // Gives the app this machine as its current one, so that the alarm takes the way to the native
    // side which `tellNative` watches.
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    const tellNative = vi.spyOn(ext, 'emitExtMsg');
    const alarms = () => tellNative.mock.calls.filter(([name]) => name === 'ext:device:alarm');
    if (when === 'before its start') {
      set(gone);
      await vi.waitFor(() => expect(ext.deviceInfo.smokingFan).toBe(false));
    }
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // The link goes before the part does, so no report tells of the loss. After `findLink` the
    // extension has to learn it from the state that it reads.
    if (when === 'unheard') link.loseLink();
    set(gone);
    if (when === 'unheard') await link.findLink();
    await vi.waitFor(() => expect(alarms()).not.toEqual([]));
    // The first alarm alone wouldn't prove "once". The pause gives a second one time to arrive,
    // from the report as well as from a later reading, before the list is compared with exactly
    // one entry.
    await sleep(100);
    const code = expect.stringMatching(/^(SMOKING_FAN|DRAWER|US_HEIGHT)\..*not work$/);
    expect(alarms()).toEqual([['ext:device:alarm', expect.objectContaining({ code })]]);
  });

  test('a job blows with an air assist that was plugged in after the machine was connected', async () => {
    machineOf(sn).setSwitches({ airAssist: false } as object);
    const { ext, phone, set } = await connect(sn);
    // Makes the program anew and looks through the phone's files for the air command. A file with
    // it would stay there, so the call without an air assist has to come first: its `false` proves
    // that a later `true` stems from the second program.
    const blows = async () => {
      await prepare(ext);
      return [...phone.files.values()].some((content) => String(content).includes('M15 S3'));
    };
    expect(await blows()).toBe(false);
    set({ airAssist: true });
    // The first question after the plugging in fails. The job must still get its air, be it from
    // the report or from a second question.
    vi.spyOn(ext.apis!, 'getAirAssist').mockRejectedValueOnce(new Error('timeout'));
    expect(await blows()).toBe(true);
  });

  test('a cut uses the air strength that another phone has set, even when the machine does not report it', async () => {
    const { ext, machine, phone } = await connect(sn);
    onTestFinished(() => void Object.assign(machine.configs, { airassistCut: 3 }));
    // Written straight into the machine's settings, as another phone's change would be that nobody
    // reports. As the next `getConfigs` fails too, one attempt at asking isn't enough. The value
    // is visible in the program: 5 becomes `M15 S5`, where the usual 3 gives `M15 S3`.
    machine.configs.airassistCut = 5;
    vi.spyOn(ext.apis!, 'getConfigs').mockRejectedValueOnce(new Error('timeout'));
    await prepare(ext);
    expect([...phone.files.values()].some((content) => String(content).includes('M15 S5'))).toBe(true);
  });

  test('a design is sent, runs by the machine’s button, pauses and ends', async () => {
    const { ext, machine } = await connect(sn);
    // The id is made of a fixed prefix and the serial number, so two machines of this kind remain
    // apart in the app.
    expect(ext.instanceId).toBe(`HN690:${sn}`);
    // A fresh connection must already show head 2, its closed lock and the baseplate. The checks
    // of a job depend on these, so an error here would appear later as a refusal that is hard to
    // explain.
    expect(ext.page).toMatchObject({ driving: 2, drivingLock: true, drawerStatus: true });
    expect(await sendDesign(ext)).toBe('success');
    expect(machine.program?.motion).toBe('program of manifest.json');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // The pause comes from the app and is awaited, so the machine's phase can be read at once. The
    // way on comes from the machine's button, which the app learns by a report, hence the wait
    // behind it.
    await ext.processing.pauseProcess();
    expect(machine.job.phase).toBe('paused');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    machine.job.finish();
    // The end has two sides: the processing counts its task as done, and the shown state goes back
    // to `IDLE`. A page that waits for one of them must not hang when the other comes first.
    await vi.waitFor(() => expect(ext.processing.isTaskAllDone).toBe(true));
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  });

  test('a frame goes round until it is ended', async () => {
    const { ext, machine } = await connect(sn);
    const rounds = vi.fn();
    // Counts the starts that the machine reports, since the extension's own state doesn't show how
    // many rounds there were.
    machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
    await ext.startWalkBorder(FRAME);
    await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(true));
    // With the old firmware a frame shows as a new start for every round, so more than two starts
    // prove that it is sent round again. The other rows aren't held to this number.
    if (sn === OLD) await vi.waitFor(() => expect(rounds.mock.calls.length).toBeGreaterThan(2));
    await ext.stopWalkBorder();
    expect(ext.page.walkBorder.visible).toBe(false);
    // Leaves time for one more round. If the repetition had survived `stopWalkBorder`, the machine
    // would be at work again when its phase is read.
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(machine.job.phase).toBe('idle');
  });
});

describe('the user is not warned of a missing part that his job does not need', () => {
  // Begins the job under watch and tells whether any alarm came. The spy has to be there before
  // `begin`, as the alarm may come together with the start; the 50 ms behind the start leave room
  // for one that comes a little later.
  const isToldBehind = async (ext: FennowMaxExt, begin: () => unknown) => {
    const alarms = vi.spyOn(ext, 'onReceiveError');
    await begin();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await sleep(50);
    return alarms.mock.calls.length > 0;
  };

  test('such as the baseplate below a riser', async () => {
    const { ext, machine, set } = await connect();
    onTestFinished(() => set({ riser: false }));
    set({ baseboard: false, riser: true });
    // Both changes have to be known before the job is sent. In between, the extension could see a
    // machine without any support and refuse the job for that.
    await vi.waitFor(() => expect(ext.page).toMatchObject({ drawerStatus: false, heightenStatus: true }));
    expect(await sendDesign(ext)).toBe('success');
    expect(await isToldBehind(ext, () => machine.pressButton())).toBe(false);
  });

  test("such as the fan, if another phone's job may run after a lost link", async () => {
    const { ext, machine, set, link } = await connect();
    expect(await sendDesign(ext)).toBe('success');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // The order makes the gap: the own job ends, the fan goes and a foreign job starts while
    // nothing is heard. On its return the extension finds a running job and a missing fan, and
    // must see by the task id that this isn't the job it has sent.
    link.loseLink();
    machine.job.finish();
    set({ smokeFan: false });
    machine.configs.taskId = 'of another phone';
    machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
    machine.pressButton();
    // `findLink` is passed as the beginning, so the spy already listens when the connection brings
    // the news.
    expect(await isToldBehind(ext, link.findLink)).toBe(false);
  });
});

test('the alarm of a fan ends when that is back, even when only the LAN was lost meanwhile', async () => {
  const { ext, machine, set } = await connect();
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  set({ smokeFan: false });
  await vi.waitFor(() => expect(ext.deviceErrorManager.hasError).toBe(true));
  // The first argument stands for the LAN and the second for the cloud, so the machine counts as
  // reachable the whole time and no full new connection takes place.
  ext.onConnectStatusChange(false, true);
  // Swallows one report, namely that the fan is back. The alarm can then end only if the extension
  // reads the machine's state when the LAN returns.
  vi.spyOn(ext, 'deviceCmdParsing').mockReturnValueOnce();
  set({ smokeFan: true });
  ext.onConnectStatusChange(true, true);
  await vi.waitFor(() => expect(ext.deviceErrorManager.hasError).toBe(false));
});

test('nobody is told to put the baseplate back while the laser above it burns on', async () => {
  const { ext, machine, set } = await connect();
  onTestFinished(() => set({ baseboard: true }));
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T0' });
  machine.pressButton();
  await vi.waitFor(() => expect(ext.isMoving).toBe(true));
  const told = vi.spyOn(ext, 'emitExtMsg');
  // The laser is at work at this moment, so the message may say that and nothing else.
  // `toMatchObject` also compares the length of a list: a second toast about the baseplate would
  // fail the test.
  set({ baseboard: false });
  const toasts = () => told.mock.calls.filter(([type]) => type === 'ext:native:toast');
  await vi.waitFor(() =>
    expect(toasts()).toMatchObject([['ext:native:toast', { text: 'device.task.working' }]]),
  );
});

test('a cut keeps its air when the machine reports the setting as null', async () => {
  const { ext, machine, phone } = await connect();
  // The harmless `beepEnable` travels in the same notice as a marker. Once it is shown as `false`,
  // the `null` beside it has been handled too, and the program made after that must still contain
  // the strength 3.
  machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', { airassistCut: null, beepEnable: false });
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ beepEnable: false }));
  await prepare(ext);
  expect([...phone.files.values()].some((content) => String(content).includes('M15 S3'))).toBe(true);
});

test.each(['while the phone sleeps', 'and its answers get lost'])(
  'a waiting job does not go on with a stronger head that is put in %s',
  async (how) => {
    const { ext, set, link } = await connect();
    expect(await sendDesign(ext)).toBe('success');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    // With the right head the start goes through. Without this the refusal further down could have
    // another cause than the exchange.
    expect(await ext.job.start()).toBeUndefined();
    const told = vi.spyOn(ext, 'emitExtMsg');
    const isAsleep = how.startsWith('while');
    if (isAsleep) link.loseLink();
    else {
      const lost = new Error('timeout');
      // Two lost answers, so that the question and its first repetition both fail. The head then
      // counts as unknown, and that has to block the start just as a head known to be wrong does.
      vi.spyOn(ext.apis!, 'getProcessHeadType').mockRejectedValueOnce(lost).mockRejectedValueOnce(lost);
    }
    set({ head: 3 });
    if (isAsleep) await link.findLink();
    else await vi.waitFor(() => expect(ext.head.isUnknown).toBe(true));
    // In one case the extension knows the new head, in the other it knows merely that it can't
    // tell. The refusal has the same key in both, and the warning is the same.
    await expect(ext.job.start()).rejects.toMatchObject({ key: 'jobHead' });
    const warning = { text: 'device.fennowmini.not_valid_head', type: 'warning' };
    expect(told).toHaveBeenCalledWith('ext:native:toast', warning);
  },
);

test.each(['', ' while the phone sleeps'])(
  'a stronger head that is put in below a waiting job%s is told, though an answer gets lost',
  async (when) => {
    const { ext, machine, set, link } = await connect();
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    await sendDesign(ext);
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    const told = vi.spyOn(ext, 'emitExtMsg');
    machine.distort = (_, answer, { params }) => {
      // The machine is busy for this one question until the extension has marked the head as
      // unknown, and answers from then on. So at least one answer is lost, and the warning can
      // come only if the extension asks again by itself.
      if (params.type !== 'workhead_ID' || ext.head.isUnknown) return answer;
      throw new MachineRefusal(503, 'busy');
    };
    if (when) link.loseLink();
    set({ head: 3 });
    if (when) await link.findLink();
    const warning = { text: 'device.fennowmini.not_valid_head', type: 'warning' };
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:native:toast', warning));
  },
);

/** Waits for the state, even if it only lasts for a moment. */
const comesTo = (ext: FennowMaxExt, state: MachineState) =>
  new Promise<void>((resolve) => {
    // Listens from the moment of the call, while `vi.waitFor` looks from time to time and may miss
    // a short state. The promise therefore has to be made before the action that brings the state
    // about. Further news after that changes nothing, as a promise is settled once.
    ext.on('UPDATE_DEVICE_INFO', (_, news) => news?.currentStatus === state && resolve());
  });

/** Connects and finishes a job, which the machine's button may then repeat. */
async function connectBehindJob() {
  const connected = await connect();
  const { ext, machine } = connected;
  await sendDesign(ext);
  // Read while the job is still on the machine. The tests give this id back to `prepare` to play a
  // repetition by the button.
  const { taskId } = machine.job.current!;
  machine.pressButton();
  // The listening begins before `finish`, because `FINISH_PROCESS` may give way to the next state
  // at once.
  const finished = comesTo(ext, 'FINISH_PROCESS');
  machine.job.finish();
  await finished;
  return { ...connected, taskId };
}

test("the user is warned when the machine's button repeats a job that was made for another head", async () => {
  const { ext, machine, set, taskId } = await connectBehindJob();
  set({ head: 3 });
  await vi.waitFor(() => expect(ext.page.driving).toBe(3));
  const told = vi.spyOn(ext, 'emitExtMsg');
  // To the app, a repetition is a job that becomes ready with a known task id and without any
  // upload. The id is all that the extension has for finding the head that the job was made for:
  // 2, while 3 is in the machine.
  machine.job.prepare({ kind: 'processing', taskId });
  const warning = { text: 'device.fennowmini.not_valid_head', type: 'warning' };
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:native:toast', warning));
});

test('a paused job does not pass for ready to go on while its baseplate is out', async () => {
  const { ext, machine, set } = await connect();
  await sendDesign(ext);
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await ext.job.pause();
  // No wait follows on purpose: `start` must not rely on an older picture of the machine. The
  // second `start`, with the baseplate back, shows that the refusal hasn't ended the paused job.
  set({ baseboard: false });
  const message = 'device.fennowmini.border_heighten_tip';
  await expect(ext.job.start()).rejects.toMatchObject({ key: 'isNeedHeightenOrDrawer', message });
  set({ baseboard: true });
  await ext.job.start();
});

test('the user is warned when the machine repeats a job without its exhaust fan', async () => {
  const { ext, machine, set, taskId } = await connectBehindJob();
  set({ smokeFan: false });
  // Waits for both facts before the spy is set, so that an alarm counted below belongs to the
  // repeated job and not to the end of the first one or to the removal of the fan.
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ currentStatus: 'IDLE', smokingFan: false }));
  const alarms = vi.spyOn(ext, 'onReceiveError');
  machine.job.prepare({ kind: 'processing', taskId });
  machine.pressButton();
  await vi.waitFor(() => expect(alarms).toHaveBeenCalledOnce());
});

test('the user is warned of a job that was begun with another head while no report came through', async () => {
  const { ext, machine } = await connect();
  await sendDesign(ext);
  const begun = comesTo(ext, 'START_PROCESS');
  machine.pressButton();
  await begun;
  // Changes the part behind the back of the reports, in contrast to `set`. The extension believes
  // in the old head until `refresh` asks for it.
  Object.assign(machine.ways.switches!, { head: 3 });
  const told = vi.spyOn(ext, 'emitExtMsg');
  await ext.head.refresh();
  // After this message the user puts the right head in.
  const warning = { text: 'device.task.working device.fennowmini.not_valid_head', type: 'warning' };
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:native:toast', warning));
});

/** Calls back before each step that the extension takes with its machine or its files. */
function onSteps({ apis, fileHelper }: FennowMaxExt, call: () => void): void {
  // The functions are replaced within the two objects, as the extension keeps using these same
  // objects. The callback runs before the step itself, so a cancel that it starts overtakes a
  // request that is just about to leave.
  for (const owner of [apis, fileHelper] as unknown as Record<string, (...args: unknown[]) => unknown>[]) {
    for (const [name, run] of Object.entries(owner)) {
      if (typeof run !== 'function') continue;
      owner[name] = (...args) => {
        call();
        // Called with its owner as `this`, since a function that uses its neighbours would
        // otherwise lose them.
        return run.apply(owner, args);
      };
    }
  }
}

/**
 * The constants' names show up in the test titles through `$order.name`, just as `send` does; an
 * inline function in the table would leave that place without a useful name.
 */
const frame = (ext: FennowMaxExt) => ext.startWalkBorder(FRAME);
/**
 * The keys serve twice: as the text of the title and as the choice of the call. The rows are `as
 * const`, so a key that doesn't exist here is a type error.
 */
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
  // The program is made before the steps are wrapped, so the count covers the order alone. With
  // `left` at 0, calls before the first round count downwards from there and set off nothing.
  await prepare(ext);
  let left = 0;
  let cancelled: Promise<unknown> | undefined;
  onSteps(ext, () => {
    // Equal to zero at one call per round. The steps that the cancel itself takes drive the number
    // below zero, so a cancel doesn't start a second one.
    if (--left === 0) cancelled = cancels[row.cancel](ext);
  });
  let step = 0;
  // Round 1 cancels at the first step, round 2 at the second, and so on until an order has fewer
  // steps than `left`. If an order took 7 steps, rounds 1 to 7 would be cancelled and the eighth
  // would run through, which ends the loop because `cancelled` has stayed undefined.
  do {
    cancelled = undefined;
    left = ++step;
    // A cancelled order may well reject, and that is no failure here. What counts is the machine's
    // phase afterwards.
    await row.order(ext).catch(() => undefined);
    await cancelled;
    await new Promise((resolve) => setTimeout(resolve, 20));
    // The step is part of both objects, so a failure names the step at which the cancel came too
    // late. After the uncancelled round there is nothing to wait for.
    if (cancelled)
      await vi.waitFor(() => expect({ step, phase: machine.job.phase }).toEqual({ step, phase: 'idle' }));
  } while (cancelled);
  // The last job was not cancelled.
  expect(machine.job.phase).not.toBe('idle');
  // Shows that at least one round was really cancelled; otherwise the loop would have proved
  // nothing.
  expect(step).toBeGreaterThan(1);
});

test('another laser changes the parameters, and a job for the one before is refused', async () => {
  const { ext, machine, set } = await connect();
  expect(ext.elementDataValues().BITMAP_ENGRAVING).toMatchObject({ laser: 'laser_10W', density: 90 });
  await ext.onActive();
  set({ head: 3 });
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ power: 20, laserPower: 'laser_20W' }));
  expect(ext.applyLaserPower()).toBe(true);
  // `batchUpdateLaser` is a mock on this phone. It shows that the change was ordered, but the
  // design keeps its `laser_10W`, and that is why the job below is refused for head 3.
  expect(ext.dataSource!.batchUpdateLaser).toHaveBeenLastCalledWith('laser_20W');
  expect(ext.elementDataValues().BITMAP_ENGRAVING).toMatchObject({ laser: 'laser_20W', density: 60 });
  expect(await sendDesign(ext)).toBe('checkHeadProcess');
  expect(machine.job.phase).toBe('idle');

  // A head without parameters changes none, and the settings show that it is not known.
  const model = () => JSON.stringify(identityRows(ext).at(-1));
  expect(model()).toContain('laser_blue_20w');
  set({ head: 1 });
  await vi.waitFor(() => expect(model()).toContain('unrecognized_laser_model'));
  // The unknown head changes what the settings show and leaves the remembered power at 20, the one
  // of the last head that was known.
  expect(ext.getLaserPowerCache()).toBe(20);
});

test.each(['for long', 'so shortly that the cloud has kept its link'])(
  'a head that was exchanged while the machine was off changes the power, too: off %s',
  async (time) => {
    const { ext, machine, link } = await connect();
    await ext.onActive();
    // Swaps the head in silence. A machine that is off can't report it, so the new power has to
    // come from a question after the return.
    const exchange = () => Object.assign(machine.ways.switches!, { head: 3 });
    if (time === 'for long') {
      link.loseLink();
      exchange();
      await link.findLink();
    } else {
      // The short absence doesn't cut the simulated link. The extension merely hears that the LAN
      // went and came back while the cloud stayed, and this change alone must lead to a new look
      // at the head.
      ext.onConnectStatusChange(false, true);
      exchange();
      ext.onConnectStatusChange(true, true);
    }
    const changed = { power: 20, historyLaserPower: 20, laserPower: 'laser_20W' };
    await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(changed));
  },
);

test.each(['for long', 'so shortly that the cloud has kept its link'])(
  'the native screens hear where another phone has moved the red cross while this one was away: away %s',
  async (time) => {
    const { ext, link } = await connect();
    // A second connection to the same machine plays the other phone.
    const other = await connect();
    const told = vi.fn();
    ext.on('autoReportPoint', told);
    const isLong = time === 'for long';
    if (isLong) link.loseLink();
    else ext.onConnectStatusChange(false, true);
    // Drops the reports at this extension during the foreign move, so that the place can't get
    // through by the ordinary way. They are let in again before the return, as the answer to the
    // new connection has to be heard.
    const missed = vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
    await other.ext.moveGoTo({ x: 100, y: 120 });
    missed.mockRestore();
    if (isLong) await link.findLink();
    else ext.onConnectStatusChange(true, true);
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith({ x: 100, y: 120 }));
  },
);

test.each(['job', 'stopped job', 'homing'])(
  'the native screens hear where a %s has left the red cross',
  async (work) => {
    const { ext, machine } = await connect();
    // Puts the cross away from 0, 0 first. Homing would otherwise change nothing that could be
    // told.
    await ext.moveGoTo({ x: 100, y: 120 });
    const told = vi.fn();
    ext.on('autoReportPoint', told);
    if (work === 'homing') await ext.resetHome();
    else {
      // The program goes to 30, 40, burns to 50, 40 and returns to 0, 0. The finished job is
      // therefore expected at 0, 0, and the one stopped right after its start at 30, 40. Homing
      // ends at 0, 0 as well.
      machine.program = { motion: 'G90\nG0X30Y40\nG1X50Y40S500\nG0X0Y0\n' };
      machine.job.prepare({ kind: 'processing', taskId: 'T1' });
      machine.pressButton();
      await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
      machine.job[work === 'job' ? 'finish' : 'stop']();
    }
    const place = work === 'stopped job' ? { x: 30, y: 40 } : { x: 0, y: 0 };
    // Looks at the last message, as places on the way may have been told before it.
    await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith(place));
  },
);

describe('what stands in the way of a job', () => {
  // A row names the changed part, the check that refuses and the code that pages of others get for
  // it. One part is wrong per row, so the order of the checks plays no role here.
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
    // The first report shows that the machine has spoken. The short pause lets the extension take
    // it in, together with a second report if one change causes two.
    await new Promise((resolve) => setTimeout(resolve, 30));
    expect(await sendDesign(ext)).toBe(check);
    expect(ext.resolveCheckCode(check)).toBe(code);
    // The same obstacle seen by a caller that sends nothing: the key names the check, while code
    // and message stay at -1 and empty. Such a caller has to go by the key.
    await expect(ext.checkDataBeforeProcess()).rejects.toMatchObject({ code: -1, key: check, message: '' });
  });
});

test('a job that may set its material on fire, and one for a machine at work, are refused', async () => {
  const { ext, machine } = await connect();
  ext.setNativeProcessingParams([{ power: 95, speed: 8 }]);
  // Power 95 at speed 8 is a danger only without the flame alarm. It is still on here, so the
  // answer is `false`; after `setFlameAlarm(0)` the same values are refused.
  expect(ext.checkIsFlammability()).toBe(false);
  await ext.setFlameAlarm(0);
  expect(await sendDesign(ext)).toBe('flammability');
  // The user's "go on anyway" counts for one call only.
  const answers = { ignoreKeys: ['flammability'] };
  await ext.checkDataBeforeProcess(answers);
  // The check just before was told to ignore the danger, and this call without an answer is
  // refused all the same. An accepted risk must not stick to the extension, not even after the job
  // was sent with it.
  expect(await send(ext)).toBe('flammability');
  expect(await send(ext, answers)).toBe('success');
  machine.job.stop();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  expect(await send(ext)).toBe('flammability');
  await ext.setFlameAlarm(1);
  expect(await sendDesign(ext)).toBe('success');
  // Another phone has switched it off again, and the machine doesn't report that.
  machine.job.stop();
  // The extension has last set the alarm to 1 itself and would take it for switched on. The
  // refusal proves that the machine is asked anew when a job is sent.
  machine.configs.flameLevelHLSelect = 0;
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  expect(await sendDesign(ext)).toBe('flammability');
  await ext.setFlameAlarm(1);
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  // The machine is at work, so the check `idle` refuses, and the running job isn't disturbed by
  // the attempt.
  expect(await sendDesign(ext)).toBe('idle');
  expect(machine.job.phase).toBe('running');
});

test("a harmless job of the native screens does not make the page's next job pass as harmless", async () => {
  const { ext } = await connect();
  await ext.setFlameAlarm(0);
  ext.setNativeProcessingParams([{ power: 20, speed: 100 }]);
  expect(await sendDesign(ext)).toBe('success');
  const { displays } = ext.dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  // Makes the page's own cut dangerous directly in the design, without any new word from the
  // native side. After `prepare` the design's values must count, and no longer the harmless 20 at
  // 100 announced before.
  Object.assign(displays.get('a')!.data.VECTOR_CUTTING!.parameter.customize!, { power: 95, speed: 8 });
  await prepare(ext);
  expect(ext.checkIsFlammability()).toBe(true);
});

function leaveIn(mode: string, { dataSource }: FennowMaxExt): void {
  // Moves the data of the plane mode under another mode's name and removes the rest, so the
  // project looks as if it had been left in that mode. `LASER_PLANE` has to exist when this is
  // called, and is gone afterwards.
  const device = dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  Object.assign(device, { mode, data: { [mode]: device.data.LASER_PLANE } });
}

test('the head does not follow a curved piece that another machine has measured', async () => {
  const { ext, phone } = await connect();
  // The measured surface lies on the phone and not in the project. It is there for any machine
  // that works from this folder, so its mere presence must not decide.
  phone.files.set('curve/surface.txt', 'measured');
  leaveIn('CURVE_PROCESS', ext);
  await prepare(ext);
  // The choice can be read from the function name handed to the kit; the resulting program
  // wouldn't show it as plainly.
  expect(phone.kitCalls).toContainEqual(['genGCode', expect.objectContaining({ funcName: 'genGCodeSync' })]);
});

test("a project for another machine's rotary attachment needs fan, board and lock like any other", async () => {
  const { ext, set } = await connect();
  leaveIn('LASER_CYLINDER', ext);
  set({ smokeFan: false });
  await vi.waitFor(() => expect(ext.deviceInfo.smokingFan).toBe(false));
  expect(await sendDesign(ext)).toBe('isNeedSmokingFan');
  // The fan is still missing, yet now the support is named: with both gone, the check for
  // baseplate or riser comes before the one for the fan. This time nothing waits for the report
  // either.
  set({ baseboard: false });
  expect(await sendDesign(ext)).toBe('isNeedHeightenOrDrawer');
});

test('a job is refused when one part of it was set up for a stronger head', async () => {
  const { ext } = await connect();
  const design = (await ext.getCanvasData()) as unknown as { id: string }[];
  const { displays } = ext.dataSource!.currentDeviceData as unknown as CanvasDeviceData;
  // The second element is a copy with its own id. Its settings are cloned deeply, as a shared
  // object would make the change to `b` below a change to `a` too, and the test couldn't tell
  // whether more than the first part is looked at.
  design.push({ ...design[0]!, id: 'b' });
  displays.set('b', structuredClone(displays.get('a')!));
  // With equal settings the job passes, so the later refusal comes from the laser of `b` alone.
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  Object.assign(displays.get('b')!.data.VECTOR_CUTTING!.parameter.customize!, { laser: 'laser_20W' });
  expect(await sendDesign(ext)).toBe('checkHeadProcess');
});

test.each(['while it is connected', 'while the app is closed'])(
  'a program of the native side is refused with a stronger head than it was made for, put in %s',
  async (time) => {
    let { ext, machine, phone, set, link } = await connect();
    // Text and time are written together, since the native side leaves nothing else behind. The
    // text is the same in both calls; just the time tells a new program from the one that is
    // already known.
    const write = (written: number) => {
      phone.files.set('task/gcode.txt', 'G90\nG1X40Y10S1000F600\n');
      phone.times.set('task/gcode.txt', written);
    };
    write(1);
    // The app is gone before the head is exchanged, so it hears nothing of it. What it knew about
    // the program has to survive on the phone for the next start to refuse it.
    if (time === 'while the app is closed') link.close();
    set({ head: 3 });
    if (time === 'while the app is closed') ({ ext } = await connect(NEW, phone));
    await vi.waitFor(() => expect(ext.page.driving).toBe(3));
    expect(await send(ext)).toBe('programHead');
    expect(machine.job.phase).toBe('idle');
    // The refusal is a question to the user: with the key ignored, the same program is accepted.
    expect(await send(ext, { ignoreKeys: ['programHead'] })).toBe('success');
    await ext.job.cancel();
    // A later time means that the program was written again, now with head 3 in the machine. It
    // counts as made for that head and needs no answer.
    write(2);
    expect(await send(ext)).toBe('success');
  },
);

test.each([
  { name: 'was broken off while the app was closed', isHeard: false },
  { name: 'was heard to end', isHeard: true },
])('a job that $name is reported at the next start only if that is news', async ({ isHeard }) => {
  // `startFastClock` runs at once and returns its undoing, which is what `onTestFinished` gets.
  // The long rests further down would otherwise take their real time.
  onTestFinished(startFastClock());
  // The store of tasks hangs on the class, so jobs from earlier tests would be in it. A fresh
  // database makes sure that a toast can only concern this job.
  BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
  const { ext, machine, phone, link } = await connect();
  const shows = (status: string) => vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
  expect(await sendDesign(ext)).toBe('success');
  await shows('BEFORE_START');
  machine.pressButton();
  await shows('START_PROCESS');
  await sleep(1000);
  if (isHeard) {
    machine.job.stop();
    await shows('IDLE');
  }
  // In the unheard case the job stops after this, so the app knows it as running when it closes.
  // In the heard case it is over already, and the second `stop` brings no news.
  link.close();
  machine.job.stop();
  const { ext: next } = await connect(NEW, phone);
  const told = vi.spyOn(next, 'emitExtMsg');
  // A machine that stands still may just be resting between two steps of a job. Until the longest
  // such rest is over, the extension can't call the job broken off, so an earlier look would prove
  // nothing.
  await sleep(LONGEST_REST_MS + 5000);
  expect(told.mock.calls.filter(([name]) => name === 'ext:native:toast')).toHaveLength(isHeard ? 0 : 1);
});

type Bench = Awaited<ReturnType<typeof connect>>;

/** Each one loses the machine, and answers how to find it again. */
const gaps: Record<string, (bench: Bench) => () => Promise<unknown>> = {
  'the app is closed': ({ link, phone }) => {
    link.close();
    return () => connect(NEW, phone);
  },
  'the link is lost': ({ link }) => {
    link.loseLink();
    return link.findLink;
  },
  'the phone sleeps': ({ ext }) => {
    // Neither the link nor the app ends here. The reports merely pass unheard, and after waking up
    // one reading of the state has to make up for them.
    const reports = vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
    return async () => {
      reports.mockRestore();
      await ext.processing.readState();
    };
  },
};

test.each(Object.keys(gaps))(
  'a job that was broken off while %s is reported once, after the job of another phone and not before',
  async (gap) => {
    onTestFinished(startFastClock());
    BaseProcessManager.setTaskStore(new ProcessingTaskStore(new IDBFactory()));
    const bench = await connect();
    const { ext, machine } = bench;
    expect(await sendDesign(ext)).toBe('success');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await sleep(1000);
    // Spied on the prototype, because the restart of the app creates a second extension whose
    // messages count as well. The prototype is shared with the other tests, so the spy has to be
    // removed.
    const told = vi.spyOn(FennowMaxExt.prototype, 'emitExtMsg');
    onTestFinished(() => told.mockRestore());
    const toasts = () => told.mock.calls.filter(([name]) => name === 'ext:native:toast').length;
    // The machine is lost with this call, and what comes back is the way to find it again. In
    // between the own job is broken off and a foreign one gets ready, with its id in the machine's
    // settings.
    const comeBack = gaps[gap]!(bench);
    machine.job.stop();
    machine.configs.taskId = 'of another phone';
    machine.job.prepare({ kind: 'processing', taskId: 'of another phone' });
    await sleep(1000);
    await comeBack();
    await sleep(LONGEST_REST_MS + 5000);
    machine.pressButton();
    await sleep(LONGEST_REST_MS + 5000);
    // Both long waits have passed by now, one with the foreign job waiting and one with it
    // running. The message about the own job would be misleading during either, so it has to be
    // held back.
    expect(toasts()).toBe(0);
    machine.job.finish();
    // After the foreign job the machine must first stand still for longer than any rest. Then the
    // held message comes, and twice the time also shows that it comes once.
    await sleep(2 * LONGEST_REST_MS);
    expect(toasts()).toBe(1);
  },
);

test('a job of the native screens is not judged by the head for which the page has made its last job', async () => {
  const { ext, phone, set } = await connect();
  const exchange = async (head: number) => {
    set({ head });
    await vi.waitFor(() => expect(ext.page.driving).toBe(head));
  };
  onTestFinished(() => set({ head: 2 }));
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  // The page's last job was made for head 2. Were the native program judged by that, it would be
  // refused with head 3; it was written after the exchange and so belongs to 3.
  await exchange(3);
  phone.files.set('task/gcode.txt', 'native');
  phone.times.set('task/gcode.txt', Date.now());
  await ext.setNativeProcessingParams([]);
  expect(await send(ext)).toBe('success');
  await ext.job.cancel();
  await exchange(2);
  // The counterpart: the unchanged program is now bound to head 3 and is refused once 2 is back
  // in.
  expect(await send(ext)).toBe('programHead');
});

test('a job that was made before a calibration is refused until it is made again: it would be burnt in the wrong place', async () => {
  const { ext } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  // New calibration data move the place where the laser hits, while the finished program has the
  // old offset worked into its coordinates.
  expect(await ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')).toBe(true);
  expect(await send(ext)).toBe('calibration');
  // Running the job again takes the old program along, so the refusal stays. `sendDesign` makes a
  // new program and gets through.
  await ext.processing.repeatProcess();
  expect(await send(ext)).toBe('calibration');
  expect(await sendDesign(ext)).toBe('success');
});

test.each([
  ['a job', sendDesign],
  ['the cross of a calibration', (ext: FennowMaxExt) => ext.uploadCalibLaserGcode(3)],
])('%s that waits for its button warns of a head with another power', async (_, order) => {
  const { ext, set } = await connect();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const warnings = () => told.mock.calls.filter(([type]) => type === 'ext:native:toast').length;
  await order(ext);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  set({ head: 3 });
  await vi.waitFor(() => expect(warnings()).toBe(1));
  set({ head: 2 });
  // Waits until the right head is known before it counts again. The number must stay at 1: neither
  // the return of head 2 nor a repeated report of head 3 may add a warning.
  await vi.waitFor(() => expect(ext.page.driving).toBe(2));
  expect(warnings()).toBe(1);
});

test('a job also warns of a head with another power if that is put in while the job is sent', async () => {
  const { ext, set } = await connect();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const { uploadGcode } = ext.apis!;
  // Exchanges the head in the middle of sending: the checks are over, the upload hasn't begun. The
  // wrapper waits until the extension has seen head 3, so the report comes before the job is on
  // its way and must not be forgotten when the job gets ready.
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

test('after a refused cross, the app warns of no other head', async () => {
  const { ext, set } = await connect();
  // The machine takes no cross from this extension, so nothing of its own can be waiting. A head
  // remembered for the failed attempt would be a trap for the next job.
  vi.spyOn(ext.apis!, 'uploadGcode').mockRejectedValueOnce({ code: 500 });
  await expect(ext.uploadCalibLaserGcode(3)).rejects.toMatchObject({ code: 500 });
  set({ head: 3 });
  const other = await connect();
  // The cross of the other phone is made with head 3 in place. The first extension sees it wait
  // and may start it: its own refused attempt with head 2 has no say in this.
  await other.ext.uploadCalibLaserGcode(3);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  expect(await ext.job.start()).toBeUndefined();
});

test('a job is not sent when another head is put in after its checks', async () => {
  const { ext, machine, set } = await connect();
  const { getSnCode } = ext.apis!;
  // The serial number is asked for once the checks have passed and before the upload. Unlike an
  // exchange during the upload itself, this one is early enough for the job to be held back, so
  // `send` rejects and the check's key is found in `cause`.
  ext.apis!.getSnCode = async <T>(request?: DeviceRequest) => {
    set({ head: 3 });
    await vi.waitFor(() => expect(ext.page.driving).toBe(3));
    return getSnCode!<T>(request);
  };
  await expect(sendDesign(ext)).rejects.toMatchObject({ cause: { key: 'checkHeadProcess' } });
  expect(machine.job.phase).toBe('idle');
});

test('a job whose package a full phone has left empty is not sent', async () => {
  const { ext } = await connect();
  const upload = vi.spyOn(ext.apis!, 'uploadGcode');
  // The zip step still reports success, as it may on a phone without space. The empty content
  // shows up when the package is read, and the upload must not be reached with it.
  vi.spyOn(ext.fileHelper, 'readBlob').mockResolvedValue(new Blob());
  await expect(sendDesign(ext)).rejects.toThrow('uploadGCodeError');
  expect(upload).not.toHaveBeenCalled();
});

test.each([
  ['head', { head: 3 }, 'laser_20W'],
  ['support', { riser: true, baseboard: false }, 'laser_10W'],
])('a job that is run again needs its own %s, whatever was made since', async (_, parts, laser) => {
  const { ext, machine, phone, set } = await connect();
  onTestFinished(() => set({ riser: false }));
  expect(await sendDesign(ext)).toBe('success');
  machine.job.stop();
  set(parts);
  // Waits until the extension knows the head that is in the machine now. In the row about the
  // support the head stays the same.
  await vi.waitFor(() => expect(ext.page).toMatchObject({ driving: machine.ways.switches!.head }));
  const [display] = ext.dataSource!.currentDeviceData.displays.values();
  Object.assign(display!.data.VECTOR_CUTTING!.parameter.customize!, { laser });
  // Makes a newer program that fits the changed machine, then goes back to the first job. If the
  // check looked at the latest design or at the file's new time, it would pass; it has to look at
  // what the repeated job itself needs.
  await prepare(ext);
  phone.times.set('task/gcode.txt', Date.now());
  await ext.processing.repeatProcess();
  await expect(send(ext)).rejects.toThrow('uploadGCodeError');
  expect(machine.job.phase).toBe('idle');
});

function changeDesign({ dataSource }: FennowMaxExt, values: object): void {
  // Changes the first element's cut in place. Values that aren't given stay as they are, and the
  // program on the phone doesn't follow until `prepare` is called.
  const [display] = dataSource!.currentDeviceData.displays.values();
  Object.assign(display!.data.VECTOR_CUTTING!.parameter.customize!, values);
}

const waysBack: [string, (ext: FennowMaxExt, taskId: string) => Promise<unknown>][] = [
  ['is run once more', (ext) => ext.processing.repeatProcess()],
  ['comes back out of the history', (ext, taskId) => ext.processing.copyProcessSource(taskId)],
];
/**
 * Names its laser, while `flammable` leaves it open. A design can thus be made dangerous for
 * whichever laser it already has, and going back to harmless also restores the 10 W one.
 */
const harmless = { power: 20, speed: 80, laser: 'laser_10W' };
const flammable = { power: 95, speed: 8 };

// Both directions are tried in both ways of coming back. The harmless job has to pass although a
// dangerous one for a stronger laser was made after it; the dangerous one has to be refused
// although the latest design is harmless.
test.each(
  waysBack.flatMap(([way, choose]) => [
    {
      job: 'harmless',
      design: harmless,
      since: { ...flammable, laser: 'laser_20W' },
      result: 'success',
      way,
      choose,
    },
    { job: 'flammable', design: flammable, since: harmless, result: 'flammability', way, choose },
  ]),
)('a $job job that $way is judged by itself, and not by what was made since', async (row) => {
  const { design, since, result, choose } = row;
  const { ext, machine } = await connect();
  await ext.setFlameAlarm(0);
  changeDesign(ext, design);
  await prepare(ext);
  // The dangerous job, too, has to be sent once before it can come back, hence the answer given in
  // advance. It must not count for the last `send` below.
  expect(await send(ext, { ignoreKeys: ['flammability'] })).toBe('success');
  // Taken before the next `prepare`, after which the current task may be another one.
  const { id } = ext.taskManager.getTask('');
  machine.job.stop();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  changeDesign(ext, since);
  await prepare(ext);
  await choose(ext, id);
  expect(await send(ext)).toBe(result);
});

test('a job out of the history is refused with a stronger head, though another was made for that since', async () => {
  const { ext, machine, phone, set } = await connect();
  const exchange = async (head: number) => {
    set({ head });
    await vi.waitFor(() => expect(ext.page.driving).toBe(head));
  };
  expect(await sendDesign(ext)).toBe('success');
  const { id } = ext.taskManager.getTask('');
  machine.job.stop();
  // The newest program is made with head 3, then head 2 returns and the old job is fetched from
  // the history. Two programs with different heads are now known, and the id has to lead to the
  // right one.
  await exchange(3);
  changeDesign(ext, { laser: 'laser_20W' });
  await prepare(ext);
  await exchange(2);
  expect(await ext.processing.copyProcessSource(id)).toBe(id);
  // Copying gives the program's file a new time, as if the native side had just written it. The
  // copy must still keep its bond to head 2, so the send with head 3 is refused.
  phone.times.set('task/gcode.txt', Date.now());
  await exchange(3);
  expect(await send(ext)).toBe('programHead');
});

test('a job that the native screens have made is sent, and not the last one that a page was to run once more', async () => {
  const { ext, machine, phone } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  // Since then the machine was calibrated.
  expect(await ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')).toBe(true);
  // Leaves an order to repeat the page's last job, which would be refused because of the
  // calibration. The native program that comes after it must replace this order, and `success`
  // together with the text `native` shows that it did.
  await ext.processing.repeatProcess();
  phone.files.set('task/gcode.txt', 'native');
  await ext.setNativeProcessingParams([]);
  expect(await send(ext)).toBe('success');
  expect(machine.program?.motion).toBe('native');
});

test('a job of the native screens is sent as it was when the order came, however slowly the machine answers', async () => {
  const { ext, machine, phone, set } = await connect();
  const write = (text: string) => phone.files.set('task/gcode.txt', text);
  write('native');
  // Makes a window in which the file can change: with 100 ms per answer, the sending still waits
  // for the machine when the text is replaced after 50 ms. The program therefore has to be taken
  // when the order comes, not when the upload begins.
  set({ answerDelay: 100 });
  const sending = send(ext);
  await sleep(50);
  write('of another machine');
  expect(await sending).toBe('success');
  expect(machine.program?.motion).toBe('native');
});

test('a job of the native screens that may catch fire is refused, though a harmless one is announced while it is checked', async () => {
  const { ext, phone, set } = await connect();
  await ext.setFlameAlarm(0);
  phone.files.set('task/gcode.txt', 'native');
  await ext.setNativeProcessingParams([{ power: 95, speed: 8 }]);
  set({ answerDelay: 100 });
  // Not awaited, so the harmless values arrive while the checks still wait for the slow machine.
  // The verdict belongs to the values at the time of the order.
  const sending = send(ext);
  await ext.setNativeProcessingParams([{ power: 20, speed: 100 }]);
  expect(await sending).toBe('flammability');
  // The next question is judged by the newer values, so the running check held on to its own ones
  // without keeping the later ones out.
  expect(ext.checkIsFlammability()).toBe(false);
});

test('after a new start the app still knows for which head the job was made that waits', async () => {
  const { ext, set, phone, link } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // The exchange happens with the app closed, so the new extension has to compare the head that it
  // finds with something kept on the phone. The extension itself is new and remembers nothing.
  link.close();
  set({ head: 3 });
  const next = await connect(NEW, phone);
  expect(next.ext.job.state.stage).toBe('BEFORE_START');
  await expect(next.ext.job.start()).rejects.toMatchObject({ key: 'jobHead' });
  set({ head: 2 });
  await vi.waitFor(() => expect(next.ext.page.driving).toBe(2));
  // The job is still good. With its own head back in place the start goes through, so the refusal
  // must not have dropped it.
  expect(await next.ext.job.start()).toBeUndefined();
});

test('a job is judged by its own design, too, when it is run again after a restart of the app', async () => {
  const { ext, machine, phone, link } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  link.close();
  const { ext: next, set } = await connect(NEW, phone);
  // The new extension takes over a job that it hasn't sent. What it knows of the design at the
  // repetition below comes from the phone.
  next.processing.intoProcessing();
  machine.job.finish();
  await vi.waitFor(() => expect(next.deviceInfo.currentStatus).toBe('IDLE'));
  // The design was made with a `focalLen` of 3. The head moves over the piece and measures it at a
  // thickness of 20, so the job's own height no longer fits, and the check has to name that.
  set({ thickness: 20 });
  await next.moveGoToWithCheck({ x: 100, y: 100 });
  await next.autoFocus();
  await next.processing.repeatProcess();
  expect(await send(next)).toBe('materialHeight');
});

test('after a new start the app still knows that a job of the native screens may catch fire', async () => {
  const { ext, phone, link } = await connect();
  await ext.setFlameAlarm(0);
  ext.setNativeProcessingParams([{ power: 95, speed: 8 }]);
  // The values were announced but no job was sent with them, so the announcement itself must
  // already have put them on the phone.
  link.close();
  const next = await connect(NEW, phone);
  expect(next.ext.checkIsFlammability()).toBe(true);
});

test.each([
  ['is slow', () => sleep(50)],
  ['loses an answer', () => Promise.reject(new Error('timeout'))],
])(
  'a job that waits is taken back at the first tap after a new start of the app, when the phone %s',
  async (_, answer) => {
    const { ext, machine, phone, link } = await connect();
    expect(await sendDesign(ext)).toBe('success');
    link.close();
    const { exists } = phone.fs;
    const asked = new Set<string>();
    vi.spyOn(phone.fs, 'exists').mockImplementation(async (path) => {
      // The first question about a path is slow or fails, and later ones get the true answer. The
      // path is noted before the waiting, so a second question asked meanwhile isn't held up too.
      const isFirst = !asked.has(path);
      asked.add(path);
      if (isFirst) await answer();
      return exists(path);
    });
    const next = await connect(NEW, phone);
    // The new start itself must leave the waiting job alone. A single `cancelUpload` then has to
    // work, although the extension may not have found out yet which files belong to the job.
    expect(machine.job.phase).toBe('ready');
    await next.ext.job.cancelUpload();
    expect(machine.job.phase).toBe('idle');
  },
);

test('a job that this page has sent is taken back though the phone does not answer about its files', async () => {
  const { ext, machine } = await connect();
  const { exists } = ext.fileHelper;
  // Answers as usual until the job is on the machine, since the sending itself needs the phone's
  // files. From then on the promise stays open for good, so a cancel that waited for it would
  // hang.
  vi.spyOn(ext.fileHelper, 'exists').mockImplementation((path) =>
    machine.job.phase === 'ready' ? new Promise(() => undefined) : exists(path),
  );
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  await ext.job.cancelUpload();
  expect(machine.job.phase).toBe('idle');
});

test.each(['cancelProcessing', 'cancelUploadGCode'] as const)(
  'pages of others pause a job and end it by `%s` of the machine itself',
  async (call) => {
    const { ext, machine } = await connect();
    expect(await sendDesign(ext)).toBe('success');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    await ext.pauseProcessing();
    expect(machine.job.phase).toBe('paused');
    await ext[call]();
    expect(machine.job.phase).toBe('idle');
  },
);

test('the end of a job is not taken for that of the one before, which was cancelled', async () => {
  const { ext, machine, link } = await connect();
  const states: unknown[] = [];
  ext.on('UPDATE_DEVICE_INFO', (_, news) => news?.currentStatus && states.push(news.currentStatus));
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  await vi.waitFor(() => expect(states).toContain('CANCEL_PROCESS'));
  link.loseLink();
  // The job that follows has to become ready unheard. If the machine still had a connection, its
  // report would tell the extension that a new job has begun, and the mix-up couldn't arise.
  await vi.waitFor(() => expect(machine.connections).toBe(0));
  machine.job.prepare({ kind: 'processing', taskId: 'next' });
  await link.findLink();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Forgets the states of the cancelled job and of the start, so that what is found below belongs
  // to the second end.
  states.length = 0;
  machine.job.finish();
  await vi.waitFor(() => expect(states).toContain('IDLE'));
  // `IDLE` alone would also follow a cancel. The finish before it gets lost if the extension still
  // believes that the job at its end is the cancelled one.
  expect(states).toContain('FINISH_PROCESS');
});

test('a job that begins while the machine is asked for its state is shown', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const { getTaskId } = ext.apis!;
  // Lets the job start while the question is under way, and answers after the start has been
  // shown. The reading is then older than the report, and must not set the state back to
  // `BEFORE_START`.
  ext.apis!.getTaskId = async () => {
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    return getTaskId!();
  };
  await ext.processing.onActive();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('does not move its head to a place that it can’t reach', async () => {
  const { ext } = await connect();
  await ext.moveGoTo({ x: 100, y: 100 });
  // Too far, below the range, not a number and infinite. The last two need care, as a comparison
  // such as `x > limit` is false for `NaN` and would let it pass.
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
  // Asks the machine and not the extension: the head still stands at 100, 100, so none of the
  // refused orders has reached it.
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
});

test.each([
  {
    name: 'a measurement',
    behind: 'getAttitude',
    begin: (ext: FennowMaxExt) => ext.measure({ x: 100, y: 100 }),
  },
  {
    name: 'a move',
    behind: 'isResetInterrupt',
    begin: (ext: FennowMaxExt) => ext.moveGoToWithCheck({ x: 100, y: 100 }),
  },
])('$name does not move the head if the lid was opened after the checks', async ({ behind, begin }) => {
  const { ext, machine } = await connect();
  onTestFinished(() => machine.setSwitches({ lidOpen: false }));
  const ask = ext.apis![behind as 'getAttitude']!;
  const move = vi.fn();
  // Takes the place of the last question before the movement. It opens the lid, waits until the
  // extension has seen that and then gives the normal answer, so the earlier checks have passed
  // with a closed lid and a second look is needed.
  const openLid = async () => {
    machine.setSwitches({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(false));
    return ask();
  };
  Object.assign(ext.apis!, { [behind]: openLid, moveHead: move, measure: move });
  // The refusal may arrive as an object with a key or as a plain text; either way it ends with the
  // name of the lid's check.
  expect(await begin(ext).catch((error) => error.key ?? error)).toMatch(/gap$/);
  expect(move).not.toHaveBeenCalled();
});

test('a job does not replace the one that another phone has sent meanwhile', async () => {
  const { ext, machine } = await connect();
  onTestFinished(() => void Object.assign(machine, { distort: undefined }));
  machine.distort = (name, answer) => {
    // The foreign job gets ready at the moment when the machine answers the upload. From here on,
    // whatever the extension sends next would take the place of that job, so it has to give up.
    if (name === 'PUT /filetransfer/upload') machine.job.prepare({ kind: 'processing', taskId: 'others' });
    return answer;
  };
  await expect(sendDesign(ext)).rejects.toThrow();
  expect(machine.job.current?.taskId).toBe('others');
});

test('neither moves its head nor takes marks during the job of another phone', async () => {
  const { ext, machine } = await connect();
  await ext.moveGoTo({ x: 100, y: 100 });
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T2' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  await expect(ext.uploadCalibLaserGcode(3)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.job.current?.taskId).toBe('T2');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const hear = vi.fn();
  // Listens from here on. After this the extension is asked to move, to burn a cross, to open the
  // sheet and to cancel a flow, and not one of these may send a command to the machine at work.
  machine.on('command', hear);
  await expect(ext.moveGoTo({ x: 50, y: 50 })).rejects.toThrow();
  await expect(ext.uploadCalibLaserGcode(3)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // This sheet asks the user to put paper below the laser.
  openLaserCalibration(ext);
  expect(ext.page.calibModalVisible).not.toBe(true);
  // The sheet may have been open since before that job. After the job's end there is no cross to go on with.
  const flow = calibLaserFlow(ext);
  // The event tells of the foreign job's end. This flow has sent no cross, so it has no marks that
  // the user could go on with.
  flow.handleProcessingEvent('FINISH_PROCESS');
  expect(flow.state.overlayReady).toBe(false);
  await flow.cancel();
  expect(hear).not.toHaveBeenCalled();
});

test("leaving a calibration that has not sent anything yet does not end another phone's job that rests between two steps", async () => {
  const { ext, machine } = await connect();
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T3' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Isn't awaited yet: the flow is begun and left while the other job rests. A stop sent now would
  // hit that job, although the machine seems to stand still.
  const rest = restBetweenSteps(machine, 4000);
  await vi.waitFor(() => expect(ext.isJobAtRest).toBe(true));
  const flow = calibLaserFlow(ext);
  const burning = flow.process(2);
  // `process` is still under way and hasn't sent its cross. Leaving makes it answer `false`
  // instead of carrying on afterwards.
  await flow.leave();
  expect(await burning).toBe(false);
  await rest;
  // A stop that came during the rest would be repeated as soon as the machine is seen at work.
  await sleep(1000);
  expect(machine.job).toMatchObject({ phase: 'running', current: { taskId: 'T3' } });
});

test('marks of a calibration that wait for the button are dropped when the machine is left', async () => {
  const { ext, machine } = await connect();
  await ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  expect(machine.job.phase).toBe('ready');
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('marks of a calibration that wait for the button are also dropped when the app is restarted, but a job is not', async () => {
  const { ext, machine, phone, link } = await connect();
  await ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(machine.job.phase).toBe('ready'));
  link.close();
  const next = await connect(NEW, phone);
  // Nobody has asked for the cancel: the new start finds the waiting marks, recognises them as its
  // own and takes them back.
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  await next.ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(next.ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  machine.pressButton();
  // These marks are burnt to the end. The record of them must not be applied to the design that is
  // sent next.
  const finished = comesTo(next.ext, 'FINISH_PROCESS');
  machine.job.finish();
  await finished;
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  expect(await sendDesign(next.ext)).toBe('success');
  next.link.close();
  const { ext: last } = await connect(NEW, phone);
  await vi.waitFor(() => expect(last.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // Waits until the extension has decided about runs left over from before. The phase would be
  // `ready` just before that decision too, so an earlier look would say nothing.
  await last.runs.settle();
  expect(machine.job.phase).toBe('ready');
});

test('a job without a task id that waits after burnt marks is not taken for those marks', async () => {
  const { ext, machine, phone, link } = await connect();
  await ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  link.close();
  // Prepared after the app was closed while its marks were burning. The extension knows of marks,
  // and finds a job without an id: a missing id must not be read as a match.
  machine.job.prepare({ kind: 'processing' });
  const { ext: next } = await connect(NEW, phone);
  await next.runs.settle();
  expect(machine.job.phase).toBe('ready');
});

test('marks of a calibration that wait for the button are also dropped by a machine that is too busy at first', async () => {
  const { ext, machine } = await connect();
  await ext.calibration.uploadCalibLaserGcode(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // The first cancel is turned away. `endFrameAndRuns` returns without an error even so, and the
  // marks go later, so the extension has to repeat the cancel by itself.
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValueOnce({ code: 503, msg: 'busy' });
  await ext.endFrameAndRuns();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test("the user is told once that the cancel of a calibration's marks was refused", async () => {
  const { ext, set } = await connect();
  // Takes the calibration's own checks out of the way, with the answer that nothing stands against
  // it. The test can then reach the marks without setting up the whole machine.
  vi.spyOn(ext, 'calibCheck').mockResolvedValue(['', undefined]);
  const flow = calibLaserFlow(ext);
  await flow.process(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  set({ refuses: true });
  const tell = vi.spyOn(ext, 'showMessage');
  await flow.cancel();
  // The cancel may be tried again in the background. The pause gives such attempts time to fail,
  // and none of them may bring a second message.
  await sleep(500);
  expect(tell.mock.calls.map(([{ key }]) => key)).toEqual(['device.common.not_stopped']);
});

test('no cross is sent while a slow machine still answers the cancel of the calibration', async () => {
  const { ext, set } = await connect();
  vi.spyOn(ext, 'calibCheck').mockResolvedValue(['', undefined]);
  const flow = calibLaserFlow(ext);
  set({ answerDelay: 100 });
  // Not awaited, so `process` is called while the cancel is still unanswered. A cross sent now
  // could be hit by that cancel or outlive it; `false` means that none was sent.
  const cancelled = flow.cancel();
  expect(await flow.process(2)).toBe(false);
  await cancelled;
});

test('a calibration whose link is lost can be left, and its marks are dropped when the link is back', async () => {
  const { ext, machine, link } = await connect();
  vi.spyOn(ext, 'calibCheck').mockResolvedValue(['', undefined]);
  ext.openCalibration('LASER', 'DeviceSettings');
  const flow = calibLaserFlow(ext);
  await flow.process(2);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  link.loseLink();
  const tell = vi.spyOn(ext, 'emitError');
  await flow.cancel();
  // Without a link the marks can't be taken back, but the sheet closes and one error tells the
  // user. The cancel stays due, and is carried out when the link returns.
  expect([ext.page.calibModalVisible, tell.mock.calls.length]).toEqual([false, 1]);
  await link.findLink();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test.each<[string, (...machine: Parameters<typeof leaveLan>) => void]>([
  ['the answer to its check wakes the phone', () => void vi.setSystemTime(Date.now() + 20_000)],
  ['only the cloud is there, which brings no cross', leaveLan],
])('a calibration does not move the head when %s', async (_, happen) => {
  const { ext, machine } = await connect();
  // What the row describes happens while the check is being answered. The check itself reports no
  // obstacle, so `process` has to look at the time and the connection once more before it
  // measures, as measuring moves the head.
  vi.spyOn(ext, 'calibCheck').mockImplementation(async () => {
    happen(ext, machine);
    return ['', undefined];
  });
  const measure = vi.spyOn(ext, 'measure');
  expect(await calibLaserFlow(ext).process()).toBe(false);
  expect(measure).not.toHaveBeenCalled();
});

test('a cross that was paused by an opened lid asks for the button again', async () => {
  const { ext, machine, set } = await connect();
  onTestFinished(() => set({ lidOpen: false }));
  vi.spyOn(ext, 'calibCheck').mockResolvedValue(['', undefined]);
  const { state, process, handleProcessingEvent } = calibLaserFlow(ext);
  /** What the sheet does with each state of the machine. */
  const reach = async (status: MachineState) => {
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe(status));
    handleProcessingEvent(status);
    return state.measure.visible;
  };
  await process(2);
  machine.pressButton();
  expect(await reach('START_PROCESS')).toBe(false);
  set({ lidOpen: true });
  expect(await reach('PAUSE_PROCESS')).toBe(true);
  set({ lidOpen: false });
  machine.pressButton();
  expect(await reach('START_PROCESS')).toBe(false);
});

test('can frame after a cancelled calibration', async () => {
  const { ext, machine } = await connect();
  await ext.uploadCalibLaserGcode(3);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  await ext.job.cancel();
  await ext.startWalkBorder(FRAME);
  // Gives a late effect of the cancel time to arrive. A cancel still meant for the cross would
  // stop the frame, which began right after it.
  await sleep(500);
  expect(machine.job).toMatchObject({ phase: 'running', current: { kind: 'frame' } });
});

test.each(['setToolType', 'uploadGcode'] as const)(
  'no marks of a calibration stay on a machine that the user leaves during "%s"',
  async (step) => {
    const { ext, machine } = await connect();
    // Taken before the spy replaces it, so that the step can still be carried out after the
    // leaving has begun.
    const { [step]: send } = ext.apis!;
    vi.spyOn(ext.apis!, step).mockImplementationOnce((request) => {
      // Starts the leaving without waiting for it, as the step it interrupts has to go on
      // meanwhile. During `uploadGcode` the marks still get to the machine, so whoever cleans up
      // has to do so after the step has ended.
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
    // The job begins after the question was asked and before its answer, so the `IDLE` returned
    // here is out of date. Taken as it is, it would hide the laser at work.
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    machine.job.start();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    return 'IDLE';
  });
  await ext.autoFocus();
  expect(ext.deviceInfo).toMatchObject({ autoFocusLoading: false, currentStatus: 'START_PROCESS' });
});

test('the settings show what another phone has switched off, even when the machine does not report it', async () => {
  const { ext, machine } = await connect();
  onTestFinished(() => void Object.assign(machine.configs, { workingMode: 'NORMAL' }));
  machine.configs.workingMode = 'HANDLE';
  await ext.renewSettings();
  expect(ext.deviceInfo.workingMode).toBe('HANDLE');
});

test('the native screens also warn of a fire safety set that would not put out a fire', async () => {
  const { ext, machine } = await connect();
  const told = vi.spyOn(ext, 'emitExtMsg');
  machine.notice('FIRE_EXTINGUISHER_1_5', 'NEED_MAINTAIN', '2');
  const warning = { text: 'device.fennowmax.fire_box.maintain', type: 'warning' };
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:native:toast', warning));
});

test('notices on the page name the machine while another one is the current one', async () => {
  const { ext, machine } = await connect();
  const shown = vi.spyOn(ext.ui, 'showGlobalMessage');
  // Joins key and code, so the expected text can be built by hand. The notice gives the code `F2`:
  // for the current machine the bare key is passed on, for the foreign one the text is `<name>:
  // device.fennowmax.fire_box.maintainF2`.
  const formatMsg = (key: string, { code = '' } = {}) => key + code;
  for (const instanceId of [ext.instanceId, 'LR360:1']) {
    Object.assign(ext.appContext, { instanceId, formatMsg });
    machine.notice('FIRE_EXTINGUISHER_1_5', 'NEED_MAINTAIN', '2');
    await vi.waitFor(() => expect(shown).toHaveBeenCalled());
    const text = 'device.fennowmax.fire_box.maintain';
    const contentI18nKey = instanceId === ext.instanceId ? text : `${ext.deviceInfo.name}: ${text}F2`;
    // The list must hold exactly one message per round, which is why the spy is emptied at the end
    // of the loop.
    expect(shown.mock.calls).toMatchObject([[{ contentI18nKey }]]);
    shown.mockClear();
  }
});

test('the user is told of a second dongle, as the app reaches no accessory then', async () => {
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
  // The machine has its own scale: a brightness of 50 per cent arrives as 128, half of 255 rounded
  // up, and purifier level 9 as 255. What the user sees goes back to his own scale, so `fillLight`
  // still reads 50.
  expect(machine.configs).toMatchObject({
    fillLightBrightness: 128,
    purifierSpeed: 255,
    flameLevelHLSelect: 3,
  });
  expect(ext.deviceInfo.fillLight).toBe(50);
  set({ refuses: true });
  await expect(ext.setBeepEnable(false)).rejects.toBeDefined();
  await expect(ext.setFlameAlarm(0)).rejects.toBeDefined();
  // A refused change must not stay on the screen. Both settings show what the machine really has,
  // the beep on and the flame alarm at 3.
  expect(ext.deviceInfo).toMatchObject({ beepEnable: true, flameLevelHLSelect: 3 });
});

test('no safety function of a working laser can be switched off through the cloud alone', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Still within reach by LAN, so this change is allowed. It is the reason why `workingMode` is
  // `HANDLE` at the end.
  await ext.setStopMove(false);
  leaveLan(ext, machine);
  await expect(ext.setFlameAlarm(0)).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  await expect(ext.settings.updateDeviceConfig({ gapCheck: false })).rejects.toBeDefined();
  // What doesn't switch off a protection goes through by the cloud. The check is thus about the
  // direction of the change, not about the setting as such.
  await ext.setFlameAlarm(3);
  await ext.setBeepEnable(true);
  expect(machine.configs).toMatchObject({ flameLevelHLSelect: 3, gapCheck: true, workingMode: 'HANDLE' });
});

test('homes again after an interruption', async () => {
  const { ext, set } = await connect();
  set({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(false));
  // Goes round the extension's own checks by calling the machine directly. With the lid open the
  // homing is broken off, and the reason for that has to be shown.
  await ext.apis!.resetOrigin!();
  await vi.waitFor(() => expect(ext.deviceInfo.resetInterruptReason).toBe('device.fennowmini.close_gap'));
  await expect(ext.resetHome()).rejects.toMatchObject({ key: 'gap' });
  set({ lidOpen: false });
  await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(true));
  // The lid is closed again, but the machine has lost its origin. Measuring stays refused with
  // another key than before, until the homing has been made up for.
  await expect(ext.measure()).rejects.toMatchObject({ key: 'needResetHoming' });
  await ext.resetHome();
  // `resetHome` is done when the machine has accepted the order, not when the head has arrived;
  // the flag covers the time between.
  expect(ext.deviceInfo.loadingResetHomeButton).toBe(true);
  await vi.waitFor(() => expect(ext.deviceInfo.loadingResetHomeButton).toBe(false));
  expect(await ext.checkResetInterrupt()).toBe(false);
});

/** `rest` ends with the next step of the cross. */
async function burnUntilRest() {
  const { ext, machine } = await connect();
  await burnCross(ext);
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // Wrapped in an object on purpose: a promise returned directly by an async function would be
  // awaited with it, and the caller would get control after the rest instead of during it.
  return { ext, machine, rest: restBetweenSteps(machine) };
}

test("the head can't be moved by hand between two steps of a job, and the job stays shown", async () => {
  const { ext, rest } = await burnUntilRest();
  const move = vi.spyOn(ext.apis!, 'moveHead');
  await expect(ext.measure({ x: 100, y: 100 })).rejects.toMatchObject({ key: 'idle' });
  // The rest is waited out before the look at `moveHead`, so a movement that was merely put off
  // would be found as well.
  await rest;
  expect(move).not.toHaveBeenCalled();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

test('nothing else begins in a longer rest between two steps of a job either', async () => {
  const { ext, machine } = await connect();
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const rest = restBetweenSteps(machine, 8000);
  // In a rest this long the shown state does fall back to `IDLE`. So it can't serve as leave to
  // begin something; `isMoving` still holds, and the orders below are refused because of it.
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  expect(ext.isMoving).toBe(true);
  await expect(ext.measure({ x: 100, y: 100 })).rejects.toMatchObject({ key: 'idle' });
  await expect(ext.startWalkBorder('G90\nG0X10Y10\n')).rejects.toMatchObject({ key: 'idle' });
  // After a reset nobody could cancel the job.
  await expect(ext.resetFactory()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await rest;
});

test('a cross that is cancelled between two of its steps does not burn on', async () => {
  const { ext, machine, rest } = await burnUntilRest();
  await ext.job.cancel();
  // The next step would begin with the end of the rest. A cancel sent while the machine stood
  // still has to reach that step too, so the phase is read after it.
  await rest;
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});
