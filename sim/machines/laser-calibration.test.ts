/*
 * Runs the app's laser calibration services against simulated machines, a simulated cloud and a
 * test phone, then checks what the machine holds in its configs and in its job phase. In general a
 * test builds a fresh extension with `connect`, brings the calibration to some point with
 * `engrave`, `steps` or a direct call, disturbs it, and waits until phone and machine agree again.
 * The machines, the phone's files and the cloud are shared by the tests, so whatever a test
 * changes there has to be put back by its own hooks or by the cleanup in `connect`. Reports reach
 * the extension over a socket, which is why state is awaited with `vi.waitFor` before the next
 * action relies on it.
 */
import { cp, readFile, rename } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { sleep } from '@/common/timing';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { downloadConsistencyFromCloud } from '@/exts/laser/calibration/camera-correction-cloud';
import { stopBehindPage } from '@/exts/laser/calibration/warn-of-machine';
import { useMarks } from '@/exts/laser/calibration/wizard/use-marks';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { freeAddress } from '@/tests/harness/free-address';
import { startCloud } from '../cloud';
import { findHoles } from '../phone/kit/bed-marks';
import { decodePng } from '../phone/kit/png';
import { startTestPlatform } from '../phone/kit/test-platform';
import { sleepPhone, startFastClock } from './fast-clock';
import { beginRest, joinExtension } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';
import { startTestMachines } from './test-machines';

/**
 * These start while the module loads and not in a hook, because the tables of `describe.each` and
 * `test.each` name the machines, and those tables are built before any hook runs.
 */
const phone = await startTestPlatform();
const cloud = await startCloud({ address: await freeAddress() });
const machines = await startTestMachines();
afterAll(async () => {
  await cloud.stop();
  await phone.close();
});
useFakePage({ isNative: true });
// Vitest waits for what the arrow returns if that is a promise, and calls it after the tests if it
// is a function, so the result has to be passed on and not dropped in a block.
beforeAll(() => startFastClock(10));

/**
 * Gives the extension the file functions of a phone, working on the test platform's files. The
 * spread of `fs` stands first, so that the functions below replace those of the same name.
 */
function fileHelper() {
  const { files, fs, readText } = phone;
  const copy = async (from: string, to: string) => cp(files.onDisk(from), await files.target(to));
  return {
    ...fs,
    // A blob is turned into bytes before it is written. Anything else goes through as it is; the
    // cast to a string only quiets the compiler and converts nothing.
    writeData: async (path: string, data: unknown) =>
      files.write(path, data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : (data as string)),
    readString: readText,
    readGcode: readText,
    readBlob: async (path: string) => new Blob([await readFile(files.onDisk(path))]),
    removeSync: (path: string) => files.remove(path),
    // Node's rename puts the file in place of one that already has the new name. The test of the
    // corrected camera uses it to recreate a correction that exists only under its ".next" name.
    rename: (path: string, newPath: string) => rename(files.onDisk(path), files.onDisk(newPath)),
    statFile: async () => undefined,
    copyFileToNewFile: ({ oldFile, newFile }: Record<string, string>) => copy(oldFile!, newFile!),
    // No picture is resized or written here, though the answer is that it worked. A test can't
    // rely on a scaled copy being on the disk.
    resizeAndSaveImage: async () => true,
  };
}

/**
 * Creates an extension with its own storage and links it to the machine. Each call gets a new map
 * for `stored` unless one is handed in; two calls with the same map act as an app that is started
 * again on the same phone. `part` cuts the link during a test, and the hook below calls it once
 * more at the end.
 */
async function connect(
  machine: SimulatedMachine,
  Laser: typeof SabloMaxDevice,
  stored = new Map<string, unknown>(),
) {
  const storage = {
    // The fallback also replaces a stored null, but a stored false, 0 or empty string is returned
    // as it is.
    get: (name: string, fallback: unknown) => stored.get(name) ?? fallback,
    set: (name: string, value: unknown) => stored.set(name, value),
    remove: (name: string) => stored.delete(name),
  };
  // Only the cloud's address is filled in here. The braces around "bucket" have no dollar sign, so
  // they stay in the text for the reader of `objectStores`.
  const bucket = `${cloud.url}/objects/{bucket}`;
  const utils = {
    storage: () => storage,
    gtmDeviceException() {},
    taskManager: { tempTask: { gcode: 'task/gcode.txt' }, getTask: () => ({ id: '' }) },
    getVYXStorage: () => `${cloud.url}/common`,
    objectStores: { protocol: 'http:', oss: bucket, s3: bucket },
  };
  const ext = createFakeLaser(Laser, {
    appContext: { utils, updateBackImg() {} },
    deviceContext: {
      fileHelper: fileHelper(),
      zqm: phone.zqm,
      appDataPath: phone.appDataPath,
      uploadGcode,
    },
  });
  // Joining hands the requests to the extension and calls `onConnected`, so `ext.apis` can be
  // replaced only after this line. Requests that the connecting itself sends are not affected by
  // such a replacement.
  const part = await joinExtension(ext as never, machine);
  // Node has no request that reports its progress.
  if (!ext.useNewProtocol) {
    const photo = async () => (await fetch(`http://${machine.address}:8329/camera/snap`)).blob();
    ext.apis!.captureGlobalImage = photo as never;
  }
  // Vitest runs these hooks in reverse order, so hooks that a test registers after `connect` run
  // before this one, and those registered earlier run after it.
  onTestFinished(async () => {
    part();
    // The machine outlives the test, so the switches that tests commonly turn are put back here.
    // "costDown" is not among them; the test that turns it has to turn it back itself.
    machine.setSwitches({ lidOpen: false, refuses: false, usb: false, answerDelay: 0 });
    // On a machine that is idle already, this reports nothing. Otherwise it removes a job that
    // would make the next test find the machine occupied.
    machine.job.stop();
    // Closing a socket takes a moment. Without the wait, the next test could begin while the
    // machine still counts the old connection.
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return { ext, part };
}

/** As the phone posts it. */
async function uploadGcode({ url, path }: { url: string; path: string }) {
  // An error status does not make `fetch` reject. The machine's JSON answer is returned in that
  // case too, and the caller has to read the refusal from it.
  const response = await fetch(url, { method: 'POST', body: await phone.readText(path) });
  return response.json();
}

/**
 * One instance of each machine serves all tests below. Values in `configs` survive a test, so one
 * that changes the offsets, the task id or `secondOffsetFlag` by hand also registers a hook that
 * restores them.
 */
const sablo = machines.machineOf('LR320SIM0001');
const oldSablo = machines.machineOf('LR320SIM0002');
const lr390 = machines.machineOf('LR390SIM0090');
/**
 * Waits until a program has arrived and `prepare` has made the job "ready". The button has not
 * been pressed then, so nothing burns yet and no timer of the job is running.
 */
const armed = (machine: SimulatedMachine) => vi.waitFor(() => expect(machine.job.phase).toBe('ready'));

/**
 * Takes marks through their whole life: sent, started by the button, burnt and noticed by the app.
 * It returns only when the flame alarm is on again, so a caller may begin the next step at once.
 */
async function engrave(ext: SabloMaxDevice, machine: SimulatedMachine) {
  await ext.redBlueCalibration.startEngraving();
  await armed(machine);
  // The alarm has to be off before the button is pressed, since the marks may begin to burn from
  // that moment. It is therefore checked while the job is still waiting.
  expect(machine.configs.flameAlarm).toBe(false);
  machine.pressButton();
  // Ends the job at once instead of after `times.job`; `finish` clears the pending timer, so the
  // end is not reported a second time.
  machine.job.finish();
  // The end of the marks and the return of the flame alarm are awaited one after the other,
  // because the second needs a further request to the machine.
  await vi.waitFor(() => expect(ext.redBlueCalibration.engraving.state.value).toBe('finished'));
  await vi.waitFor(() => expect(machine.configs.flameAlarm).toBe(true));
}

/**
 * Photographs the bed and returns, for both lights, the nominal position minus the one found. A
 * red mark that should be at x = 10 and is found at 9.6 gives redX = 0.4. The signs are those that
 * `setLaserOffset` takes, so the result can be handed on unchanged.
 */
async function misses(ext: SabloMaxDevice) {
  await ext.redBlueCalibration.takePhoto();
  const { redX, redY, blueX, blueY } = await ext.redBlueCalibration.autoAlign();
  const { red, blue } = ext.config.BASE_POSITIONS;
  return { redX: red.x - redX, redY: red.y - redY, blueX: blue.x - blueX, blueY: blue.y - blueY };
}

describe.each([
  { name: 'Sablo Max', machine: sablo, Laser: SabloMaxExt as never },
  { name: 'Sablo Max with old firmware', machine: oldSablo, Laser: SabloMaxExt as never },
  { name: 'LR390', machine: lr390, Laser: Lr390Ext as never },
])('the lights of a $name', ({ machine, Laser }) => {
  test('hit the same place once they are calibrated', async () => {
    const { ext } = await connect(machine, Laser);
    // Clears the stored offsets first. The marks then show how far the lights miss by themselves,
    // and not what is left after an older correction.
    await ext.redBlueCalibration.resetToReady();
    await engrave(ext, machine);
    const offsets = await misses(ext);
    // The uncorrected lights must miss clearly. If they hit from the start, the check for less
    // than 0.06 after the calibration would prove nothing.
    expect(Math.hypot(offsets.redX, offsets.redY)).toBeGreaterThan(0.3);
    // Moves one measured value by 24, which is far more than the lights miss. Such a result has to
    // be refused as a failed alignment before anything is stored.
    const swapped = { ...offsets, blueY: offsets.blueY - 24 };
    await expect(ext.redBlueCalibration.setLaserOffset(swapped)).rejects.toMatchObject({
      code: 'LR_CALIB_ALIGN_FAIL',
    });
    // A second tap neither fails nor takes the first one back.
    const save = (moved = {}) => ext.redBlueCalibration.setLaserOffset({ ...offsets, ...moved });
    // Both calls are begun before either is awaited, so the second one arrives while the first is
    // still storing. Equal values are accepted twice, whereas the different redX below is refused
    // as busy.
    const saved = [save(), save()];
    await expect(save({ redX: 1 })).rejects.toMatchObject({ code: 'COMMON_BUSY' });
    // The calibration is finished while the stores may still be under way. All three must succeed,
    // so finishing may not throw away offsets whose storing has begun.
    await Promise.all([...saved, ext.redBlueCalibration.finishCalibration()]);
    expect(machine.configs).toMatchObject({ secondOffsetFlag: true, flameAlarm: true });

    // There is no `resetToReady` this time, so the marks are burnt with the offsets just stored,
    // and all four misses have to be nearly zero.
    await engrave(ext, machine);
    for (const miss of Object.values(await misses(ext))) expect(Math.abs(miss)).toBeLessThan(0.06);

    // The native screens begin again with a cancel, and then store what they measure in place of the old offsets.
    await ext.redBlueCalibration.clearCalibration();
    await engrave(ext, machine);
    // After a cancel, the marks must again show the full miss of the light, equal to the first
    // measurement. If they were burnt with the stored offsets, the result would be near zero, and
    // storing it would undo the correction.
    const { redX, redY } = await misses(ext);
    expect(Math.hypot(redX - offsets.redX, redY - offsets.redY)).toBeLessThan(0.06);
    await ext.redBlueCalibration.clearCalibration();
  });
});

/**
 * The stages at which a calibration can be interrupted. The first three settle when their work is
 * over, so a test has to interrupt them while they run. The engraving settles as soon as the marks
 * burn, which makes it the usual way for later tests to get burning marks. It works on `sablo`
 * alone.
 */
const steps = {
  'the preparation': (ext: SabloMaxDevice) => ext.redBlueCalibration.resetToReady(),
  'the photo': (ext: SabloMaxDevice) => ext.redBlueCalibration.takePhoto(),
  'the storing of offsets': (ext: SabloMaxDevice) =>
    ext.redBlueCalibration.setLaserOffset({ redX: 1, redY: 1, blueX: 1, blueY: 1 }),
  'the engraving': async (ext: SabloMaxDevice) => {
    await ext.redBlueCalibration.startEngraving();
    await armed(sablo);
    sablo.pressButton();
    // The press of the button reaches the phone as a report. Going on earlier would test a phone
    // that doesn't know yet that its marks burn.
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  },
};
test('a cancel that comes before the program keeps it from the machine', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // The expectation is attached before the cancel is awaited. Otherwise the rejection could come
  // while nobody handles it, and Vitest would count it as an unhandled error.
  const starting = expect(ext.redBlueCalibration.startEngraving()).rejects.toHaveProperty('code');
  await ext.redBlueCalibration.clearCalibration();
  await starting;
  // A rejected start is not enough. The phase shows that the program has not been left waiting on
  // the machine, where a press of the button would burn it.
  expect(sablo.job.phase).toBe('idle');
  expect(sablo.configs.flameAlarm).toBe(true);
});

test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>, (ext: SabloMaxDevice) => Promise<unknown>]>([
  [
    'lights',
    ({ redBlueCalibration }) => redBlueCalibration.startEngraving(),
    ({ redBlueCalibration }) => redBlueCalibration.finishCalibration(),
  ],
  [
    'focus',
    ({ focusCalibration }) => focusCalibration.uploadFocusGcode(10, 0, 3),
    ({ focusCalibration }) => focusCalibration.saveZCompensate(2),
  ],
])('marks that nobody has started do not outlast the calibration of the %s', async (...row) => {
  const [, engraves, ends] = row;
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await engraves(ext);
  // From here on the job only waits for the button. `prepare` sets no timer, so the job would stay
  // "ready" for good unless the end of the calibration removes it.
  await armed(sablo);
  await ends(ext);
  expect(sablo.job.phase).toBe('idle');
});

