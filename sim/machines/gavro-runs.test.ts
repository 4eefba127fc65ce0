/*
 * Checks that a measurement, a photo or a frame that is cut short leaves the machine idle, with
 * its near lamp and aiming laser off, and that the app's extension and the machine agree again
 * afterwards. The connect helper builds an extension on fake contexts, joins it to one simulated
 * machine and hands back the means to lose and restore the link. A table of runs is crossed with a
 * table of ways to end them, and single tests then cover races, open lids, exchanged heads and
 * pauses between job steps. The machine is shared, so what a test changes on it must be put back
 * before the next one connects.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { Ext } from '@/exts/CM420';
import { joinExtension, restBetweenSteps } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

/**
 * This await at the top level finishes before any test is declared, so the machines start once for
 * all the tests here and not once per test.
 */
const machines = await startTestMachines();
/**
 * find may return undefined as far as the types know. The cast states that the list has a CM420.
 */
const machine = machines.list.find(({ model }) => model.deviceCode === 'CM420') as SimulatedMachine;
// Vitest runs the function that a beforeEach hook returns after the test, so the stubbed globals
// last for one test. The localStorage stub keeps nothing: reading gives null even after a write.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('KWS', {});
  return () => vi.unstubAllGlobals();
});

type Gavro = InstanceType<typeof Ext>;

/**
 * Each call makes a new extension. The map is its lasting storage: by default it is empty, but a
 * caller that passes the map of an earlier scene gets an app that was started anew and still finds
 * what the earlier one saved.
 */
async function connect(stored = new Map<string, unknown>()) {
  const storage = {
    get: (name: string) => stored.get(name),
    set: (name: string, value: unknown) => void stored.set(name, value),
  };
  const utils = { storage: () => storage, gtmDeviceException() {}, taskManager: { getTask: () => ({}) } };
  const done = async () => undefined;
  // No file is ever found, and writing, renaming or removing succeeds without any effect, so
  // nothing is carried from one extension to another through files.
  const fileHelper = {
    exists: async () => false,
    writeData: done,
    removeSync: done,
    rename: done,
    emptyAppDirSync: done,
  };
  const deviceContext = { appDataPath: '/AppData', fileHelper };
  const ext: Gavro = new Ext(fakeContexts({ appContext: { utils }, deviceContext }), 'Mobile');
  // A fixed file name takes the place of the picture's correction, so the photo runs don't depend
  // on image processing.
  vi.spyOn(ext.camera, 'correctOrFallback').mockResolvedValue('near.jpg');
  // Holds the way to cut the current link. Since lose looks it up when it is called, it cuts the
  // newest link after a second attach and not the one that was joined first.
  const link = { part: () => {} };
  const attach = async () => {
    link.part = await joinExtension(ext as never, machine);
  };
  await attach();
  // The link is cut before the extension hears of it, so whatever its handlers try to send meets a
  // link that is already gone. The event and the two callbacks together tell it of the loss.
  const lose = () => {
    link.part();
    ext.emit('disconnect');
    ext.onConnectStatusChange(false, false);
    ext.onDisconnect();
  };
  // Runs after a failed test too, which matters because the switches and the job belong to the
  // shared machine. The link is cut only if the test hasn't done so itself, and the wait for zero
  // connections keeps an old link from reaching into the next test. The mounted module isn't put
  // back here: a test that changes it has to do that.
  onTestFinished(async () => {
    if (ext.connected) lose();
    machine.setSwitches({ lidOpen: false, refuses: false, usb: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  // A scene is handed out only once the head is known to be a laser. waitFor asks again as long as
  // the expectation fails, so a test that left another kind of head mounted would make the next
  // connect time out here.
  await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toMatch(/LASER/));
  return { ext, stored, attach, lose };
}
type Scene = Awaited<ReturnType<typeof connect>>;

/**
 * Reads the machine's own state and not what the extension believes, so a lamp that the extension
 * merely thinks is off still shows. Only three fields are kept, which lets toEqual compare them
 * exactly.
 */
const status = () => {
  const { state, lights, aimingLaser } = machine.ways.status!() as Record<string, unknown>;
  return { state, near: (lights as { near: number }).near, aimingLaser };
};
/**
 * What the machine must come back to after each run: all three values have to match, so an idle
 * state with the lamp still at 200 doesn't count as free.
 */
const FREE = { state: 'Idle', near: 0, aimingLaser: false };

interface Run {
  name: string;
  begin(ext: Gavro): Promise<unknown>;
  /** The state that shows that the run has begun. */
  at: Partial<typeof FREE> | { near: number; aimingLaser: boolean };
  /**
   * May return a promise or nothing, hence unknown. Callers await the result or wrap it in
   * Promise.resolve, which suits both.
   */
  leave(ext: Gavro): unknown;
}

/**
 * The order counts: the test of the open lid further down takes the first two with slice(0, 2), so
 * the frame has to stay behind the measurement and the photo.
 */
const runs: Run[] = [
  {
    name: 'a measurement',
    begin: (ext) => ext.accurateMeasure({ x: 50, y: 60 }),
    at: { state: 'Measure' },
    leave: (ext) => ext.cancelActiveOperation(),
  },
  {
    name: 'a photo from near',
    begin: (ext) => ext.fetchMultiple({ x: 80, y: 60, width: 40, height: 40 }),
    at: { near: 200 },
    leave: (ext) => ext.cancelActiveOperation(),
  },
  {
    name: 'a frame',
    begin: (ext) => ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n'),
    at: { aimingLaser: true },
    leave: (ext) => ext.stopWalkBorder(),
  },
];

/**
 * Each entry gets the scene and the run that is under way, and is awaited before the machine is
 * checked. With three runs and eight ends, the two tables give 24 tests.
 */
const ends: Record<string, (scene: Scene, run: Run) => unknown> = {
  'its end': ({ ext }) => ext.stopWalkBorder(),
  // The request to stop is sent while the machine refuses, so its failure is expected and
  // swallowed.
  async 'a refusal'({ ext }, { leave }) {
    machine.setSwitches({ refuses: true });
    await Promise.resolve(leave(ext)).catch(() => undefined);
    // The machine goes on refusing for 200 ms, so that requests which follow the first refusal are
    // turned down as well.
    await new Promise((resolve) => setTimeout(resolve, 200));
    machine.setSwitches({ refuses: false });
    // The refused request may not have ended the job, so it is stopped on the machine itself. The
    // extension then has to notice that without a further request to leave.
    machine.job.stop();
    await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
    await ext.runs.settle();
  },
  'a cancel': ({ ext }, { leave }) => leave(ext),
  // The lid is opened first, so the run is left with the lid already open. It stays open during
  // the final check, until the cleanup of the scene closes it.
  async 'an opened lid'({ ext }, { leave }) {
    machine.setSwitches({ lidOpen: true });
    await leave(ext);
  },
  // Without a link the extension can't stop anything, so the job is ended on the machine's side
  // before the same extension joins again.
  async 'a lost link'({ lose, attach }) {
    lose();
    machine.job.stop();
    await attach();
  },
  // The power goes before the link, as it would with a pulled plug, and the machine must be ready
  // again before the extension joins.
  async 'a loss of power'({ lose, attach }) {
    machine.setSwitches({ power: false });
    lose();
    machine.setSwitches({ power: true });
    await machine.ready;
    await attach();
  },
  // Unlike a lost link, this drops the extension too. The new one knows only what the old one
  // wrote to the stored map, so anything it has to clear up must be found there or on the machine.
  async 'a new start of the app'({ lose, stored }) {
    lose();
    machine.job.stop();
    await connect(stored);
  },
  'the choice of another machine': ({ ext }) => ext.onInactivate(),
};

describe.each(runs)('after $name', (run) => {
  test.each(Object.entries(ends))('the Gavro is free again with %s', async (_, end) => {
    const scene = await connect();
    // The head may still be on the way that the run before has begun.
    await vi.waitFor(() => scene.ext.checkIdle());
    // Not awaited, because the run must still be going when its end arrives. Most of the ends
    // break it off, and the catch keeps that rejection from counting as an unhandled error.
    run.begin(scene.ext).catch(() => undefined);
    // The lamp of a photo is lit for a moment only.
    await vi.waitFor(() => expect(status()).toMatchObject(run.at), { interval: 1 });
    await end(scene, run);
    // Polled, since the machine may need a moment to come to rest after the end has been handled.
    await vi.waitFor(() => expect(status()).toEqual(FREE));
  });
});

test('a measurement that was cut off does not block the machine after a frame that ran meanwhile', async () => {
  const { ext, lose, attach } = await connect();
  const measured = ext.accurateMeasure().catch(() => undefined);
  // The state may be brief, so it is looked for every millisecond. The default interval of 50 ms
  // could step over it.
  await vi.waitFor(() => expect(status().state).toBe('Measure'), { interval: 1 });
  // This frame was ordered before, but begins late.
  machine.job.prepare({ kind: 'frame', loops: true });
  machine.job.start();
  // The link goes while both the measurement and the frame are open. After joining again, the
  // extension must not take the frame's activity for its own unfinished measurement, and checkIdle
  // must pass without a retry.
  lose();
  await measured;
  await attach();
  machine.job.stop();
  await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
  await ext.checkIdle();
  expect(status()).toEqual(FREE);
});

test('a head that the machine did not know at first no longer blocks jobs once it does', async () => {
  const { ext } = await connect();
  // Puts the extension by hand into the state of not knowing its head, though the machine does
  // know it. Asking again has to replace the placeholder type with the real one.
  ext.deviceInfo = { laserHeadInfo: { type: 'RECOGNIZE' } };
  await ext.recallHead();
  expect(ext.deviceInfo.laserHeadInfo?.type).toMatch(/LASER/);
});

test('the user is told of a head that was exchanged while the machine was off once the machine knows it', async () => {
  const { ext, lose, attach } = await connect();
  const mount = (module: number) => machine.setSwitches({ module } as object);
  // Module 1 is the laser that connect waits for, so it has to be back before the next test.
  onTestFinished(() => mount(1));
  machine.setSwitches({ power: false });
  lose();
  // The exchange happens with the link lost and the power off, so no report of it can reach the
  // extension. It first sees RECOGNIZE after joining and learns of PRINTER later, which is when
  // the user must be told.
  mount(5);
  machine.setSwitches({ power: true });
  const tell = vi.spyOn(ext, 'emitExtMsg');
  await attach();
  expect(ext.deviceInfo.laserHeadInfo?.type).toBe('RECOGNIZE');
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('PRINTER'));
  const head = expect.objectContaining({ type: 'PRINTER' });
  expect(tell).toHaveBeenCalledWith('ext:cm420:laserHeadInfo', head);
});

test('a head that was exchanged while a channel was dead is found when the machine is asked again', async () => {
  const { ext } = await connect();
  // Plays the dead channel: messages from the machine are swallowed while the module changes. The
  // handler is restored before initDeviceInfo, so the new head has to be found by asking.
  const hear = vi.spyOn(ext.socketHandler, 'handleDeviceMqttMessage').mockReturnValue();
  machine.setSwitches({ module: 4 } as object);
  onTestFinished(() => machine.setSwitches({ module: 1 } as object));
  hear.mockRestore();
  await ext.initDeviceInfo();
  await vi.waitFor(() => expect(ext.deviceInfo.laserHeadInfo?.type).toBe('LASER_RED_3W'));
});

test('a user who connects again to a laser that works with an open lid is warned', async () => {
  const { ext, lose, attach } = await connect();
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  // The lid is opened and the job started while the link is lost, and the spy is set before
  // joining again. The warning must therefore come from what the extension finds out when it
  // joins.
  lose();
  machine.setSwitches({ lidOpen: true });
  machine.job.start();
  const warn = vi.spyOn(ext, 'onReceiveError');
  await attach();
  expect(warn).toHaveBeenCalledWith(expect.objectContaining({ code: 'LID_OPEN' }));
});

test.each(['told', 'asked'])(
  'the user is warned when another job begins while the lid is open (%s)',
  async (way) => {
    const { ext } = await connect();
    const warn = vi.spyOn(ext, 'onReceiveError');
    machine.setSwitches({ lidOpen: true });
    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkReady'));
    // A job that is merely ready does no harm with an open lid, so the warning is due at the start
    // and not before.
    expect(warn).not.toHaveBeenCalled();
    // The answer to a question may come first, or its report never.
    if (way === 'asked') vi.spyOn(ext.socketHandler, 'handleDeviceMqttMessage').mockReturnValue();
    machine.job.start();
    // With the handler muted, the start of the job can't be heard. Asking for the work state is
    // then the way left to notice it and to warn.
    if (way === 'asked') await ext.processManager.renewWorkState();
    await vi.waitFor(() => expect(warn).toHaveBeenCalledWith(expect.objectContaining({ code: 'LID_OPEN' })));
  },
);

test('the screen does not stay covered when the end of a homing is lost with a dead channel', async () => {
  const { ext } = await connect();
  const tell = vi.spyOn(ext, 'emitExtMsg');
  // Gives the content of the latest resetState message. If true was told first and false after it,
  // the result is the one with false. Before the first message it is undefined, which fails the
  // match and makes waitFor try again.
  const isCovered = () =>
    tell.mock.calls.flatMap(([name, told]) => (name === 'ext:cm420:resetState' ? [told] : [])).at(-1);
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  machine.notice('/v1/project/device/go-home/start', '', {});
  await vi.waitFor(() => expect(isCovered()).toMatchObject({ resetting: true }));
  // The machine has announced the start of a homing but sends no end, so the cover can go only
  // because the extension asks for the state anew.
  await ext.initDeviceInfo();
  await vi.waitFor(() => expect(isCovered()).toMatchObject({ resetting: false }));

  // Nor does the screen of another machine stay covered when the user switches to it.
  machine.notice('/v1/project/device/go-home/start', '', {});
  await vi.waitFor(() => expect(isCovered()).toMatchObject({ resetting: true }));
  ext.onInactivate();
  // Checked without waiting: the cover has to be lifted before onInactivate first gives up
  // control.
  expect(isCovered()).toMatchObject({ resetting: false });
  vi.spyOn(ext.apis!, 'getRunningStatus').mockResolvedValue({ state: 'WorkReady', homing_status: true });
  void ext.onActive();
  await vi.waitFor(() => expect(isCovered()).toMatchObject({ resetting: true }));
});

test('a homing that ends while the machine is asked for it does not leave the screen covered', async () => {
  const { ext } = await connect();
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const tell = vi.spyOn(ext, 'emitExtMsg');
  // Plays the race in a fixed order: the end of the homing is reported while the question is open,
  // and then the answer arrives with the older state, still homing. The report is newer, so the
  // answer must not cover the screen again.
  vi.spyOn(ext.apis!, 'getRunningStatus').mockImplementationOnce(async () => {
    ext.alarms.reportResetState(false);
    return { state: 'WorkReady', homing_status: true };
  });
  await ext.status.reseed();
  expect(tell).not.toHaveBeenCalledWith('ext:cm420:resetState', expect.objectContaining({ resetting: true }));
});

test('a machine that is asked again repeats no warning, and keeps a head that does not answer', async () => {
  const { ext } = await connect();
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('WorkPlay'));
  // The extension already knows of the open lid, and the answer below says the same. With nothing
  // changed between the two, a second warning would be a mere repetition.
  ext.updateDeviceInfo({ lidState: true });
  vi.spyOn(ext.apis!, 'lidState').mockResolvedValue({ state: true });
  const readHead = vi.spyOn(ext.apis!, 'getLaserHeadInfo').mockRejectedValue(new Error('no answer'));
  const warn = vi.spyOn(ext, 'onReceiveError');
  await ext.initDeviceInfo();
  await vi.waitFor(() => expect(readHead).toHaveBeenCalled());
  // A warning that must not come can't be waited for, so 50 ms are left for a late one to show up.
  await sleep(50);
  expect(warn).not.toHaveBeenCalled();
  expect(ext.deviceInfo.laserHeadInfo?.type).toMatch(/LASER/);
});

test('without a head in the holder a measurement is refused at once', async () => {
  const { ext } = await connect();
  vi.spyOn(ext.apis!, 'getLaserHeadInfo').mockResolvedValue({ type: 'UNKNOW', sn: '' });
  // The extension has to take in the answer without a head first. The measurement is then refused
  // from what it knows, with a notice of type info.
  await ext.getLaserHeadInfo();
  await expect(ext.accurateMeasure()).rejects.toMatchObject({ toast: { type: 'info' } });
});

// The real machine may not refuse to move with an open lid, so the app has to.
const openLid = (ext: Gavro) =>
  ext.deviceCmdParsing({ url: '/v1/project/peripheral/lid', data: { state: true } });

test.each(runs.slice(0, 2))('$name does not move the head while the lid is open', async ({ begin, at }) => {
  const { ext } = await connect();
  await vi.waitFor(() => ext.checkIdle());
  // The expectation is attached before the lid opens, so the rejection is already handled when it
  // comes.
  const ended = expect(begin(ext)).rejects.toMatchObject({ code: 'CM420_LID_OPEN' });
  await vi.waitFor(() => expect(status()).toMatchObject(at), { interval: 1 });
  // Only the extension is told of the lid, while the simulated machine still has it closed and
  // would not refuse on its account. What holds the head back is therefore the app.
  openLid(ext);
  const move = vi.spyOn(ext.apis!, 'goto');
  await ended;
  expect(move).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(status()).toEqual(FREE));
});