test('an alignment that is begun again while the last one is still ending clears its offsets, but not after a sleep', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const { redBlueCalibration: lights, apis } = ext;
  await lights.resetToReady();
  // Taken before the spy replaces it, so that the slowed version can still send the real request.
  const { controlLed } = apis!;
  const endSlowly = async () => {
    // Holds back just the next switching of the light. This stretches the end of the alignment
    // over 5000 ms, and later calls go through at their normal speed.
    vi.spyOn(apis!, 'controlLed').mockImplementationOnce((request) =>
      sleep(5000).then(() => controlLed!(request)),
    );
    const ended = lights.clearCalibration();
    // Long enough for the ending to reach the held request, and far shorter than the 5000 ms that
    // the request is held. The caller goes on in the middle of the ending.
    await sleep(1000);
    // The promise is wrapped in an object on purpose. An async function that returned it directly
    // would wait for it, and the ending would be over before the caller could interfere.
    return { ended };
  };
  const { ended } = await endSlowly();
  // The ending restores the offsets and the new start clears them. The start has to come last
  // although both are under way, so the flag must be false afterwards.
  await Promise.all([ended, lights.resetToReady()]);
  expect(sablo.configs.secondOffsetFlag).toBe(false);

  await endSlowly();
  const begunAnew = expect(lights.resetToReady()).rejects.toThrow('asleep');
  // The phone sleeps while the new start is still waiting for the old ending. That start must give
  // up, because clearing the offsets after such a pause would surprise a user who has long gone.
  sleepPhone(600);
  await begunAnew;
  // The ending did its part and the abandoned start did not, so the stored offsets are in force
  // again.
  expect(sablo.configs.secondOffsetFlag).toBe(true);
});

test('nothing is prepared again while offsets are being stored', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const { redBlueCalibration: lights } = ext;
  const stored = lights.setLaserOffset({ redX: 1, redY: 1, blueX: 1, blueY: 1 });
  // The blue offset has reached the machine but `setLaserOffset` has not returned, so the storing
  // is caught halfway. A start that cleared the offsets now would mix with it.
  await vi.waitFor(() => expect(sablo.configs.laserOffsetBlue).toBe('M531X1Y1B'));
  await expect(lights.resetToReady()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await stored;
  expect(sablo.configs).toMatchObject({ laserOffsetBlue: 'M531X1Y1B', secondOffsetFlag: true });
  // The user gives up the storing and begins again at once.
  const givenUp = expect(lights.setLaserOffset()).rejects.toHaveProperty('code');
  // Without an argument `setLaserOffset` stores zeros. Seeing them on the machine means that this
  // storing, too, is interrupted in the middle.
  await vi.waitFor(() => expect(sablo.configs.laserOffsetBlue).toBe('M531X0Y0B'));
  // The calls are made in the order of the array: the storing gives way to the cancel, and the new
  // start follows the cancel. The order in which they settle doesn't matter.
  await Promise.all([givenUp, lights.clearCalibration(), lights.resetToReady()]);
  expect(sablo.configs.secondOffsetFlag).toBe(false);
  await lights.clearCalibration();
  // The cancel brings back X1Y1, the last offsets that were stored completely. The zeros of the
  // abandoned storing must not be taken for the ones to restore.
  expect(sablo.configs).toMatchObject({ laserOffsetBlue: 'M531X1Y1B', secondOffsetFlag: true });
});

test('no offsets are stored while others are being removed', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const { redBlueCalibration: lights } = ext;
  const ready = lights.resetToReady();
  // The flag turns false in the middle of `resetToReady`, so the offsets are just being removed.
  // Storing others now has to be refused, or the removal could wipe them out.
  await vi.waitFor(() => expect(sablo.configs.secondOffsetFlag).toBe(false));
  const stored = lights.setLaserOffset({ redX: 1, redY: 1, blueX: 1, blueY: 1 });
  await expect(stored).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await ready;
  await lights.clearCalibration();
});

test('offsets that are dropped as the alignment ends are not reported as stored', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const { redBlueCalibration: lights } = ext;
  // Remembered before anything is called. The test compares with what the machine held, whatever
  // earlier tests have stored there.
  const { laserOffsetBlue } = sablo.configs;
  const finished = lights.finishCalibration();
  // The call comes after `finishCalibration` has begun and before it has ended. It must reject,
  // because a resolved promise would tell the user that offsets count which were never kept.
  await expect(lights.setLaserOffset({ redX: 2, redY: 2, blueX: 2, blueY: 2 })).rejects.toThrow('was ended');
  await finished;
  expect(sablo.configs).toMatchObject({ laserOffsetBlue, secondOffsetFlag: true });
});

test('a calibration has not ended while a pointer may still burn', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // Refuses the request that switches the pointer. The cancel has to pass this refusal on instead
  // of reporting an end, and it must work when called again after the spy is removed.
  const refuse = vi.spyOn(ext.apis!, 'controlLaserHead').mockRejectedValue({ code: 500, message: 'refused' });
  await expect(ext.redBlueCalibration.clearCalibration()).rejects.toMatchObject({ message: 'refused' });
  refuse.mockRestore();
  await ext.redBlueCalibration.clearCalibration();
});

/**
 * One interruption comes from the machine and one from the app. Each returns something that can be
 * awaited, so that the test below treats them alike.
 */
const interruptions = {
  'an opened lid': async (_: SabloMaxDevice) => sablo.setSwitches({ lidOpen: true }),
  'a cancel': (ext: SabloMaxDevice) => ext.redBlueCalibration.clearCalibration(),
};
/**
 * Combines each interruption with each step: 2 interruptions and 4 steps make 8 cases.
 */
const cases = Object.entries(interruptions).flatMap(([by, interrupt]) =>
  Object.entries(steps).map(([name, step]) => ({ name, step, by, interrupt })),
);

test.each(cases)(
  '$by ends $name with the laser off and nothing half stored',
  async ({ name, step, interrupt }) => {
    const { ext } = await connect(sablo, SabloMaxExt as never);
    // Sets both offsets to zero beforehand. The step that stores offsets uses 1 for all values, so
    // a half-finished storing shows up at the end as anything other than X0Y0.
    await ext.control.setLaserOffset();
    // A log of what the pointer was told, filled by the two wrappers below before they send the
    // request. The last entry decides whether the light was left on.
    const pointer: unknown[] = [];
    const { controlLaserHead, command } = ext.apis!;
    ext.apis!.controlLaserHead = (request) => {
      pointer.push((request!.data as { value: number }).value);
      return controlLaserHead!(request);
    };
    ext.apis!.command = (request) => {
      // Such a command is logged as text. It can't equal 0, so the check at the end fails unless a
      // value of 0 was sent after it.
      if (String(request!.params!.cmd).startsWith('M3')) pointer.push(request!.params!.cmd);
      return command!(request);
    };
    // The spy replaces nothing and only records. Its results hold the promises of the photos, so
    // the test can wait for photos that outlive the interrupted step.
    const photos = vi.spyOn(ext.camera, 'calibrationCompose');
    const running = step(ext);
    // The engraving has to be awaited, since it is complete once the marks burn. The other steps
    // are caught in the act: as soon as a pointer was ordered or the head moves, the interruption
    // may come.
    if (name === 'the engraving') await running;
    else await vi.waitFor(() => expect(pointer.length + Number(ext.control.isMoving)).toBeGreaterThan(0));
    // A started engraving has already succeeded and has nothing left to reject, whereas any other
    // step must fail. The handler is attached before the interruption, so the rejection never goes
    // unhandled.
    const failing = name === 'the engraving' ? undefined : expect(running).rejects.toHaveProperty('code');
    await interrupt(ext);
    await failing;
    // The camera switches the pointers on again after its photo.
    await Promise.allSettled(photos.mock.results.map(({ value }) => value));
    await vi.waitFor(() => {
      expect(sablo.job.phase).toBe('idle');
      expect(sablo.configs.flameAlarm).toBe(true);
      expect(ext.deviceInfo.flameAlarm).toBe(true);
      // An empty log counts as off, because a pointer that was never ordered can't be lit.
      expect(pointer.at(-1) ?? 0).toBe(0);
      expect(sablo.configs).toMatchObject({ laserOffsetRed: 'M531X0Y0R', laserOffsetBlue: 'M531X0Y0B' });
    });
  },
);

test.each<[string, () => Promise<object>]>([
  ['is lost', () => Promise.reject(new Error('busy'))],
  ['finds it still idle', async () => ({ currentStatus: 'IDLE' })],
])(
  'marks whose machine rests between two steps can be stopped, also if the first question %s',
  async (_, answer) => {
    const { ext } = await connect(sablo, SabloMaxExt as never);
    const { redBlueCalibration: lights } = ext;
    await steps['the engraving'](ext);
    // Replaces the answer to the app's own question about the state until the spy is removed.
    // Neither a failed question nor an idle answer may convince the app that its marks are over.
    const ask = vi.spyOn(ext, 'initDeviceInfo').mockImplementation(answer);
    // Reports an idle machine while the job runner goes on with the marks. The phone therefore
    // shows "IDLE" although `sablo.job` is still running.
    sablo.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' });
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
    // Its next step is never reported.
    await sleep(5000);
    ask.mockRestore();
    // No report is sent here. The status can only come right if the app asks again by itself after
    // the first question has led nowhere.
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // Throughout the rest the marks stay armed and the flame alarm stays off. Switching it on
    // early would let the alarm interfere with the next step of the marks.
    expect([lights.engraving.state.value, sablo.configs.flameAlarm]).toEqual(['armed', false]);
    await lights.abandon();
    expect(sablo.job.phase).toBe('idle');
  },
);

test('a cancel of the marks also stops the head that is moving to get ready for them', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { redBlueCalibration: lights, control } = ext;
  const ready = expect(lights.resetToReady()).rejects.toHaveProperty('code');
  await vi.waitFor(() => expect(control.isMoving).toBe(true));
  await lights.cancelEngraving();
  // Checked directly after the cancel and without waiting. The cancel may resolve only when the
  // head stands still, even though no marks have been sent yet.
  expect(control.isMoving).toBe(false);
  await ready;
});

type Step = (ext: SabloMaxDevice) => Promise<unknown>;
const getReady: Step = ({ redBlueCalibration }) => redBlueCalibration.resetToReady();
const moveFocus: Step = ({ focusCalibration }) => focusCalibration.focusMoveZ(3);

/**
 * Each row has a call that sets the head moving and the cancel that belongs to it. The two tests
 * below use the table with different ways in which the machine refuses a stop.
 */
const cancels: [string, Step, Step][] = [
  ['a focus', moveFocus, ({ focusCalibration }) => focusCalibration.cancel()],
  ['marks', getReady, ({ redBlueCalibration }) => redBlueCalibration.cancelEngraving()],
  ['an alignment', getReady, ({ redBlueCalibration }) => redBlueCalibration.clearCalibration()],
];

test.each(cancels)('the cancel of %s fails while the head goes on', async (_, begin, cancel) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // Makes one move last 60,000 ms. The head can't arrive by itself during the test, so a standing
  // head is the work of the cancel.
  sablo.times.headMove = 60_000;
  // The entry is deleted and not set to a number, because `headMove` is optional and the machine
  // goes by its own default without it.
  onTestFinished(() => void delete sablo.times.headMove);
  const { focusControl: send } = ext.apis!;
  const order = vi.spyOn(ext.apis!, 'focusControl').mockImplementation(async (request) => {
    // Only the order to stop is refused. Other orders go to the machine, so the head really moves.
    if ((request!.data as { action: string }).action !== 'stop') return send!(request);
    throw { code: 503, message: 'busy' };
  });
  const moving = begin(ext).catch(() => undefined);
  // Waits until the machine has answered the first order, and not merely until it was sent. Before
  // that there is no move to cancel.
  await vi.waitFor(() => expect(order).toHaveResolved());
  // The head is still moving, so a cancel that resolved here would claim something untrue. After
  // the refusal ends, the same cancel has to work.
  await expect(cancel(ext)).rejects.toHaveProperty('code');
  order.mockRestore();
  await cancel(ext);
  expect(sablo.ways.phase!()).toBe('idle');
  await moving;
});

test.each(cancels)(
  'the cancel of %s counts, though the laser refuses further stops while it carries out the first one',
  async (...row) => {
    const [, begin, cancel] = row;
    const { ext } = await connect(sablo, SabloMaxExt as never);
    sablo.times.headMove = 60_000;
    onTestFinished(() => void delete sablo.times.headMove);
    const { focusControl: send } = ext.apis!;
    let stops = 0;
    const order = vi.spyOn(ext.apis!, 'focusControl').mockImplementation(async (request) => {
      if ((request!.data as { action: string }).action !== 'stop') return send!(request);
      // The first stop takes 1000 ms and then works; later ones are refused after 500 ms. A second
      // stop sent at 200 ms is refused at 700 ms, while the first is still being carried out. That
      // refusal must not decide the result of the cancel.
      const isFirst = stops++ === 0;
      await sleep(isFirst ? 1000 : 500);
      if (!isFirst) throw { code: 503, message: 'busy' };
      return send!(request);
    });
    const moving = begin(ext).catch(() => undefined);
    await vi.waitFor(() => expect(order).toHaveResolved());
    await cancel(ext);
    expect(sablo.ways.phase!()).toBe('idle');
    await moving;
  },
);

/**
 * Kept as literal types, so that `focusCalibration[step]` is checked as a method name and not as
 * any string.
 */
const focusSteps = ['reset', 'focusMoveZ', 'walkBorder'] as const;