test('a head that vibrates comes to rest when the lid is opened', async () => {
  const { ext } = await connect();
  const isMoving = () => (machine.ways.status!() as { isMoving: boolean }).isMoving;
  // The head must be at rest first. Otherwise the movement seen below could be left over from an
  // earlier run and not come from the vibration.
  await vi.waitFor(() => expect(isMoving()).toBe(false));
  const ended = expect(ext.startCalibrationVibration('vertical')).rejects.toBeDefined();
  await vi.waitFor(() => expect(isMoving()).toBe(true), { interval: 1 });
  openLid(ext);
  await ended;
  // Read once, without polling: when the call rejects, the head must already have stopped.
  expect(isMoving()).toBe(false);
});

test.each([
  ['a measurement', (ext: Gavro) => ext.accurateMeasure()],
  ['a photo of the bed', (ext: Gavro) => ext.setBackGroundImg()],
])('%s does not move the head if the lid is opened during the first questions', async (_, begin) => {
  const { ext } = await connect();
  const { getRunningStatus: ask } = ext.apis!;
  // The first answer is fetched while the lid is closed, but is held back until the extension
  // knows that it is open. A check made only before the question would miss this. The original
  // function was taken beforehand, so the mock doesn't call itself.
  vi.spyOn(ext.apis!, 'getRunningStatus').mockImplementationOnce(async (...request) => {
    const answer = await ask!(...request);
    machine.setSwitches({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
    return answer;
  });
  const move = vi.spyOn(ext.apis!, 'goto');
  await expect(begin(ext)).rejects.toMatchObject({ code: 'CM420_LID_OPEN' });
  expect(move).not.toHaveBeenCalled();
});

test('a user whose machine refuses to measure below an open lid is told why', async () => {
  const { ext } = await connect();
  machine.setSwitches({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
  await expect(ext.accurateMeasure()).rejects.toMatchObject({ code: 'CM420_LID_OPEN' });
});

test('a lid that was closed while the link was lost is reported once the machine is back', async () => {
  const { ext, lose, attach } = await connect();
  const tell = vi.spyOn(ext, 'emitExtMsg');
  const told = () => tell.mock.calls.filter(([name]) => name === 'ext:cm420:lidClosed');
  machine.setSwitches({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.lidState).toBe(true));
  lose();
  machine.setSwitches({ lidOpen: false });
  await attach();
  expect(ext.deviceInfo.lidState).toBe(false);
  // Exactly one message: a closing that is found on joining again must be told, but not twice.
  expect(told()).toHaveLength(1);
});

test('a measurement that is cancelled while the machine is still being asked does not begin', async () => {
  const { ext } = await connect();
  const begin = vi.spyOn(ext.motion, 'startMeasureDistance');
  const measured = ext.accurateMeasure();
  // No await lies between the two calls, so the cancel arrives before any answer of the machine
  // can.
  ext.cancelActiveOperation();
  await expect(measured).rejects.toMatchObject({ isDeviceCancellation: true });
  expect(begin).not.toHaveBeenCalled();
});

test('a measurement that is cancelled while the machine gets ready for it moves no head', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  const { openMeasureDistanceMode: open } = ext.apis!;
  // Cancels just as the request goes out, and then sends it all the same. The machine does enter
  // its measuring mode, so the extension has to end that mode before it reports the abort, as the
  // unpolled check at the end demands.
  vi.spyOn(ext.apis!, 'openMeasureDistanceMode').mockImplementationOnce((request) => {
    ext.cancelActiveOperation();
    return open!(request);
  });
  await expect(ext.accurateMeasure()).rejects.toThrow('aborted');
  expect(move).not.toHaveBeenCalled();
  expect(status()).toEqual(FREE);
});

test.each([...runs, { name: 'a photo', begin: (ext: Gavro) => ext.takeLocalPhoto(), leave: undefined }])(
  '$name that ends between two attempts of a move moves no head',
  async ({ begin, leave }) => {
    const { ext } = await connect();
    // The first attempt fails with code 500 and a second would reach the machine. The count of one
    // at the end shows that leaving the run also ends the repeated attempts.
    const goto = vi.spyOn(ext.apis!, 'goto').mockRejectedValueOnce({ code: 500 });
    const begun = begin(ext).catch(() => 'ended');
    await vi.waitFor(() => expect(goto).toHaveBeenCalled());
    await (leave ? leave(ext) : ext.onInactivate());
    expect(await begun).toBe('ended');
    expect(goto).toHaveBeenCalledOnce();
  },
);

test('a photo that is cancelled while it still comes in holds the machine no longer', async () => {
  const { ext } = await connect();
  // This download doesn't finish by itself and rejects only through the abort signal. If the
  // cancel didn't reach the signal, the photo would hang and the test would time out.
  const download = vi
    .spyOn(ext.apis!, 'downloadImage')
    .mockImplementationOnce(
      ({ signal } = {}) =>
        new Promise((_, reject) => (signal as AbortSignal | undefined)?.addEventListener('abort', reject)),
    );
  const photo = expect(ext.fetchMultiple({ x: 80, y: 60, width: 40, height: 40 })).rejects.toThrow('aborted');
  await vi.waitFor(() => expect(download).toHaveBeenCalled());
  ext.cancelActiveOperation();
  await photo;
  expect(status()).toEqual(FREE);
});

test('a photo does not begin when the machine is left while it is still asked', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  const photos = [ext.takeLocalPhoto(), ext.setBackGroundImg()].map((photo) => photo.catch(() => 'ended'));
  ext.onInactivate();
  expect(await Promise.all(photos)).toEqual(['ended', 'ended']);
  expect(move).not.toHaveBeenCalled();
});

test('a move that waits for a measurement does not begin when that is cancelled', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  const measured = ext.accurateMeasure({ x: 50, y: 60 }).catch(() => 'ended');
  await vi.waitFor(() => expect(move).toHaveBeenCalled());
  // Ordered while the measurement holds the head, so it has to wait. The spy sits on the inner
  // motion object, where the single call counted is the measurement's own, and the waiting move
  // must not add another.
  const moved = ext.gotoPosition({ x: 150, y: 60, z: 0 }).catch(() => 'ended');
  ext.cancelActiveOperation();
  expect(await Promise.all([measured, moved])).toEqual(['ended', 'ended']);
  expect(move).toHaveBeenCalledOnce();
});

test('a repair of the Z axis moves the head no further once the machine is left', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  const home = vi.spyOn(ext.motion, 'homeLaserHead');
  const brokenOff = expect(ext.selfRepairZAxis()).rejects.toThrow('left');
  await vi.waitFor(() => expect(move).toHaveBeenCalled());
  await ext.onInactivate();
  await brokenOff;
  expect(move).toHaveBeenCalledOnce();
  expect(home).not.toHaveBeenCalled();
});