// The columns are the title, what happens before the other phone's job, what the app tries while
// that job burns, and the cancel. In every row the app owns no marks on the machine at the time of
// the cancel, so the cancel has to reject and leave the job alone.
test.each<[string, Step, Step, Step]>([
  [
    'are over',
    (ext) => engrave(ext, sablo),
    async () => {},
    ({ redBlueCalibration }) => redBlueCalibration.cancelEngraving(),
  ],
  [
    'were never sent',
    ({ redBlueCalibration }) => redBlueCalibration.resetToReady(),
    async () => {},
    ({ redBlueCalibration }) => redBlueCalibration.cancelEngraving(),
  ],
  ...focusSteps.map((step): [string, Step, Step, Step] => [
    `were never sent after "${step}"`,
    ({ focusCalibration }) => focusCalibration[step](3),
    async () => {},
    ({ focusCalibration }) => focusCalibration.cancel(),
  ]),
  [
    'were never sent, while it goes on after a rest,',
    async () => {},
    async (ext) => {
      // The other job is already running here. `beginRest` makes the machine look idle, the app
      // reads that state, and `goOn` puts the running job back.
      const goOn = beginRest(sablo);
      await ext.initDeviceInfo();
      goOn();
      // The result of `beginRest` restores the job without telling anybody, so the start has to be
      // reported by hand before the app can notice it.
      sablo.notice('STATUS_CONTROLLER', 'WORK_STARTED', { taskId: 'T1' });
      await vi.waitFor(() => expect(ext.isInGrave).toBe(true));
    },
    ({ redBlueCalibration }) => redBlueCalibration.cancelEngraving(),
  ],
  [
    'were refused',
    async () => {},
    ({ redBlueCalibration }) => redBlueCalibration.startEngraving(),
    ({ redBlueCalibration }) => redBlueCalibration.cancelEngraving(),
  ],
  [
    'were refused for a focus',
    async () => {},
    ({ focusCalibration }) => focusCalibration.uploadFocusGcode(10, 0, 3),
    ({ focusCalibration }) => focusCalibration.cancel(),
  ],
])('the cancel of marks that %s does not end the job of another phone', async (_, before, begin, cancel) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await before(ext);
  // `prepare` sets only the job of the runner. The program is a separate field of the machine and
  // is set along with it.
  sablo.program = { motion: '' };
  sablo.job.prepare({ kind: 'processing', taskId: 'T1' });
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.isInGrave).toBe(true));
  // In some rows the machine refuses the marks because it is at work. That refusal is expected,
  // and what counts is how the cancel behaves afterwards.
  await begin(ext).catch(() => undefined);
  await expect(cancel(ext)).rejects.toHaveProperty('code');
  expect(sablo.job).toMatchObject({ phase: 'running', current: { taskId: 'T1' } });
});

test.each([
  ['Sablo Max', sablo],
  ['Sablo Max with old firmware', oldSablo],
])('a %s keeps the job that another phone sends while the head moves for focus marks', async (_, machine) => {
  const { ext } = await connect(machine, SabloMaxExt as never);
  const taskId = 'of another phone';
  const { noteMarks } = ext.jobHeight;
  // Uses `noteMarks` as the moment to act: the app calls it on the way to sending its marks, and
  // the other phone's job arrives just then. The original is called with its own object, so the
  // app's bookkeeping goes on as usual.
  vi.spyOn(ext.jobHeight, 'noteMarks').mockImplementationOnce((...marks) => {
    machine.job.prepare({ kind: 'processing', taskId });
    return noteMarks.apply(ext.jobHeight, marks);
  });
  await expect(ext.focusCalibration.uploadFocusGcode(10, 17.2, 3)).rejects.toHaveProperty('code');
  // The foreign job is still waiting and has kept its id. The app has neither replaced it with the
  // marks nor removed it while cleaning up after its failure.
  expect(machine.job).toMatchObject({ phase: 'ready', current: { taskId } });
});

test('the cancel of marks that nobody has sent does not end a job that burnt before the app was started', async () => {
  // The job starts before the app connects. The app has seen no start and has to learn from the
  // machine's state whose work this is.
  workForAnotherPhone('of another phone');
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await vi.waitFor(() => expect(ext.delivery.taskAtWork).toBe('of another phone'));
  const { redBlueCalibration, focusCalibration } = ext;
  for (const cancel of [() => redBlueCalibration.cancelEngraving(), () => focusCalibration.cancel()])
    await expect(cancel()).rejects.toHaveProperty('code');
  expect(sablo.job.phase).toBe('running');
});

test('marks can be cancelled after a rest, though the machine still names the job before them', async () => {
  // Set before the connection, so the app learns this id as that of an earlier job. The hook is
  // registered before `connect`, so it runs after the machine has been stopped.
  sablo.configs.taskId = 'T0';
  onTestFinished(() => {
    sablo.configs.taskId = '';
  });
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { redBlueCalibration: lights } = ext;
  await steps['the engraving'](ext);
  // Set again after the marks have begun, so that the machine names the earlier job during the
  // rest, whatever id the marks have left there.
  sablo.configs.taskId = 'T0';
  sablo.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' });
  await vi.waitFor(() => expect(ext.delivery.taskAtWork).toBe('T0'));
  await sleep(1000);
  // A known id of an older job is no proof that the marks have ended. They must still count as
  // armed, or the cancel would have nothing to stop.
  expect(lights.engraving.state.value).toBe('armed');
  await lights.cancelEngraving();
  expect(sablo.job.phase).toBe('idle');
});

test.each<[string, () => Promise<SabloMaxDevice>]>([
  [
    'the frame of a calibration',
    async () => {
      const { ext } = await connect(sablo, SabloMaxExt as never);
      await ext.focusCalibration.walkBorder();
      await vi.waitFor(() => expect(ext.isFrame).toBe(true));
      return ext;
    },
  ],
  [
    'what may be marks from before a restart of the app, after others that were refused,',
    async () => {
      // Handed to both connections, so that the second extension finds what the first one stored
      // about its marks.
      const phoneStorage = new Map<string, unknown>();
      const { ext: earlier, part } = await connect(sablo, SabloMaxExt as never, phoneStorage);
      await steps['the engraving'](earlier);
      part();
      const { ext } = await connect(sablo, SabloMaxExt as never, phoneStorage);
      // The machine is still busy with the earlier marks and refuses new ones. This failure must
      // not erase the memory that the burning ones may be the app's own.
      await expect(ext.focusCalibration.uploadFocusGcode(10, 0, 3)).rejects.toHaveProperty('code');
      return ext;
    },
  ],
])('%s can be cancelled, though the machine names an unknown task', async (_, begin) => {
  const ext = await begin();
  // Names an id that the app has not met before. Elsewhere that marks the job of another phone,
  // but here the app has reason to take the work for its own.
  sablo.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORK', taskId: 'T3' });
  await vi.waitFor(() => expect(ext.delivery.taskAtWork).toBe('T3'));
  await ext.focusCalibration.cancel();
  expect(sablo.job.phase).toBe('idle');
});

test('marks that are sent while a second tap on "cancel" is being answered count as waiting on the machine', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { redBlueCalibration: lights } = ext;
  // Not awaited, so the new marks are sent while the cancel is still on its way. The cancel was
  // meant for what was there before and must not remove them.
  const cancelled = lights.cancelEngraving();
  await lights.startEngraving();
  await cancelled;
  expect([sablo.job.phase, lights.engraving.state.value]).toEqual(['ready', 'armed']);
});

test('marks that burn before their order is answered can still be stopped when that answer is lost', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { redBlueCalibration: lights, apis } = ext;
  const { uploadGcodeConfig } = apis!;
  // Lets the order take effect and the marks burn, and only then reports a timeout. The app sees a
  // failed request although the machine is doing what it was asked to do.
  apis!.uploadGcodeConfig = async (request) => {
    await uploadGcodeConfig!(request);
    await armed(sablo);
    sablo.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    throw new Error('timeout');
  };
  await expect(lights.startEngraving()).rejects.toHaveProperty('code');
  // The start has failed for the caller, yet the marks count as armed. Without this the app would
  // refuse to stop marks that are burning.
  expect(lights.engraving.state.value).toBe('armed');
  await lights.cancelEngraving();
  expect(sablo.job.phase).toBe('idle');
});

test("another phone's job that begins while the order for marks is lost is not stopped as the marks", async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { redBlueCalibration: lights, apis } = ext;
  // The order for the marks never leaves the phone here, while another phone's job begins. A
  // machine at work after a lost order is therefore no proof that the marks arrived; the
  // unfamiliar task id tells the difference.
  apis!.uploadGcodeConfig = async () => {
    workForAnotherPhone('T4');
    await vi.waitFor(() => expect(ext.delivery.taskAtWork).toBe('T4'));
    throw new Error('timeout');
  };
  await expect(lights.startEngraving()).rejects.toHaveProperty('code');
  await lights.engraving.abandon();
  expect(sablo.job.phase).toBe('running');
});

test('marks whose cancel the machine refuses can be cancelled again', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { engraving } = ext.redBlueCalibration;
  await steps['the engraving'](ext);
  sablo.setSwitches({ refuses: true });
  await expect(ext.redBlueCalibration.cancelEngraving()).rejects.toBeDefined();
  // A refused cancel must leave the marks armed. If they were forgotten here, the second attempt
  // would find nothing to stop.
  expect(engraving.state.value).toBe('armed');
  sablo.setSwitches({ refuses: false });
  await ext.redBlueCalibration.abandon();
  expect(sablo.job.phase).toBe('idle');
  expect(engraving.state.value).toBe('none');
});

test('marks whose end was not reported no longer count as running after a cancel that the machine refuses', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  // Silences the machine's reports while the job ends. Afterwards the machine is idle, but the
  // phone still believes that its marks burn.
  const report = vi.spyOn(sablo, 'notice').mockReturnValue();
  sablo.job.stop();
  report.mockRestore();
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValue({ code: 500, message: 'refused' });
  sablo.setSwitches({ answerDelay: 2500 });
  // The cancel request is refused and answers are slow, yet this must resolve. The machine is in
  // fact idle, which the app can find out by asking for its state.
  await ext.redBlueCalibration.cancelEngraving();
  expect(ext.redBlueCalibration.engraving.state.value).toBe('none');
  expect(sablo.configs.flameAlarm).toBe(true);
});

test('marks that a fault of the machine has ended no longer count as running, and the flame alarm is on again', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  const report = vi.spyOn(sablo, 'notice').mockReturnValue();
  sablo.job.stop();
  report.mockRestore();
  // The fault and the return to idle are the only reports that the phone gets. They have to be
  // enough to drop the marks and to switch the flame alarm on.
  sablo.setMode('P_ERROR');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('error'));
  sablo.setMode('P_IDLE');
  await vi.waitFor(() => expect(sablo.configs.flameAlarm).toBe(true));
  expect(ext.redBlueCalibration.engraving.state.value).toBe('none');
});

test('a machine that refuses the cancel of its marks and does not report its state does not count as idle', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const report = vi.spyOn(sablo, 'notice').mockReturnValue();
  onTestFinished(() => report.mockRestore());
  await ext.redBlueCalibration.startEngraving();
  await armed(sablo);
  // The phone's copy of the status is out of date, because the arrival of the marks was never
  // reported. It says "IDLE" while a job waits on the machine.
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
  vi.spyOn(ext.apis!, 'cancelPrint').mockRejectedValue({ code: 500, message: 'refused' });
  // With the question failing as well, the app has nothing but its old copy. That is no evidence,
  // so the cancel has to reject.
  vi.spyOn(ext, 'initDeviceInfo').mockRejectedValue(new Error('busy'));
  await expect(ext.redBlueCalibration.cancelEngraving()).rejects.toBeDefined();
});

test('marks that are given up after a refused cancel no longer count as running, though their end is not reported', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.startEngraving();
  await armed(sablo);
  sablo.setSwitches({ refuses: true });
  await expect(ext.redBlueCalibration.cancelEngraving()).rejects.toBeDefined();
  sablo.setSwitches({ refuses: false });
  // The cancel works this time, but its effect is not reported. The marks must be dropped on the
  // strength of the accepted request.
  const report = vi.spyOn(sablo, 'notice').mockReturnValue();
  await ext.redBlueCalibration.clearCalibration();
  report.mockRestore();
  expect(ext.redBlueCalibration.engraving.state.value).toBe('none');
  expect(sablo.job.phase).toBe('idle');
});

test('no pointer is lit after a cancel that comes while the head is moving there', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const { command: send } = ext.apis!;
  let cancelled: Promise<void> | undefined;
  const command = vi.spyOn(ext.apis!, 'command').mockImplementation((request) => {
    // Starts the cancel at the first command and only then; the assignment is skipped on later
    // ones. The first command itself still goes to the machine.
    cancelled ??= ext.redBlueCalibration.clearCalibration();
    return send!(request);
  });
  await expect(ext.redBlueCalibration.resetToReady()).rejects.toHaveProperty('code');
  await cancelled;
  await sleep(1000);
  // One call means that nothing followed the command during which the cancel came. A second one
  // would be the preparation going on after its end.
  expect(command).toHaveBeenCalledOnce();
});

test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>, 'focusCalibration' | 'redBlueCalibration']>([
  ['homing', (ext) => ext.focusCalibration.reset(), 'focusCalibration'],
  ['measurement of the zero', (ext) => ext.camera.zCalibration(), 'redBlueCalibration'],
])('a %s that is cancelled does not report an obstacle', async (_, move, calibration) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const tell = vi.spyOn(ext, 'showMessage');
  const complain = vi.spyOn(ext.message, 'error');
  // A cancelled move may either reject or resolve to something falsy. Both are turned into one
  // kind of result for the check below.
  const moving = move(ext).catch(() => false);
  await vi.waitFor(() => expect(ext.runs.isUnderWay('move')).toBe(true));
  await ext[calibration].abandon();
  expect(await moving).toBeFalsy();
  await vi.waitFor(() => expect(ext.control.isMoving).toBe(false));
  // The user stopped the head himself, so a hint to look for something in its way would mislead
  // him.
  expect(tell.mock.calls.map(([{ key }]) => key)).not.toContain('resetZFail');
  expect(complain).not.toHaveBeenCalled();
});

test("a homing that fails because of another phone's job does not ask the user to look below the head", async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  const tell = vi.spyOn(ext, 'showMessage');
  // Replaces one order: the other phone's job starts, the app hears of it, and then the order
  // fails. The wait matters, since the app can name the right cause only if it knows of the job by
  // then.
  vi.spyOn(ext.apis!, 'focusControl').mockImplementationOnce(async () => {
    sablo.program = { motion: '' };
    sablo.job.prepare({ kind: 'processing', taskId: 'T2' });
    sablo.job.start();
    await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
    throw new Error('the machine is at work');
  });
  await ext.control.startReset();
  // The lengths of the lists have to match as well, so this is the one message shown, and no
  // second one speaks of an obstacle.
  expect(tell.mock.calls).toMatchObject([[{ contentI18nKey: 'device.process.device_is_working' }]]);
});

const leavePage = (ext: SabloMaxDevice, page: { abandon(): Promise<unknown> }) =>
  stopBehindPage(
    ext,
    () => page.abandon(),
    () => false,
  );

test.each<[string, Step, (ext: SabloMaxDevice) => unknown]>([
  ['an alignment', getReady, (ext) => leavePage(ext, ext.redBlueCalibration)],
  ['a focus', moveFocus, (ext) => leavePage(ext, ext.focusCalibration)],
  ['the machine', ({ control }) => control.resetZ(), (ext) => void ext.endFrameAndRuns()],
])('a user who leaves %s is told when the head goes on moving', async (_, begin, leave) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  sablo.times.headMove = 60_000;
  onTestFinished(() => void delete sablo.times.headMove);
  const tell = vi.spyOn(ext, 'showMessage');
  const order = vi.spyOn(ext.apis!, 'focusControl');
  const moving = begin(ext).catch(() => false);
  await vi.waitFor(() => expect(order).toHaveResolved());
  sablo.setSwitches({ refuses: true });
  // Not awaited, because leaving may go on trying while the machine refuses. The test waits for
  // the message instead.
  void leave(ext);
  const keys = () => tell.mock.calls.map(([{ key }]) => key);
  await vi.waitFor(() => expect(keys()).toContain('device.common.not_stopped'));
  sablo.setSwitches({ refuses: false });
  // Ends the long move once the machine accepts orders again, so that the promise of the move can
  // settle.
  await ext.control.stopZ();
  expect(await moving).toBe(false);
});

/**
 * The user leaves the machine and the page at the same moment, and both ways try to end the marks.
 * Together they must neither miss the marks nor complain twice.
 */
function leaveWithPage(ext: SabloMaxDevice) {
  void ext.endFrameAndRuns();
  const { redBlueCalibration: service } = ext;
  void stopBehindPage(
    ext,
    () => service.abandon(),
    () => service.engraving.isUnderWay,
  );
}

test.each<[string, (ext: SabloMaxDevice) => unknown, string]>([
  ['have ended without the flame alarm', () => sablo.job.finish(), 'device.lr320.flame_alarm_still_off'],
  ['stay after the lid was opened', () => sablo.setSwitches({ lidOpen: true }), 'device.common.not_stopped'],
  ['burn on after their user has left the page', leaveWithPage, 'device.common.not_stopped'],
])('the native screens say once that marks %s', async (_, happen, text) => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  sablo.pressButton();
  const tell = vi.spyOn(ext, 'emitExtMsg');
  const texts = () => tell.mock.calls.map(([, message]) => (message as { text?: string }).text);
  sablo.setSwitches({ refuses: true });
  void happen(ext);
  await vi.waitFor(() => expect(texts()).toContain(text));
  // Leaves time for further attempts and their warnings. The count below would otherwise be taken
  // before a repeated message could appear.
  await sleep(10_000);
  expect(texts().filter((told) => told === text)).toHaveLength(1);
  sablo.setSwitches({ refuses: false, lidOpen: false });
  await ext.redBlueCalibration.clearCalibration();
});

test('burning marks are ended when their user leaves, though the machine is too busy for that at first', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // The machine refuses during the first second after the user has left and accepts orders
  // afterwards. Nobody taps again, so the app has to repeat the stop on its own.
  sablo.setSwitches({ refuses: true });
  leaveWithPage(ext);
  await sleep(1000);
  sablo.setSwitches({ refuses: false });
  await vi.waitFor(() => expect(sablo.job.phase).toBe('idle'));
});

test('leaving a calibration does not ask the user to stop the job of another phone', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  sablo.job.prepare({ kind: 'processing', taskId: 'of another phone' });
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const tell = vi.spyOn(ext, 'showMessage');
  await ext.endFrameAndRuns();
  // The offsets are still cleared, but they can't be put back while another job burns. The debt is
  // kept for later instead of being reported as a problem.
  expect(ext.runs.owes('laserOffsets')).toBe(true);
  expect(tell).not.toHaveBeenCalled();
});

test('a phone that hears only on waking of an opened lid and a new job does not end that job of another phone', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  // The lid opens and closes without a pause, and the new job follows in the same turn of the
  // event loop. The phone can't react between these events and hears of them only when the foreign
  // job is already there.
  for (const lidOpen of [true, false]) sablo.setSwitches({ lidOpen });
  sablo.job.prepare({ kind: 'processing', taskId: 'of another phone' });
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.redBlueCalibration.engraving.state.value).toBe('none'));
  await sleep(2000);
  expect(sablo.job.phase).toBe('running');
});