test('a cancelled test of the inkjet head neither lowers it nor sprays', async () => {
  const { ext } = await connect();
  const mount = (module: number) => machine.setSwitches({ module } as object);
  onTestFinished(() => mount(1));
  // Mounted after connect, which itself waits for a laser.
  mount(5);
  await vi.waitFor(async () => expect((await ext.getLaserHeadInfo()).type).toBe('PRINTER'));
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  const spray = vi.spyOn(ext.apis!, 'cleanPrinterHead');
  const tested = ext.prePrintHeadTest({ acknowledgeInkLow: true });
  await vi.waitFor(() => expect(move).toHaveBeenCalled());
  ext.cancelActiveOperation();
  await expect(tested).rejects.toThrow('aborted');
  expect(move).toHaveBeenCalledOnce();
  expect(spray).not.toHaveBeenCalled();
  expect(status()).toEqual(FREE);
});

test('of two taps on the repair of the Z axis, one moves the head', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  // Which of the two taps wins is left open, so the outcomes are sorted before they are compared.
  // A whole repair makes four moves; more would mean that the second tap moved the head too.
  const ends = await Promise.allSettled([ext.selfRepairZAxis(), ext.selfRepairZAxis()]);
  expect(ends.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(move).toHaveBeenCalledTimes(4);
});

test('a frame that is still being sent gives way to the next one', async () => {
  const { ext } = await connect();
  const apis = ext.apis!;
  const { setWalkBorderParam } = apis;
  // The delay comes before the real request, so the first frame is still being sent for 300 ms
  // when the second one begins. Both orders go out, but the first caller is told that it was
  // replaced.
  const order = vi.fn(async (request) => {
    await sleep(300);
    return setWalkBorderParam!(request);
  });
  Object.assign(apis, { setWalkBorderParam: order });
  const first = expect(ext.frame.start('G0X50Y50')).rejects.toThrow('replaced');
  await vi.waitFor(() => expect(order).toHaveBeenCalled());
  await Promise.all([first, ext.frame.start('G0X10Y10')]);
  expect(order).toHaveBeenCalledTimes(2);
});

test('a frame counts as moving, though the machine reports it like a waiting job', async () => {
  const { ext } = await connect();
  machine.program = { motion: '' };
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  expect(ext.isMoving).toBe(false);
  machine.job.stop();
  await ext.frame.start('G0X50Y50');
  await vi.waitFor(() => expect(ext.isMoving).toBe(true));
});

test('a head that measures for another phone counts as moving', async () => {
  const { ext } = await connect();
  // A second extension with its own storage acts as the other phone on the same machine. The first
  // one can learn of the measurement only from the machine.
  const { ext: other } = await connect();
  expect(ext.isMoving).toBe(false);
  await other.startMeasureDistance();
  await vi.waitFor(() => expect(ext.isMoving).toBe(true));
  await other.stopMeasureDistance();
  await vi.waitFor(() => expect(ext.isMoving).toBe(false));
});