test('a phone that connects while the first marks of another one burn does not ask for the first alignment meanwhile', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await steps['the engraving'](ext);
  // Makes the machine look as if its lights had never been aligned, which is what leads a
  // connecting phone to ask for the first alignment.
  sablo.configs.secondOffsetFlag = false;
  onTestFinished(() => void Object.assign(sablo.configs, { secondOffsetFlag: true }));
  const second = createFakeLaser(SabloMaxExt);
  second.walkBorderParams = { power: 1, speed: 1, mode: 'rect' };
  const emit = vi.spyOn(second, 'emitExtMsg').mockReturnValue();
  const part = await joinExtension(second as never, sablo);
  await vi.waitFor(() => expect(second.deviceInfo.secondOffsetFlag).toBe(false));
  part();
  second.onDisconnect();
  // `joinExtension` resolves to the function that parts the two again, so its result can serve
  // directly as the hook. This is the second connection of the same phone.
  onTestFinished(await joinExtension(second as never, sablo));
  await sleep(5000);
  expect(emit).not.toHaveBeenCalled();
  sablo.job.finish();
  await vi.waitFor(() => expect(emit).toHaveBeenCalled());
  await sleep(2000);
  // The question comes once the marks are over, and only once, although the phone has connected
  // twice in the meantime.
  expect(emit.mock.calls.map(([type]) => type)).toEqual(['ext:need:calibration']);
});

test('after a lost link the next one restores the flame alarm', async () => {
  const { ext, part } = await connect(sablo, SabloMaxExt as never);
  const tell = vi.spyOn(ext, 'showMessage');
  await steps['the engraving'](ext);
  part();
  // `part` closes the connection but does not tell the extension. The change of status has to be
  // passed on by hand, as a host would do.
  ext.onConnectStatusChange(false, false);
  expect(tell.mock.lastCall![0].key).toBe('device.lr320.calibration_may_go_on');
  // Without a link the alarm can't be switched on, so it is still off here. The app has to
  // remember this and make up for it after the next connection.
  expect(sablo.configs.flameAlarm).toBe(false);
  const partAgain = await joinExtension(ext as never, sablo);
  onTestFinished(partAgain);
  await vi.waitFor(() => expect(sablo.configs.flameAlarm).toBe(true));
});

// With an empty task id, the waiting program may be marks, which need the offsets to stay cleared.
// With an id it is a normal job, which needs the old offsets back before it burns. So the first
// row expects zeros and the second X0.7Y0.3.
test.each([
  ['waiting marks', '', 'M531X0Y0R'],
  ['a waiting job', 'of another phone', 'M531X0.7Y0.3R'],
])('a phone that was cut off in its alignment finds %s of another one', async (_, taskId, expected) => {
  const { configs, job } = sablo;
  const { laserOffsetRed } = configs;
  onTestFinished(() => void Object.assign(configs, { laserOffsetRed }));
  configs.laserOffsetRed = 'M531X0.7Y0.3R';
  const { ext, part } = await connect(sablo, SabloMaxExt as never);
  await ext.redBlueCalibration.resetToReady();
  expect(configs.laserOffsetRed).toBe('M531X0Y0R');
  part();
  ext.emit('disconnect');
  ext.onDisconnect();
  configs.taskId = taskId;
  job.prepare({ kind: 'processing', taskId });
  onTestFinished(await joinExtension(ext as never, sablo));
  await sleep(2000);
  expect(configs.laserOffsetRed).toBe(expected);
  job.stop();
  // Once the waiting work is gone, the old offsets have to be back in both cases.
  await vi.waitFor(() => expect(configs.laserOffsetRed).toBe('M531X0.7Y0.3R'));
});

test.each<[string, (cutOff: SabloMaxDevice, phoneStorage: Map<string, unknown>) => Promise<SabloMaxDevice>]>([
  [
    'the app was started anew',
    async (_, phoneStorage) => (await connect(sablo, SabloMaxExt as never, phoneStorage)).ext,
  ],
  [
    'the machine was busy for a moment',
    async (ext) => {
      ext.emit('disconnect');
      ext.onDisconnect();
      onTestFinished(await joinExtension(ext as never, sablo));
      // The machine refuses to store configs, so the app can't clear the offsets and the start
      // fails. That failed attempt must not make the next one burn with the old offsets.
      const store = vi.spyOn(ext.apis!, 'setUserConfigs').mockRejectedValue({ code: 500, message: 'busy' });
      await expect(ext.redBlueCalibration.startEngraving()).rejects.toHaveProperty('code');
      store.mockRestore();
      return ext;
    },
  ],
])('marks that are sent again after a lost link show where the lights hit, though %s', async (_, goOn) => {
  const { configs, job } = sablo;
  const { laserOffsetRed } = configs;
  onTestFinished(() => void Object.assign(configs, { laserOffsetRed }));
  configs.laserOffsetRed = 'M531X0.7Y0.3R';
  const phoneStorage = new Map<string, unknown>();
  const { ext: cutOff, part } = await connect(sablo, SabloMaxExt as never, phoneStorage);
  await cutOff.redBlueCalibration.resetToReady();
  part();
  const ext = await goOn(cutOff, phoneStorage);
  // The new link first restores what the interrupted alignment had cleared. Only then does the
  // test show that sending the marks clears it again.
  await vi.waitFor(() => expect(configs.laserOffsetRed).toBe('M531X0.7Y0.3R'));
  await ext.redBlueCalibration.startEngraving();
  expect([job.phase, configs.laserOffsetRed]).toEqual(['ready', 'M531X0Y0R']);
  await ext.redBlueCalibration.clearCalibration();
});

/** Loses the link while marks burn, and connects again. Without `meanwhile` they are still burning then. */
async function findMarksAgain(meanwhile: (ext: SabloMaxDevice) => unknown = () => {}) {
  const { ext, part } = await connect(sablo, SabloMaxExt as never);
  const { engraving } = ext.redBlueCalibration;
  await steps['the engraving'](ext);
  part();
  ext.onConnectStatusChange(false, false);
  // A lost link makes the app let go of its marks. Whether they are recognised later depends on
  // what it remembers, and not on this state.
  await vi.waitFor(() => expect(engraving.state.value).toBe('none'));
  await meanwhile(ext);
  onTestFinished(await joinExtension(ext as never, sablo));
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // A function and not a value, so that a test can change the machine's work first and then see
  // what a newly opened page makes of it.
  const openWizard = () => useMarks(ext, { name: 'the marks', engraving, hasLeft: () => false, begin() {} });
  return { ext, engraving, openWizard };
}

test('marks that went on after a lost link can be stopped once the phone is connected again', async () => {
  const { ext, engraving, openWizard } = await findMarksAgain();
  expect(openWizard()).toMatchObject({ isLeftOver: true, hasProgram: { value: true } });
  await ext.redBlueCalibration.cancelEngraving();
  expect(sablo.job.phase).toBe('idle');
  await vi.waitFor(() => expect(engraving.state.value).toBe('none'));
});

test('marks that went on after a lost link are stopped with the calibration, also after a start that was refused meanwhile', async () => {
  const { ext } = await findMarksAgain(({ redBlueCalibration }) =>
    expect(redBlueCalibration.startEngraving()).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' }),
  );
  await ext.redBlueCalibration.clearCalibration();
  expect(sablo.job.phase).toBe('idle');
});

test('a user who connects again during the first marks gets their page at once, which can stop them', async () => {
  vi.stubGlobal('KWS', undefined);
  // Placed on the prototype, because the extension is created only inside `findMarksAgain` and may
  // open its page while it connects.
  const open = vi.spyOn(SabloMaxExt.prototype, 'showModal').mockReturnValue(undefined as never);
  onTestFinished(() => void Object.assign(sablo.configs, { secondOffsetFlag: true }));
  const { openWizard } = await findMarksAgain(() => {
    sablo.configs.secondOffsetFlag = false;
  });
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  expect(openWizard().isLeftOver).toBe(true);
});

test('the end of marks that were found again is also noticed after their page was closed', async () => {
  const { engraving, openWizard } = await findMarksAgain();
  const page = effectScope();
  // The scope owns the watchers that the page sets up, and stopping it disposes of them as closing
  // the page would. The end of the marks must then be noticed by something that belongs to the
  // extension.
  page.run(openWizard);
  page.stop();
  expect(engraving.state.value).toBe('armed');
  sablo.job.finish();
  await vi.waitFor(() => expect(engraving.state.value).toBe('finished'));
});

/**
 * Sets the id both on the machine and on the job, and then starts the job at the button. An empty
 * id stands for a job that can't be told from marks by its name.
 */
function workForAnotherPhone(taskId: string): void {
  sablo.configs.taskId = taskId;
  sablo.job.prepare({ kind: 'processing', taskId });
  sablo.pressButton();
}

test('a job that another phone has begun after the link was lost is not taken for the marks', async () => {
  const { openWizard } = await findMarksAgain(() => workForAnotherPhone('of another phone'));
  expect(openWizard().isLeftOver).toBe(false);
});

test('a job without a task id is not taken for the marks either, once the machine was seen to end them', async () => {
  const { ext, openWizard } = await findMarksAgain();
  sablo.job.finish();
  // The phone has to see the end of the marks before the next job starts. With an empty id, this
  // is the one sign that the work afterwards is something else.
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS'));
  workForAnotherPhone('');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  expect(openWizard().isLeftOver).toBe(false);
});