test('after a cancelled measurement the head moves only when its tip is up again', async () => {
  const { ext } = await connect();
  const measure = vi.spyOn(ext.apis!, 'doMeasureDistance');
  const cancelled = expect(ext.accurateMeasure({ x: 50, y: 60 })).rejects.toThrow('aborted');
  await vi.waitFor(() => expect(measure).toHaveBeenCalled(), { interval: 1 });
  ext.cancelActiveOperation();
  await cancelled;
  // The second point lies 100 further along X, from 50 to 150, so this measurement needs a move
  // right after the cancelled one. Code 0 shows that it got through.
  expect(await ext.accurateMeasure({ x: 150, y: 60 })).toMatchObject({ code: 0 });
});

test('after a measurement whose answer got lost the head moves only when its tip is up again', async () => {
  const { ext } = await connect();
  const { doMeasureDistance: measure } = ext.apis!;
  // The machine really carries out the measurement and only its answer is lost, replaced by an
  // error like that of a failed fetch. The extension can't conclude from the error that nothing
  // happened.
  vi.spyOn(ext.apis!, 'doMeasureDistance').mockImplementationOnce(async (request) => {
    await measure!(request);
    throw new TypeError('Failed to fetch');
  });
  await expect(ext.accurateMeasure({ x: 50, y: 60 })).rejects.toThrow('Failed to fetch');
  expect(await ext.accurateMeasure({ x: 150, y: 60 })).toMatchObject({ code: 0 });
});

test('a photo that is tapped together with a measurement waits for its end', async () => {
  const { ext } = await connect();
  const move = vi.spyOn(ext.motion, 'gotoPosition');
  // Counts the moves at the moment the measurement resolves. One is its own; a photo that hadn't
  // waited would already have added to the count.
  const measured = ext.accurateMeasure({ x: 50, y: 60 }).then(() => move.mock.calls.length);
  const photo = ext.takeLocalPhoto({ x: 150, y: 60 });
  expect(await measured).toBe(1);
  await photo;
  expect(move.mock.calls.length).toBeGreaterThan(1);
});

test('a measurement whose phone is gone can be ended by another one', async () => {
  const { ext } = await connect();
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  // Begins measuring without accurateMeasure, so the next measurement finds the machine occupied
  // by something it didn't begin itself.
  await ext.startMeasureDistance();
  await expect(ext.accurateMeasure()).rejects.toMatchObject({ toast: { type: 'warning' } });
  expect(status().state).toBe('Measure');
  // Plays the user's consent by calling the callback that was handed to the warning dialog.
  ask.mock.lastCall![0].onPositiveClick!();
  await vi.waitFor(() => expect(status()).toEqual(FREE));
});

test.each<[string, (ext: Gavro) => Promise<unknown>, (ext: Gavro) => Promise<unknown> | undefined]>([
  [
    'a job that is cancelled between two of its steps does not burn on',
    async () => {
      machine.program = { motion: '' } as never;
      machine.job.prepare({ kind: 'processing', taskId: 'T1' });
      machine.job.start();
    },
    (ext) => ext.processManager.cancelProcessing(),
  ],
  [
    'a frame whose user leaves between two rounds does not go on',
    (ext) => ext.startWalkBorder('G0 X190 Y140\nG1 X210 Y140\n'),
    (ext) => ext.endFrameAndRuns(),
  ],
])('%s', async (_, begin, end) => {
  const { ext } = await connect();
  await begin(ext);
  await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
  // Started but not awaited, because the end has to fall into the pause. The extension sees Idle
  // there though the job isn't over, and must still pass the end on. Once the pause is over, the
  // machine has to become idle and not take the next step.
  const rest = restBetweenSteps(machine, 5000);
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('Idle'));
  await end(ext);
  await rest;
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
});