/**
 * Runs the whole correction in its fixed order: zero the height, photograph, compute, store in the
 * cloud. It first removes what earlier tests have burnt, and works for an extension that is linked
 * to `lr390`.
 */
async function correctCamera({ consistencyCalibration: service }: SabloMaxDevice) {
  lr390.burnt = undefined;
  expect(await service.zReset()).toBe(true);
  await service.capture();
  await service.runAlgo();
  await service.syncToCloud();
}

test('a corrected camera is corrected on the next phone, too', async () => {
  // Kept before the stub is set, since the stub would otherwise call itself.
  const ownFetch = fetch;
  let cloudDelay = 0;
  let isSignedIn = false;
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    // Until the sign-in, requests for models get a web page with the status 200. The status looks
    // like success, so the app has to recognise from the content that this is no model.
    if (!isSignedIn && String(address).includes('/models/'))
      return new Response('\n<html>Sign in to this Wi-Fi</html>');
    await sleep(cloudDelay);
    // Sends requests for the real cloud address to the simulated one. Other addresses contain
    // nothing to replace and go out as they are.
    return ownFetch(String(address).replace(import.meta.env.VITE_CLOUD_URL, cloud.url), init);
  });
  lr390.burnt = undefined;
  const { ext, part } = await connect(lr390, Lr390Ext as never);
  // Takes a photo as for a design and measures how far the holes of the bed are from their places.
  // A corrected camera gives zero. The parameter defaults to the first phone, and the second one
  // is passed in later.
  const shift = async ({ camera } = ext) => {
    const path = await camera.setBackGroundImg(undefined, false);
    return findHoles(await decodePng(await readFile(phone.files.onDisk(path!)))).shift;
  };
  expect((await shift()).x).toBeCloseTo(-8);
  // No design is laid on the photos of a calibration, which are not corrected.
  const backdrop = vi.spyOn(ext, 'updateCanvasBackImg');
  await expect(correctCamera(ext)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  isSignedIn = true;
  const cleaned = vi.fn();
  ext.on('CLEAN_CANVAS_BACK_DROP', cleaned);
  await correctCamera(ext);
  expect([backdrop, cleaned].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
  expect(await shift()).toEqual({ x: 0, y: 0 });
  // Nor is the camera corrected by the photo for a design.
  await expect(ext.consistencyCalibration.runAlgo()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });

  // A full phone keeps its old correction.
  const { writeData } = ext.fileHelper;
  // Writes half a JSON text and then fails, as a disk does that fills up during a write. The old
  // correction survives only if the new one is not written over it directly.
  const writing = vi.spyOn(ext.fileHelper, 'writeData').mockImplementation(async (path, data) => {
    if (!path.includes('consistency.json')) return writeData(path, data);
    await phone.files.write(path, '{"shift":');
    throw new Error('no space left');
  });
  await expect(correctCamera(ext)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  writing.mockRestore();
  expect(await shift()).toEqual({ x: 0, y: 0 });

  // The app has ended in the moment between the old correction and the new one.
  const { consistencyJsonPath } = ext.snResourcePath;
  const correction = `${ext.appDataPath}/${consistencyJsonPath}`;
  // Leaves the correction under the ".next" name alone, the state between the removal of the old
  // file and the renaming of the new one. The app has to accept that file.
  await ext.fileHelper.rename(correction, `${correction}.next`);
  expect(await shift()).toEqual({ x: 0, y: 0 });

  // A phone that can't tell whether it has a correction shows no photo, rather than one in the wrong place.
  const { exists } = ext.fileHelper;
  const asking = vi.spyOn(ext.fileHelper, 'exists').mockImplementation(async (path) => {
    if (path.includes('consistency.json')) throw new Error('the disk is busy');
    return exists(path);
  });
  await expect(ext.camera.setBackGroundImg(undefined, false)).rejects.toBeDefined();
  asking.mockRestore();

  part();
  // Cuts the path after its last slash and removes the directory: "a/b/consistency.json" becomes
  // "a/b/". The next phone then has no local correction and depends on the cloud.
  await phone.files.remove(consistencyJsonPath.replace(/[^/]*$/, ''));
  // The download now takes longer than the connection. The first photo has to wait for the
  // correction instead of being shown uncorrected.
  cloudDelay = 1000;
  const next = await connect(lr390, Lr390Ext as never);
  expect(await shift(next.ext)).toEqual({ x: 0, y: 0 });
  cloudDelay = 0;

  // A network that wants a sign-in answers with its own page.
  const { consistencyHashPath } = next.ext.snResourcePath;
  // This is the stub from above, not the original `fetch`, so the requests that are let through
  // still reach the simulated cloud.
  const { fetch: open } = globalThis;
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) =>
    address.includes('/calibration/') ? open(address, init) : new Response('\n<html>Sign in</html>'),
  );
  // A hash that doesn't match makes the local correction look outdated. The app tries to download
  // it, and must not replace a good correction by the sign-in page.
  await next.ext.fileHelper.writeData(consistencyHashPath, 'older');
  await downloadConsistencyFromCloud(next.ext);
  vi.stubGlobal('fetch', open);
  expect(await shift(next.ext)).toEqual({ x: 0, y: 0 });

  // The file that can't be read may say that this correction is not in the cloud yet.
  const { fileHelper } = next.ext;
  await fileHelper.writeData(consistencyJsonPath, '{"shift":{"x":1,"y":1}}');
  vi.spyOn(fileHelper, 'readString').mockRejectedValue(new Error('the disk is busy'));
  await downloadConsistencyFromCloud(next.ext);
  // Reads from the disk directly, because the phone's own reading function is made to fail. The
  // local shift of 1 has to be there still.
  expect(await readFile(phone.files.onDisk(consistencyJsonPath), 'utf8')).toContain('"x":1');
  await phone.files.remove(consistencyJsonPath.replace(/[^/]*$/, ''));
});

test('after the marks of a calibration no photo shows what was cleared away for them', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const cleaned = vi.fn();
  ext.on('CLEAN_CANVAS_BACK_DROP', cleaned);
  await ext.redBlueCalibration.resetToReady();
  expect(cleaned).not.toHaveBeenCalled();
  // The engraving announces once that the picture behind the design is out of date. `resetToReady`
  // alone doesn't, since nothing has been burnt by then.
  await engrave(ext, sablo);
  expect(cleaned).toHaveBeenCalledOnce();
});

test('a focus is stored once the machine has kept it', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.focusCalibration.focusMoveZ(3);
  await ext.focusCalibration.walkBorder();
  await vi.waitFor(() => expect(sablo.job.current?.kind).toBe('frame'));
  await ext.focusCalibration.walkBorder();
  await ext.focusCalibration.uploadFocusGcode(10, 0, 3);
  await armed(sablo);
  expect(sablo.program!.motion).toContain('G0Z-5F600');
  await ext.focusCalibration.cancel();
  expect(sablo.job.phase).toBe('idle');
  expect(await ext.focusCalibration.saveZCompensate(2)).toBe(2);
  // A value that is refused must leave the earlier one in force, on the machine as well as for the
  // next marks.
  await expect(ext.focusCalibration.saveZCompensate(-45)).rejects.toBeDefined();
  expect(sablo.configs.zPositionSecondCompensate).toBe(2);
  sablo.setSwitches({ refuses: true });
  await expect(ext.focusCalibration.saveZCompensate(1)).rejects.toMatchObject({
    code: 'COMMON_OPERATION_FAIL',
  });
  // The phone's copy must follow the machine, so a refused value may not show up in it.
  expect(ext.deviceInfo.zPositionSecondCompensate).toBe(2);
});

test('burning marks are stopped before the machine is asked for a frame that was not reported', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  // The frame starts and ends without a report. The app knows that it asked for a frame, but not
  // whether one is still running.
  const losesReports = vi.spyOn(sablo, 'notice').mockReturnValue();
  await ext.focusCalibration.walkBorder();
  await vi.waitFor(() => expect(sablo.job.current?.kind).toBe('frame'));
  sablo.job.stop();
  losesReports.mockRestore();
  await ext.focusCalibration.uploadFocusGcode(10, 0, 3);
  await armed(sablo);
  sablo.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const phases: string[] = [];
  // Notes the job's phase at each answer, in the order of the requests. If the app first asked
  // about the frame, the first entry would be "running"; a stop that comes first leaves "idle"
  // there.
  sablo.distort = (name, answer) => {
    // The app also sends these requests at any time to follow the job.
    if (!['GET /processing/progress', 'GET /device/configs'].includes(name)) phases.push(sablo.job.phase);
    return answer;
  };
  onTestFinished(() => {
    sablo.distort = undefined;
  });
  await ext.focusCalibration.abandon();
  expect(phases[0]).toBe('idle');
});

/** Connects while a frame is paused because somebody has opened the lid to move his material. */
async function connectBehindHeldFrame() {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await ext.focusCalibration.walkBorder();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING'));
  sablo.setSwitches({ lidOpen: true });
  // Opening the lid has to be seen as a pause of the frame, not as its end. The callers need a
  // phone that knows of a frame which is merely held.
  await vi.waitFor(() => expect(ext.delivery.frames.isHeld).toBe(true));
  // The user moves his material.
  await sleep(4000);
  // Closing the lid doesn't resume the frame. The machine keeps it paused, and the next order has
  // to clear it away first.
  sablo.setSwitches({ lidOpen: false });
  return ext;
}