test.each([0, 4000])("the head can't be moved by hand %i ms after a step of a job", async (ms) => {
  const { ext } = await connect();
  machine.program = { motion: '' } as never;
  machine.job.prepare({ kind: 'processing', taskId: 'T1' });
  machine.job.start();
  await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
  // The pause outlasts the wait below by 2000 ms: a wait of 4000 gets a pause of 6000. The
  // attempts to move are thus made while the job still rests between two steps.
  const rest = restBetweenSteps(machine, ms + 2000);
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('Idle'));
  await sleep(ms);
  expect(ext.isMoving).toBe(true);
  const heard: string[] = [];
  const note = ({ path }: { path: string }) => heard.push(path);
  // Listens on the machine's side, so a move that was sent and then failed would show up as well.
  // A rejection alone wouldn't prove that no command went out.
  machine.on('command', note);
  const moves = [ext.gotoPosition({ x: 50, y: 60, z: 5 }), ext.setBackGroundImg()];
  for (const { status } of await Promise.allSettled(moves)) expect(status).toBe('rejected');
  machine.off('command', note);
  expect(heard).not.toContain('/project/control/absolute-move');
  await rest;
});

test('the live picture comes back after a loss of power, until it is ended', async () => {
  const { ext, lose, attach } = await connect();
  const live = () => (machine.ways.status!() as { live: string }).live;
  // Brings back the same extension, so its wish for a live picture can outlast the loss of power
  // while the machine itself starts over.
  const restart = async () => {
    lose();
    machine.setSwitches({ power: false });
    machine.setSwitches({ power: true });
    await attach();
  };
  await ext.setCameraLive('near', 'start');
  await restart();
  await vi.waitFor(() => expect(live()).toBe('near'));
  await ext.setCameraLive('near', 'stop');
  await restart();
  // Leaves the picture 500 ms to come back by mistake, since its absence can't be waited for.
  await sleep(500);
  expect(live()).toBe('');
  // After switching to another machine, the user could not end the live picture.
  await ext.setCameraLive('near', 'start');
  ext.onInactivate();
  await vi.waitFor(() => expect(live()).toBe(''));
  await restart();
  await sleep(500);
  expect(live()).toBe('');
});