test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['the marks of a focus come', (ext) => ext.focusCalibration.uploadFocusGcode(10, 0, 3)],
  ['an alignment begins', (ext) => ext.redBlueCalibration.resetToReady()],
  ['the height is measured', (ext) => ext.camera.autoFocus()],
  ['its zero is measured', (ext) => ext.camera.zCalibrationForBridge()],
])('%s after a frame that was paused by the opened lid', async (_, order) => {
  const ext = await connectBehindHeldFrame();
  await expect(order(ext)).resolves.toBeDefined();
  await ext.focusCalibration.cancel();
});

test('the head does not move after a cancel that comes while the paused frame is still ending', async () => {
  const ext = await connectBehindHeldFrame();
  sablo.setSwitches({ answerDelay: 300 });
  const order = vi.spyOn(ext.apis!, 'focusControl' as never);
  const moving = ext.focusCalibration.focusMoveZ(3);
  // 50 ms is well within the 300 ms that an answer takes, so the cancel comes while the app still
  // waits for the end of the frame.
  await sleep(50);
  await Promise.all([expect(moving).rejects.toBeDefined(), ext.focusCalibration.cancel()]);
  await sleep(1000);
  // The wait before this gives a late order time to appear. A move to a height after the cancel
  // would mean that the waiting move went on regardless.
  expect(order).not.toHaveBeenCalledWith(
    expect.objectContaining({ data: expect.objectContaining({ action: 'goTo' }) }),
  );
});

test('marks are not searched on an older photo when a full phone can’t store the new one', async () => {
  const { ext } = await connect(sablo, SabloMaxExt as never);
  await engrave(ext, sablo);
  // Leaves a usable photo of marks on the phone. Without it, the later search would fail anyway
  // and the test would show nothing.
  await misses(ext);
  phone.files.room = 0;
  const photo = ext.redBlueCalibration.takePhoto();
  await expect(photo).rejects.toMatchObject({ code: 'LR_TAKE_PHOTO_FAIL' });
  // The room is restored before the search, so the search fails because the new photo is missing
  // and not because the disk is full.
  phone.files.room = Number.POSITIVE_INFINITY;
  await expect(ext.redBlueCalibration.autoAlign()).rejects.toMatchObject({ code: 'LR_CALIB_ALIGN_FAIL' });
});

test('older marks are not burnt when a full phone only claims to have written the new ones', async () => {
  const { ext } = await connect(oldSablo, SabloMaxExt);
  // Leaves the file of these marks on the phone, so that there is an older program which could be
  // sent by mistake.
  await ext.focusCalibration.uploadFocusGcode(10, 0, 3);
  await ext.focusCalibration.cancel();
  await vi.waitFor(() => expect(oldSablo.job.phase).toBe('idle'));
  // Reports success but writes nothing. The app has to check what is on the disk before it sends
  // it, or the marks for 10 would burn instead of those for 40.
  vi.spyOn(ext.fileHelper, 'writeData').mockResolvedValue(true);
  await expect(ext.focusCalibration.uploadFocusGcode(40, 0, 3)).rejects.toHaveProperty('code');
  expect(oldSablo.job.phase).toBe('idle');
});

test('both lights meet below a camera that is corrected and looks through the lenses', async () => {
  lr390.setSwitches({ costDown: true } as object);
  // Undone here because the cleanup of `connect` leaves this switch alone, and the other tests
  // need the usual variant of the machine.
  onTestFinished(() => lr390.setSwitches({ costDown: false } as object));
  const { ext } = await connect(lr390, Lr390Ext as never);
  await correctCamera(ext);
  const { redBlueCalibrationV2: service } = ext;
  expect(service.getPlan().version).toBe('v2');
  await service.resetToReady();
  await service.startEngraving();
  await armed(lr390);
  expect(lr390.program!.motion).not.toContain('G21');
  lr390.pressButton();
  lr390.job.finish();
  await vi.waitFor(() => expect(ext.redBlueCalibration.engraving.state.value).toBe('finished'));
  await service.takePhoto('uv');
  const uv = await service.autoAlign('uv');
  await service.takePhoto('blue');
  // The photo for the blue light needs a light that traces. It must have stopped by the time the
  // photo is there, so the machine is free for the next step.
  expect(lr390.job.phase).toBe('idle');
  const blue = await service.autoAlign('blue');
  const offsets = ({ offsetX, offsetY }: typeof uv) => ({ x: offsetX, y: offsetY });
  // The simulated lights miss by this much; the traced cross begins 0.3 mm before its place, and the photo has whole pixels.
  expect([offsets(uv), offsets(blue)]).toEqual([
    { x: 0.4, y: -0.25 },
    { x: -0.45, y: 0.25 },
  ]);
  await service.save({ uv: offsets(uv), blue: offsets(blue) });
  // The machine gets the miss with its sign turned. A miss of x = 0.4 and y = -0.25 is stored as
  // "M531X-0.4Y0.25P", which moves the light back onto its mark.
  expect(lr390.configs.laserOffsetUv).toBe(`M531X${-uv.offsetX}Y${-uv.offsetY}P`);
  await service.finish();
  await ext.focusCalibration.walkBorder();
  await vi.waitFor(() => expect(lr390.job.current?.kind).toBe('frame'));
  await ext.focusCalibration.walkBorder();
});

test('after a lost link the blue light still traces its cross without its offsets', async () => {
  const { configs } = lr390;
  const { laserOffsetBlue } = configs;
  configs.laserOffsetBlue = 'M531X0.7Y0.3B';
  onTestFinished(() => void Object.assign(configs, { laserOffsetBlue }));
  const { ext, part } = await connect(lr390, Lr390Ext as never);
  await ext.redBlueCalibrationV2.resetToReady();
  part();
  ext.emit('disconnect');
  ext.onDisconnect();
  onTestFinished(await joinExtension(ext as never, lr390));
  // The new link has put the old offsets back, so the preparation from before the loss no longer
  // holds. The photo has to clear them again, or the cross would be traced at the corrected place.
  await vi.waitFor(() => expect(configs.laserOffsetBlue).toBe('M531X0.7Y0.3B'));
  await ext.redBlueCalibrationV2.takePhoto('blue');
  expect(configs.laserOffsetBlue).toBe('M531X0Y0B');
  await ext.redBlueCalibrationV2.clear();
});

test('a calibration can be given up though old firmware never confirms the stop of its head', async () => {
  const { ext } = await connect(oldSablo, SabloMaxExt);
  await ext.redBlueCalibration.startEngraving();
  onTestFinished(() => {
    oldSablo.distort = undefined;
  });
  // Leaves the answer to each order for the head open for ever, without an error. Only a time
  // limit or a look at the machine's state can get the app any further.
  oldSablo.distort = (name, answer) =>
    name === 'POST /focus/control' ? new Promise(() => undefined) : answer;
  await expect(ext.redBlueCalibration.clearCalibration()).resolves.toBeUndefined();
});

test('a move that old firmware never confirms counts as ended once the head has arrived', async () => {
  const { ext } = await connect(oldSablo, SabloMaxExt);
  onTestFinished(() => {
    oldSablo.distort = undefined;
  });
  oldSablo.distort = (name, answer) =>
    name === 'POST /focus/control' ? new Promise(() => undefined) : answer;
  await expect(ext.control.controlZ(5, 3000)).rejects.toBeDefined();
  // The caller gets an error, since the order was never confirmed. Even so the move may not stay
  // registered, or everything after it would be refused as busy.
  expect(ext.runs.isUnderWay()).toBe(false);
});

// The camera hangs in the lid.

async function openLid(ext: SabloMaxDevice, machine: SimulatedMachine, lidOpen = true) {
  // Waits until the phone has heard of the lid as well. `gapClose` is the opposite of `lidOpen`,
  // so an open lid shows up as false.
  machine.setSwitches({ lidOpen });
  await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(!lidOpen));
}

test('neither lights nor camera are calibrated by a photo through an open lid', async () => {
  const { ext } = await connect(sablo, SabloMaxExt);
  await ext.redBlueCalibration.resetToReady();
  await engrave(ext, sablo);
  await openLid(ext, sablo);
  // `misses` takes its photo first, so the refusal comes from there and no position is computed
  // from a tilted picture.
  await expect(misses(ext)).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });

  lr390.burnt = undefined;
  const { ext: next } = await connect(lr390, Lr390Ext as never);
  await openLid(next, lr390);
  await expect(next.consistencyCalibration.capture()).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
});

test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['design', (ext) => ext.setBackGroundImg()],
  ['recognition of material', (ext) => ext.takePhotoForSmartPaper({ thickness: 3 })],
])('a photo for the %s that was taken through an open lid is reported as such', async (_, take) => {
  const { ext } = await connect(sablo, SabloMaxExt);
  const tell = vi.spyOn(ext, 'emitExtMsg');
  const warnings = () => tell.mock.calls.filter(([type]) => type === 'ext:native:toast');
  // The closed lid comes first and must give no warning, though the phone is made to believe that
  // it is open. The open one then gives exactly one. The spy counts across both rounds, so the
  // totals are 0 and 1.
  for (const isOpen of [false, true]) {
    await openLid(ext, sablo, isOpen);
    // The machine's last report got lost.
    if (!isOpen) ext.updateDeviceInfo({ gapClose: false });
    await take(ext);
    expect(warnings()).toHaveLength(Number(isOpen));
  }
});
