/*
 * Tests how the height of the material is measured, remembered and compared with a job before that
 * is sent, and how the head moves and the laser is calibrated around it. A test lays a piece into
 * the machine with set, has it measured or types a height, and then sends a job, which resolves to
 * 'success' or to the key of the refusing check. Order carries the meaning: it matters whether a
 * job was made before or after a measurement, a change of the riser or a restart. A second app on
 * the same phone stands for a restart and finds what the first one stored.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { calibLaserFlow } from '@/exts/FennowMax/calibration/flow';
import { processGuards } from '@/exts/FennowMax/checks/guards';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { moveZByStep, resetZ } from '@/exts/FennowMax/focus/height';
import type { FakePlatform } from '@/gcode/job/fake-platform';
import { startFastClock } from './fast-clock';
import { connect, FRAME, NEW, sendDesign } from './fennow-bench';
import { prepare, send } from './fennow-phone';
import { loseWork } from './join-extension';
import { MachineRefusal, type MachineRequest } from './request';

/**
 * Just what the riser helpers need, so the whole result of connect fits too.
 */
type Bench = Pick<Awaited<ReturnType<typeof connect>>, 'ext' | 'set'>;

/**
 * Exchanges the baseboard for the riser and returns once the page shows both changes, so that
 * whatever follows happens with the riser known to the app.
 */
async function putRiserIn({ ext, set }: Bench) {
  set({ riser: true, baseboard: false });
  await vi.waitFor(() => expect(ext.page).toMatchObject({ heightenStatus: true, drawerStatus: false }));
}

/** Measures a piece on the riser, and exchanges both for the baseplate and a thinner piece. */
async function measureOnRiser(
  { ext, set }: Bench,
  focus = (own: FennowMaxExt): Promise<unknown> => own.autoFocus(),
) {
  // connect's cleanup doesn't take the riser out again. Registered before the riser goes in, so
  // that a failure on the way can't leave it in the shared machine.
  onTestFinished(() => set({ riser: false }));
  set({ thickness: 30 });
  await putRiserIn({ ext, set });
  await focus(ext);
  // The app is left with a height taken on the riser, while a piece of 3 now lies on the
  // baseboard.
  set({ riser: false, baseboard: true, thickness: 3 });
  await vi.waitFor(() => expect(ext.page).toMatchObject({ heightenStatus: false, drawerStatus: true }));
}

// One long walk in which each part starts from what the one before left behind. The head has to be
// back at 100/100 after a failed measurement just as after a good one.
test('measures the material, and takes its thickness for the job', async () => {
  const { ext, set } = await connect();
  // From a project that was made for another machine.
  Object.assign(ext.dataSource!.currentModeData, { focalLen: 45 });
  await ext.processing.parseData({ isWalkBorder: false });
  // The firmware check is left out, so that the refusal below comes from the height of 45.
  const check = processGuards.process.run(ext, (_: object) => undefined, { ignoreKeys: ['forceUpdate'] });
  await expect(check).rejects.toMatchObject({ key: 'thickness' });
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  expect(await ext.autoFocus()).toBe(3);
  expect(ext.dataSource!.currentModeData.focalLen).toBe(3);
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
  expect(ext.deviceInfo).toMatchObject({ autoFocusLoading: false, currentStatus: 'IDLE' });

  // A surface this low lies out of the probe's reach. The measurement fails, yet the head still
  // has to return.
  set({ thickness: -20 });
  await expect(ext.autoFocus()).rejects.toBe('device.fennowmini.out_of_min_range');
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
  set({ tilted: true });
  const warned = vi.spyOn(ext, 'emitExtMsg');
  const text = 'device.fennowmini.device_tilted_measurement';
  await expect(ext.measure()).rejects.toBe(text);
  expect(warned).toHaveBeenCalledWith('ext:native:toast', { text, type: 'warning' });
  set({ tilted: false, thickness: 3 });
  // A typed 40 is cut down to 33, and the user is warned rather than refused.
  await ext.handFocus(40);
  expect(ext.dataSource!.currentModeData.focalLen).toBe(33);
  const tooThick = 'device.fennowmini.out_of_max_range';
  expect(warned).toHaveBeenLastCalledWith('ext:native:toast', { text: tooThick, type: 'warning' });

  // A measurement that is interrupted leaves the head in another place.
  const { measure } = ext.apis!;
  const told = vi.spyOn(ext, 'emitError');
  for (const code of ['ECONNABORTED', 'timeout']) {
    // The request fails with a plain object and not with an Error. Both codes have to lead to the
    // same message about a timeout.
    Object.assign(ext.apis!, { measure: () => Promise.reject({ code, message: 'what was asked' }) });
    await expect(ext.autoFocus()).rejects.toMatchObject({ code });
    expect(told).toHaveBeenLastCalledWith('device.fennowmini.measure_timeout', 'error');
  }
  Object.assign(ext.apis!, { measure });
  // The place from before the interrupted attempts has to be remembered: the head returns to
  // 100/100 and not to where a failure left it.
  expect(await ext.autoFocus()).toBe(3);
  expect(await ext.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });

  // An answer without coordinates gives no place to return to, so the focus is refused.
  ext.apis!.getHeadPosition = async () => ({}) as never;
  await expect(ext.autoFocus()).rejects.toThrow('where its head stands');
});

test('a design keeps its height and its laser when the user switches to another machine during a measurement', async () => {
  const { ext } = await connect();
  const { currentModeData, batchUpdateLaser } = ext.dataSource!;
  // Changes which machine the app has open, while the measurement of this one goes on.
  const turn = (instanceId: string) => Object.assign(ext.appContext, { instanceId });
  // The switch happens in the middle of the activation, after which the laser in the design must
  // no longer be touched.
  vi.spyOn(ext.calibration, 'getRedCrossCalibData').mockImplementationOnce(async () => void turn('another'));
  await ext.onActive();
  expect(batchUpdateLaser).not.toHaveBeenCalled();

  turn(ext.instanceId);
  Object.assign(currentModeData, { focalLen: 9 });
  Object.assign(ext.dataSource!.data, { one: { mode: 'LASER_PLANE', data: {} } });
  // Here the switch comes on the way back, when the piece is already measured. The 3 must not
  // replace the 9 in a design that now belongs to another machine.
  const goBack = vi.spyOn(ext.focusSteps, 'goTo').mockImplementationOnce(async () => void turn('another'));
  await ext.autoFocus();
  expect(goBack).toHaveBeenCalled();
  expect(currentModeData.focalLen).toBe(9);
  // That height is not the one of the piece that lies here.
  turn(ext.instanceId);
  // Back on this machine the design still says 9 while 3 was measured, so the job is refused.
  expect(await sendDesign(ext)).toBe('materialHeight');
});

test('a focus during which the app was closed is repeated at the same place', async () => {
  const { ext, phone, link } = await connect();
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  // The measurement never ends, so this app has no chance to bring the head back before it is
  // closed.
  const measure = vi.spyOn(ext.apis!, 'measure').mockReturnValue(new Promise(() => undefined));
  void ext.autoFocus();
  await vi.waitFor(() => expect(measure).toHaveBeenCalled());
  link.close();

  // The new app can know the old place just from what the first one left on the phone.
  const { ext: next } = await connect(NEW, phone);
  expect(await next.autoFocus()).toBe(3);
  expect(await next.apis!.getHeadPosition!()).toEqual({ X: 100, Y: 100 });
});

test('a job whose height was cleared is refused like one without a height', async () => {
  const { ext } = await connect();
  // An emptied field has to be refused as a missing height and not be read as the number 0.
  Object.assign(ext.dataSource!.currentModeData, { focalLen: '' });
  await ext.processing.parseData({ isWalkBorder: false });
  const check = processGuards.process.run(ext, (_: object) => undefined, { ignoreKeys: ['forceUpdate'] });
  await expect(check).rejects.toMatchObject({ key: 'focalLen' });
});

test('a frame returns to where the head stands, even if one answer about its position gets lost', async () => {
  const { ext } = await connect();
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  // One question fails, so the place has to come from asking again.
  vi.spyOn(ext.apis!, 'getHeadPosition').mockRejectedValueOnce(new Error('timeout'));
  await ext.processing.parseData({ isWalkBorder: true });
  expect(ext.deviceInfo.headPosition).toEqual({ X: 100, Y: 100 });
});

// A new measurement of 3.5 lets the earlier job pass, while one of 20 makes it outdated.
test('a job is not burnt at another height than the one that was measured since', async () => {
  const { ext, set } = await connect();
  await prepare(ext);
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  set({ thickness: 3.5 });
  await ext.autoFocus();
  expect(await send(ext)).toBe('success');
  await ext.job.cancel();

  set({ thickness: 20 });
  await ext.autoFocus();
  // Preparing a frame does not count as making the job again, so the refusal has to remain.
  await ext.processing.parseData({ isWalkBorder: true });
  expect(await send(ext)).toBe('materialHeight');
  // Rebuilding the program for 20 makes job and measurement agree again.
  await ext.gcodeBuilder.rebuildGcode(undefined, 20);
  expect(await send(ext)).toBe('success');
  await ext.job.cancel();

  // The user may know better, also when the phone's clock has been set back since.
  const { now } = Date;
  // Sets the clock back by an hour. The typed height then bears an earlier time than the
  // measurement and must still win, so the times alone can't decide.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000);
  onTestFinished(() => void clock.mockRestore());
  ext.dataSource!.setDeviceFormValues('focalLen', 5, true);
  await prepare(ext);
  expect(await send(ext)).toBe('success');
});

// Each row spoils a job that is already prepared in its own way. The check's key and the name of
// its text differ, so both are listed.
test.each<[string, string, (bench: Bench) => unknown]>([
  [
    'forceUpdate',
    'firmware.force_update_tips',
    ({ ext }) => vi.spyOn(ext, 'checkFirmwareUpdateResult', 'get').mockReturnValue({ mainForceUpdate: true }),
  ],
  ['calibration', 'process.calibrated_since', ({ ext }) => ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')],
  [
    'materialHeight',
    'fennowmax.measured_since',
    ({ ext, set }) => {
      set({ thickness: 20 });
      return ext.autoFocus();
    },
  ],
])('the native screens have no text for a refusal by %s, and get that of the page', async (...row) => {
  const [check, name, change] = row;
  const bench = await connect();
  await prepare(bench.ext);
  await bench.ext.moveGoToWithCheck({ x: 100, y: 100 });
  // Comes after the job was made, since a job made afterwards would already take the change into
  // account.
  await change(bench);
  const told = vi.spyOn(bench.ext, 'emitExtMsg');
  expect(await send(bench.ext)).toBe(check);
  expect(told).toHaveBeenCalledWith('ext:native:toast', { text: `device.${name}`, type: 'warning' });
});

test('a job is not burnt at another height than the measured one after the app was closed either', async () => {
  const { ext, phone, set, link } = await connect();
  await prepare(ext);
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  set({ thickness: 20 });
  await ext.autoFocus();
  link.close();
  const next = await connect(NEW, phone);
  // The new app has measured nothing itself; the refusal rests on what the first one stored.
  expect(await send(next.ext)).toBe('materialHeight');
  next.link.close();
  // By the next day another piece may lie there.
  const { now } = Date;
  // A day later, 86,400,000 ms, the stored measurement no longer blocks the job.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 86_400_000);
  onTestFinished(() => void clock.mockRestore());
  const { ext: last } = await connect(NEW, phone);
  expect(await send(last)).toBe('success');
});

test('a job for thin material is not run again on a thick piece that was measured since, for which another was made', async () => {
  const { ext, set } = await connect();
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  expect(await sendDesign(ext)).toBe('success');
  await ext.job.cancel();
  set({ thickness: 20 });
  await ext.autoFocus();
  await prepare(ext);
  // Brings back the first job in place of the one just prepared, so the comparison with the
  // measured 20 has to be made for that one.
  await ext.processing.repeatProcess();
  expect(await send(ext)).toBe('materialHeight');
});

test.each([
  ['', false],
  [' and a new start of the app', true],
])(
  'a project that is opened after a measurement%s is not burnt at its old height before the user was told',
  async (_, isNewStart) => {
    const first = await connect();
    await first.ext.moveGoToWithCheck({ x: 100, y: 100 });
    first.set({ thickness: 20 });
    await first.ext.autoFocus();
    // The job of the project that was open until now is ready, too, but not sent.
    await prepare(first.ext);
    // With a restart the measurement is known to the new app just through the phone.
    if (isNewStart) first.link.close();
    const { ext } = isNewStart ? await connect(NEW, first.phone) : first;
    // Opening a project writes its height without the last argument, which the test of a height
    // typed by the user passes as true. The two must not be confused, as a typed height is the
    // user's decision.
    const openProject = (focalLen: number) => {
      Object.assign(ext.dataSource!.data, { one: { mode: 'LASER_PLANE', data: {} } });
      ext.dataSource!.setDeviceFormValues('focalLen', focalLen);
    };
    openProject(5);
    // The page makes the job again after each change.
    await prepare(ext);
    await prepare(ext);
    // Making the job twice must not be taken for the user's consent; the refusal is what tells
    // him.
    expect(await send(ext)).toBe('materialHeight');
    await prepare(ext);
    // He has been told now, so the same height passes at the next attempt.
    expect(await send(ext)).toBe('success');
    await ext.job.cancel();
    // The next job may be for another piece.
    openProject(9);
    expect(await sendDesign(ext)).toBe('success');
  },
);

test('the next user has to measure his own material', async () => {
  const { ext } = await connect();
  await ext.autoFocus();
  expect(ext.focusedHeight).toBe(3);
  // Made at time 0, before any measurement, and for 9 where 3 was measured: wrong until the
  // measurement is forgotten.
  const earlier = { focalLen: 9, madeAt: 0 };
  expect(ext.focus.isWrongFor(earlier)).toBe(true);
  // Forgetting the job drops the measured height as well, so there is nothing left to compare
  // with.
  ext.job.forget();
  expect(ext.focusedHeight).toBeUndefined();
  expect(ext.focus.isWrongFor(earlier)).toBe(false);
});

test.each(['for long', 'so shortly that the cloud has kept its link'])(
  'a user who has put a riser in while the machine was off is told to measure again: off %s',
  async (time) => {
    const { ext, machine, set, link } = await connect();
    onTestFinished(() => set({ riser: false }));
    await ext.autoFocus();
    const told = vi.spyOn(ext, 'showMessage');
    // Written past setSwitches, because a machine that is off can't report the change.
    const putIn = () => Object.assign(machine.ways.switches!, { riser: true });
    if (time === 'for long') {
      // The riser goes in between loss and return, so the app has to notice it by comparing the
      // state before with the state after.
      link.loseLink();
      putIn();
      await link.findLink();
    } else {
      // The same order for a short interruption, with the link reported as lost and back instead
      // of really cut.
      ext.onConnectStatusChange(false, true);
      putIn();
      ext.onConnectStatusChange(true, true);
    }
    const key = 'device.fennowmini.heighten_install_success_distance';
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith(expect.objectContaining({ key })));
  },
);

test.each([
  ['page', prepare],
  [
    'native side',
    async (_: FennowMaxExt, phone: FakePlatform) => {
      // Puts a program directly into the file the job is sent from, so the page takes no part in
      // making it.
      phone.files.set('task/gcode.txt', 'G90\nG0Z30\nG1X40Y10S1000F600\n');
    },
  ],
])(
  'a job that the %s has made with the riser in does not drive the head into material that lies nearer without it',
  async (_, make) => {
    const { ext, phone, set, link } = await connect();
    let made = 0;
    const makeAnew = async () => {
      await make(ext, phone);
      // The file gets a new time with each making: 1, then 2. Without that the fake phone would
      // not show that the job is a new one.
      phone.times.set('task/gcode.txt', ++made);
    };
    onTestFinished(() => set({ riser: false }));
    await putRiserIn({ ext, set });
    await makeAnew();
    const told = vi.spyOn(ext, 'emitExtMsg');
    set({ riser: false, baseboard: true });
    const warning = (name: string) => ['ext:native:toast', { text: `device.${name}`, type: 'warning' }];
    // The app has to have heard that the riser is gone before the job is sent.
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith(...warning('fennowmini.heighten_remove')));
    expect(await send(ext)).toBe('support');
    expect(told).toHaveBeenCalledWith(...warning('fennowmax.support_changed'));
    // After a mere check the job may still be made again.
    await ext.checkDataBeforeProcess();
    // A reconnection reads the fitted parts anew and must not clear the refusal.
    link.loseLink();
    await link.findLink();
    expect(await send(ext)).toBe('support');
    await makeAnew();
    // The board is taken out to be cleaned.
    for (const baseboard of [false, true]) {
      // Out and in again leaves the support as it was when the job was made, so the job stays
      // valid.
      set({ baseboard });
      await vi.waitFor(() => expect(ext.page.drawerStatus).toBe(baseboard));
    }
    expect(await send(ext)).toBe('success');
    // The machine's button would begin the job anyway.
    told.mockClear();
    // The job already lies on the machine, where a refusal to send comes too late. That leaves the
    // warning.
    set({ riser: true, baseboard: false });
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith(...warning('fennowmax.support_changed')));
    await ext.getHeadType();
    // Other toasts may come in between, so just those about the support are counted. Asking for
    // the head again must not repeat the warning.
    const isOfSupport = (call: unknown) => JSON.stringify(call).includes('support_changed');
    expect(told.mock.calls.filter(isOfSupport)).toHaveLength(1);
    await expect(ext.job.start()).rejects.toMatchObject({ key: 'jobSupport' });
    // Another phone makes its own with the riser in.
    await ext.job.cancel();
    const other = await connect();
    expect(await sendDesign(other.ext)).toBe('success');
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
    // The block belonged to this phone's own job. The one from the other phone was made with the
    // riser in and may be started from here.
    expect(await ext.job.start()).toBeUndefined();
  },
);

test('a height that was measured with the riser in is not taken for a new job without it', async () => {
  const { ext, phone, set, link } = await connect();
  // Afterwards the job is made without the riser, but its height still comes from the time with
  // it.
  await measureOnRiser({ ext, set });
  await prepare(ext);
  expect(await send(ext)).toBe('support');
  await ext.autoFocus();
  await prepare(ext);
  expect(await send(ext)).toBe('success');
  await ext.job.cancel();
  await putRiserIn({ ext, set });
  await prepare(ext);
  expect(await send(ext)).toBe('support');
  // Measuring at a given point counts like a focus, and the job that was refused passes without
  // being made again.
  expect(await ext.measure({ x: 100, y: 100 })).toBe(3);
  expect(await send(ext)).toBe('success');
  await ext.job.cancel();
  // The app has ended while it was taken out.
  link.close();
  // No app is connected at this moment, so the next one has to compare the machine with what the
  // phone has stored.
  set({ riser: false, baseboard: true });
  const { ext: next } = await connect(NEW, phone);
  await prepare(next);
  expect(await send(next)).toBe('support');
});

// 1.18 inches are 29.972 mm and not quite the measured 30, so the comparison has to allow for
// rounding. 0.25 inches are exactly the typed 6.35 mm.
test.each([
  ['measured', 1.18, (ext: FennowMaxExt) => ext.autoFocus()],
  ['typed', 0.25, (ext: FennowMaxExt) => ext.handFocus(0.25 * 25.4)],
])(
  'a %s height that native screens keep as %s inches still belongs to the riser',
  async (_, inches, focus) => {
    const { ext, set } = await connect();
    await measureOnRiser({ ext, set }, focus);
    ext.dataSource!.setDeviceFormValues('focalLen', inches * 25.4);
    await prepare(ext);
    expect(await send(ext)).toBe('support');
  },
);

// Ahead of the transfer the job can still be refused and the machine stays idle. During it the job
// arrives and is ready, and the user is merely warned.
test.each([
  ['ahead of', 'support', 'idle'],
  ['during', undefined, 'ready'],
])(
  'a user who puts a riser in %s the transfer of a job is told that the job was made without it',
  async (time, refusal, phase) => {
    const { ext, machine, phone, set } = await connect();
    onTestFinished(() => set({ riser: false }));
    const told = vi.spyOn(ext, 'emitExtMsg');
    const warning = { text: 'device.fennowmax.support_changed', type: 'warning' };
    const putIn = () => putRiserIn({ ext, set });
    const { uploadGcode } = ext.apis!;
    ext.apis!.uploadGcode = async (request) => {
      // Waits until the app knows of the riser before the upload goes on, so the change falls
      // inside the transfer.
      if (time === 'during') await putIn();
      return uploadGcode!(request);
    };
    await prepare(ext);
    phone.times.set('task/gcode.txt', 1);
    // Stays without a key if the transfer succeeds, which matches the undefined in the second row.
    let failure: { key?: string } = {};
    const transfer = async (send: () => Promise<true>) => {
      if (time !== 'during') await putIn();
      await send().catch((error) => {
        failure = error;
      });
    };
    await ext.uploadGCode(transfer, () => undefined);
    expect(failure.key).toBe(refusal);
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:native:toast', warning));
    expect(machine.job.phase).toBe(phase);
  },
);

test('a user whose riser was in all the time is not told to measure again when an answer got lost', async () => {
  const { ext, set, link } = await connect();
  onTestFinished(() => set({ riser: false }));
  set({ riser: true });
  await vi.waitFor(() => expect(ext.page.heightenStatus).toBe(true));
  await ext.autoFocus();
  const told = vi.spyOn(ext, 'showMessage');
  // Replaces one update of the fitted parts, so the first reconnection learns nothing. On the
  // second one a riser that was there all along must not look newly fitted.
  vi.spyOn(ext.fitted, 'updateConnectInfo').mockResolvedValueOnce();
  for (const _ of [1, 2]) {
    link.loseLink();
    await link.findLink();
  }
  const key = 'device.fennowmini.heighten_install_success_distance';
  expect(told).not.toHaveBeenCalledWith(expect.objectContaining({ key }));
});

// Ends the focus at the moment one of its requests is sent, and checks that nothing follows it.
test.each([
  ['getAttitude', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['moveHead', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['measure', 'left', (ext: FennowMaxExt) => ext.endFrameAndRuns()],
  ['moveHead', 'cancelled', (ext: FennowMaxExt) => ext.job.cancel()],
] as const)('a focus whose machine is at "%s" when it is %s takes no further step', async (step, _, end) => {
  const { ext, set } = await connect();
  set({ thickness: 3 });
  await ext.moveGoToWithCheck({ x: 100, y: 100 });
  // Keeps the real request, which is still sent although the focus is ended.
  const { [step]: send } = ext.apis!;
  const steps: unknown[] = [];
  vi.spyOn(ext.apis!, step).mockImplementationOnce((request) => {
    // Not awaited, so the request in hand goes out while the end is still under way.
    void end(ext);
    for (const name of ['moveHead', 'measure'] as const) {
      // From here on any further move or measurement is recorded instead of sent, so steps has to
      // stay empty.
      vi.spyOn(ext.apis!, name).mockImplementation(async () => steps.push(name) as never);
    }
    return send!(request);
  });
  const tell = vi.spyOn(ext, 'emitError');
  await expect(ext.autoFocus()).rejects.toBe('device.fennowmini.break_operation');
  expect(steps).toEqual([]);
  // Least of all that the material is measured.
  expect(tell).not.toHaveBeenCalled();
});

// Someone who cancels knows why the measurement failed and gets no message; a lost link has to be
// reported.
test.each([
  { end: 'its cancel', told: 0 },
  { end: 'a lost link', told: 1 },
])('a measurement that fails after $end reports that $told times', async ({ end, told }) => {
  const { ext, link } = await connect();
  const tell = vi.spyOn(ext, 'emitError');
  vi.spyOn(ext.apis!, 'measure').mockImplementationOnce(async () => {
    if (end === 'its cancel') await ext.job.cancel();
    else link.loseLink();
    throw new Error('timeout');
  });
  await expect(ext.measure({ x: 20, y: 20 })).rejects.toThrow('timeout');
  expect(tell).toHaveBeenCalledTimes(told);
});

test('a focus that fails because of an opened lid leaves the head where it is', async () => {
  const { ext, set } = await connect();
  set({ thickness: -20 });
  const { measure } = ext.apis!;
  const move = vi.spyOn(ext.apis!, 'moveHead');
  vi.spyOn(ext.apis!, 'measure').mockImplementationOnce(async (request) => {
    set({ lidOpen: true });
    // The app must have heard of the open lid before the failure arrives, or it would still send
    // the head back.
    await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(false));
    return measure!(request);
  });
  await expect(ext.autoFocus()).rejects.toBe('device.fennowmini.out_of_min_range');
  // The single move is the way to the probe's place; the way back is left out.
  expect(move).toHaveBeenCalledOnce();
});

// The lid was closed when the measurement was asked for, so checking it before the move is not
// enough. It has to be checked again before the probe goes down.
test('the probe does not go down below a lid that was opened while the head moved there', async () => {
  const { ext, set } = await connect();
  const { moveHead } = ext.apis!;
  const probe = vi.spyOn(ext.apis!, 'measure');
  vi.spyOn(ext.apis!, 'moveHead').mockImplementationOnce(async (request) => {
    await moveHead!(request);
    set({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.gapCover).toBe(false));
  });
  await expect(ext.measure({ x: 20, y: 20 })).rejects.toBe('device.fennowmini.first_close_gap');
  expect(probe).not.toHaveBeenCalled();
});

test('the probe does not go down beside the bed', async () => {
  const { ext } = await connect();
  const probe = vi.spyOn(ext.apis!, 'measure');
  // The head may stand at 320, but the probe may not measure there.
  await ext.moveGoTo({ x: 320, y: 100 });
  await expect(ext.autoFocus()).rejects.toMatchObject({ key: 'checkMeasureRange' });
  expect(probe).not.toHaveBeenCalled();
});

test.each<[string, (ext: FennowMaxExt) => Promise<unknown>]>([
  ['a move', (ext) => ext.moveGoTo({ x: 20, y: 20 })],
  ['a measurement elsewhere', (ext) => ext.measure({ x: 20, y: 20 })],
  ['a step of its height', (ext) => moveZByStep(ext, { direction: 'down' })],
  ['a frame', (ext) => ext.startWalkBorder(FRAME)],
])('%s waits until the material is measured', async (_, begin) => {
  const { ext, machine } = await connect();
  const steps: string[] = [];
  // Names a command by its type, else by its action, else by its path, so that commands of
  // different kinds fit one list.
  const hear = ({ params, data, path }: MachineRequest) =>
    void steps.push(String(params.type ?? data?.action ?? path));
  machine.on('command', hear);
  onTestFinished(() => void machine.off('command', hear));
  const { measure } = ext.apis!;
  ext.apis!.measure = (request) => {
    // Noted as the request goes out, which shows its place among the commands.
    steps.push('measured');
    return measure!(request);
  };
  // Both begin at once. If the other one didn't wait, its command would land between the move to
  // the piece and the measurement.
  await Promise.all([ext.measure({ x: 100, y: 100 }), begin(ext)]);
  expect(steps.slice(0, 2)).toEqual(['go_to', 'measured']);
});

test('a step downwards whose checks take long does not follow after the head has gone back up', async () => {
  const { ext } = await connect();
  const { getStatus } = ext.apis!;
  // Holds up the first question about the state by a second, long enough for the way back up to
  // overtake the step down.
  vi.spyOn(ext.apis!, 'getStatus').mockImplementationOnce((request) =>
    sleep(1000).then(() => getStatus!(request)),
  );
  await Promise.all([moveZByStep(ext, { direction: 'down' }), resetZ(ext)]);
  // Zero proves that the delayed step has not lowered the head after the reset.
  expect(await ext.apis!.getValueZ!()).toBe(0);
});

test('nothing moves the head while it is homed', async () => {
  const { ext, machine } = await connect();
  const ends: string[] = [];
  machine.on('report', ({ type }) => type === 'AXIS_HOME_FINISHED' && ends.push(type));
  const { moveHead } = ext.apis!;
  const move = vi.fn((request) => {
    // Checked inside the move itself, as the order would no longer be visible afterwards.
    expect(ends).toHaveLength(1);
    return moveHead!(request);
  });
  Object.assign(ext.apis!, { moveHead: move });
  await ext.resetHome();
  // resetHome may return while the machine is still homing, so the move has to wait for the
  // reported end.
  await ext.moveGoTo({ x: 50, y: 50 });
  expect(move).toHaveBeenCalledOnce();
});

test('a homing whose answer is lost with the link keeps nobody waiting', async () => {
  const { ext, link } = await connect();
  // The machine's answer never comes, so just the lost link can end the wait.
  Object.assign(ext.apis!, { resetOrigin: () => new Promise(() => undefined) });
  const homing = ext.resetHome();
  await vi.waitFor(() => expect(ext.deviceInfo.loadingResetHomeButton).toBe(true));
  link.loseLink();
  await expect(homing).rejects.toThrow();
  await link.findLink();
  // A homing that failed must not leave later moves waiting for it.
  await ext.moveGoTo({ x: 50, y: 50 });
});

test('a homing that a short power loss has ended does not count as still running', async () => {
  const { ext, machine } = await connect();
  await ext.resetHome();
  // Switches off this way of clearing the status, so the app has to notice in another way that the
  // homing is over.
  vi.spyOn(ext.moves, 'resetOriginHomeStatus').mockReturnValue(undefined);
  // The cloud keeps its link.
  ext.onConnectStatusChange(false, true);
  loseWork(machine);
  await vi.waitFor(async () => expect(await ext.moves.homingStatus()).toBe(false), 10_000);
  // The machine has stopped homing, but the app still shows it as running. The reported return of
  // the link has to correct that.
  expect(ext.deviceInfo.loadingResetHomeButton).toBe(true);
  ext.onConnectStatusChange(true, true);
  await vi.waitFor(() => expect(ext.deviceInfo.loadingResetHomeButton).toBe(false));
  await ext.moveGoTo({ x: 50, y: 50 });
});

describe('the calibration', () => {
  // Opens the calibration on a connected phone and lays in a piece of the given thickness.
  async function startCalibration(
    { ext, machine, set }: Awaited<ReturnType<typeof connect>>,
    thickness: number,
  ) {
    const flow = calibLaserFlow(ext);
    // Passes the app's status on to the flow, which otherwise would not learn when a cross has
    // been started or finished.
    ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => flow.handleProcessingEvent(currentStatus));
    ext.openCalibration('LASER', 'DeviceSettings');
    set({ thickness });
    return { flow, machine };
  }

  test('does not move the head once it is cancelled, even while the machine is still being asked', async () => {
    const phone = await connect();
    const { ext } = phone;
    const { flow } = await startCalibration(phone, 1);
    const move = vi.spyOn(ext.apis!, 'moveHead');
    const processed = flow.process();
    // process is still at its questions to the machine here, so the cancel has to be noticed
    // before the first move.
    await flow.cancel();
    expect(await processed).toBe(false);
    expect(move).not.toHaveBeenCalled();
  });

  test('has one cross sent for a height that is confirmed by a double tap', async () => {
    const phone = await connect();
    const { flow } = await startCalibration(phone, 1);
    const tell = vi.spyOn(phone.ext, 'showMessage');
    // Both calls start before either has finished. The second gives way with false and shows no
    // message.
    expect(await Promise.all([flow.submitManualMeasure(3), flow.submitManualMeasure(3)])).toEqual([
      true,
      false,
    ]);
    expect(tell).not.toHaveBeenCalled();
    expect(flow.state).toMatchObject({ loading: true, mayBurn: true });
  });

  // Burns a cross at height 1 and another at 3, and lays the red cross over each. Standing at 40.5
  // gives an offset of 0.5 and standing at 39 one of -1, so 40 is the place without an offset.
  // Halfway, at height 2, the offset is (0.5 - 1) / 2 = -0.25, which shows in 28.75 as 29 less
  // 0.25.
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
      // The overlay can be ready before the status is idle again, and the head is moved next.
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

  test('can burn a cross again if its end was not reported', async () => {
    const phone = await connect();
    const { ext, machine, link } = phone;
    const { flow } = await startCalibration(phone, 1);
    expect(await flow.process()).toBe(true);
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // The link goes before the cross is finished, so the flow misses the end and goes on loading
    // until the app is back.
    link.loseLink();
    machine.job.finish();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    expect(flow.state.loading).toBe(true);
    await link.findLink();
    await vi.waitFor(() => expect(flow.state).toMatchObject({ loading: false, processingTip: false }));
    // Starting again shows that the missed end has left nothing behind that blocks the next cross.
    expect(await flow.process()).toBe(true);
  });

  test('is not stored by the native screens while the red cross lies elsewhere, or without its numbers', async () => {
    const { ext } = await connect();
    const before = await ext.getLaserCalibPoints();
    for (const offset of ['R1X20Y0Z1', 'R1XNaNYNaNZ1', '']) {
      expect(await ext.setCalibData(offset, 'drivingLaser')).toBe(false);
    }
    // A refusal must not have changed the stored points either.
    expect(await ext.getLaserCalibPoints()).toEqual(before);
  });

  test('does not count as missing when the machine gives one empty answer', async () => {
    const { ext, machine } = await connect();
    onTestFinished(() => void Object.assign(machine, { distort: undefined }));
    expect(await ext.setCalibData('R1X0.5Y0.2Z1', 'drivingLaser')).toBe(true);
    // The correct answer, asked for before the machine is disturbed, to compare with.
    const told = await ext.getOffsetDataForCorrect(2);
    const empty = [null, {}];
    // pop takes from the end: the first question gets {}, the second null, and later ones their
    // real answers.
    machine.distort = (_, answer) => (empty.length ? empty.pop() : answer);
    expect(await ext.getOffsetDataForCorrect(2)).toEqual(told);
    // Proves that both empty answers were used up and the app has asked again.
    expect(empty).toEqual([]);
  });

  test('is not stored when the head was exchanged between its two crosses', async () => {
    const { ext, machine, set } = await connect();
    const before = await ext.getLaserCalibPoints();
    for (const [head, height] of [
      [2, 1],
      [3, 4],
    ] as const) {
      set({ head });
      await vi.waitFor(() => expect(ext.page.driving).toBe(head));
      // Burns the cross at height 1 with head 2 and the one at 4 with head 3, so the two don't
      // belong together.
      await ext.uploadCalibLaserGcode(height);
      machine.job.stop();
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
    }
    const points = [1, 4].map((z) => ({ x: 0.5, y: 0, z }));
    expect(await ext.calibration.storePoints(points)).toBe(false);
    expect(await ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')).toBe(false);
    expect(await ext.getLaserCalibPoints()).toEqual(before);
    // A head that doesn't answer with its number just now doesn't count as another one.
    vi.spyOn(ext.apis!, 'getSnCode').mockRejectedValueOnce(new Error('timeout'));
    await ext.uploadCalibLaserGcode(1);
    machine.job.stop();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
    // The cross at 1 has been repeated with head 3, which also burnt the one at 4, so the pair can
    // now be stored.
    expect(await ext.calibration.storePoints(points)).toBe(true);
    // Other tests use the same machine, so its former points are put back.
    await ext.calibration.storePoints(before.map(({ X: x, Y: y, Z: z }) => ({ x, y, z })));
  });

  test('is not stored by the native screens while a job is burnt', async () => {
    const { ext, machine } = await connect();
    const before = await ext.getLaserCalibPoints();
    await prepare(ext);
    expect(await send(ext)).toBe('success');
    machine.pressButton();
    // The app has to know that the job runs, since the refusal depends on that.
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    expect(await ext.setCalibData('R1X0.5Y0Z1', 'drivingLaser')).toBe(false);
    expect(await ext.getLaserCalibPoints()).toEqual(before);
  });

  test('is not stored after a cancel, and does not continue with the next one', async () => {
    const phone = await connect();
    const { flow } = await startCalibration(phone, 1);
    const store = vi.spyOn(phone.ext.calibration, 'storePoints');
    // Covers a cancel at the first cross and one at the second, whose confirmation would otherwise
    // store the points.
    for (const current of [1, 2] as const) {
      await phone.ext.moveGoTo({ x: 40, y: 40 });
      Object.assign(flow.state, { step: 'testing', current });
      const confirmed = flow.confirmOverlap();
      // Cancel and reset overtake the confirmation, which is awaited last. When it goes on, it
      // must not change the state that was reset.
      await flow.cancel();
      flow.reset();
      await confirmed;
      expect(flow.state).toMatchObject({ step: 'intro', current: 1 });
    }
    expect(store).not.toHaveBeenCalled();
  });

  test('ends on the machine when its page is closed; after a lost link the user is warned', async () => {
    const phone = await connect();
    const { flow, machine } = await startCalibration(phone, 1);
    // Brings the flow from a reset to a cross that is being burnt, for each of the three ways of
    // leaving below.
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
    const endFastClock = startFastClock();
    // The first attempt to stop takes 6 s and is then refused as busy. The job becomes idle just
    // if the app tries again.
    vi.spyOn(phone.ext.apis!, 'cancelPrint').mockImplementationOnce(async () => {
      await sleep(6000);
      throw { code: 503, msg: 'busy' };
    });
    await flow.leave();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    // Ended here and not after the test, because the next cross is to be burnt in real time.
    endFastClock();

    await burn();
    const told = vi.spyOn(phone.ext, 'emitError');
    // Without a link no stop can reach the machine, so a warning is what remains.
    phone.link.loseLink();
    await flow.leave();
    expect(told.mock.lastCall![0]).toBe('device.fennowmax.calibration_may_go_on');
  });

  test('fails with two crosses at almost the same height', async () => {
    const phone = await connect();
    const { flow } = await startCalibration(phone, 3);
    // The first cross counts as burnt at 2.9 and the piece now measures 3. A difference of 0.1 is
    // too small to tell how the offset changes with the height.
    Object.assign(flow.state, { current: 2, points: { first: { x: 0, y: 0, z: 2.9 }, second: {} } });
    const told = vi.spyOn(phone.ext, 'emitError');
    expect(await flow.process()).toBe(false);
    expect(told).toHaveBeenLastCalledWith('device.fennowmax.calibration_same_height', 'warning');
    expect(phone.machine.job.phase).toBe('idle');
  });

  // Lets writing fail at different moments: first for the second new point alone, then for
  // everything after the first one.
  test('stores both points or none, and one that can’t be read does not count as missing', async () => {
    const phone = await connect();
    const { ext, machine, set } = phone;
    const { flow } = await startCalibration(phone, 3);
    const before = await ext.getLaserCalibPoints();
    const calls = machine.ways.calls!.new!;
    const { 'PUT /peripheral/param': write } = calls;
    // The table of calls belongs to the shared machine and has to get its real entry back.
    onTestFinished(() => void Object.assign(calls, { 'PUT /peripheral/param': write }));
    calls['PUT /peripheral/param'] = (own, request) => {
      // Just this point is refused, so the first new one is already stored when the failure comes,
      // and the old ones can still be written back.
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
      // One write passes and later ones fail, including those that would bring the old points
      // back.
      isTaking = false;
      return write!(own, request);
    };
    await flow.uploadCalibValue();
    expect(flow.state.step).toBe('fail');
    // With a mixture on the machine no job may be made, as its offset would be wrong.
    await expect(prepare(ext)).rejects.toThrow('half old and half new');
    // Once writing works again, asking for the points first completes the failed return to the old
    // ones.
    calls['PUT /peripheral/param'] = write!;
    expect(await ext.getLaserCalibPoints()).toMatchObject(before.map(({ X, Y, Z }) => ({ X, Y, Z })));

    // A question that fails has to reach the caller as an error, and must not look like a machine
    // without a calibration.
    set({ refusesQuestions: true });
    await expect(ext.getLaserCalibPoints()).rejects.toBeDefined();
    await expect(ext.getOffsetDataForCorrect(3)).rejects.toBeDefined();
    await expect(prepare(ext)).rejects.toBeDefined();
    set({ refusesQuestions: false });
  });

  test('is the former one again when the app was closed between storing its two points', async () => {
    const { ext, machine, phone, link } = await connect();
    const before = await ext.getLaserCalibPoints();
    const { setOffset } = ext.apis!;
    const stored = vi.fn(setOffset!);
    // Lets the first point through to the machine and leaves the second without an answer, which
    // holds the app between the two.
    ext.apis!.setOffset = (request) =>
      stored.mock.calls.length ? new Promise(() => undefined) : (stored(request) as never);
    void ext.calibration.storePoints([
      { x: 1, y: 1, z: 7 },
      { x: 2, y: 2, z: 9 },
    ]);
    await vi.waitFor(() => expect(stored).toHaveBeenCalled());
    // Waits for the answer to the first write, so that it is done before the app closes.
    await stored.mock.results[0]!.value;
    link.close();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
    // The same phone, since the former points have to be known from its storage.
    const next = await connect(undefined, phone);
    expect(await next.ext.getLaserCalibPoints()).toEqual(before);
  });

  test('says why no cross is burnt', async () => {
    const phone = await connect();
    const { ext, set } = phone;
    const { flow } = await startCalibration(phone, 1);
    const told = vi.spyOn(ext, 'emitError');
    set({ refuses: true });
    // The head does not move to the probe's place; then the machine refuses the program.
    expect(await flow.process()).toBe(false);
    // With a height given there is no need to measure, so this failure comes from sending the
    // program.
    expect(await flow.process(3)).toBe(false);
    expect(told.mock.calls.map(([key]) => key)).toEqual([
      't7k_app.failed_please_try',
      't7k_app.failed_please_try',
    ]);
    expect(flow.state.mayBurn).toBe(false);
  });

  // Repeats the process and cancels it at the first request, then at the second, and so on. The
  // loop ends with a run that has fewer requests than the step's number: no cancel happens there,
  // and the cross has to be sent.
  test('burns no cross after a cancel, at whatever step that comes', async () => {
    const phone = await connect();
    const { ext, machine } = phone;
    const { flow } = await startCalibration(phone, 1);
    const { recall } = ext.head;
    // Adds a request for the head each time, so that a cancel at this point is covered too.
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
        // Cancels just before the counted request is sent. The count then goes below zero, so no
        // second cancel follows in the same run.
        if (--left === 0) cancelled = ext.job.cancel();
        return send(...request);
      };
      if (typeof run === 'function') Object.assign(apis!, { [name]: count });
    }
    for (let step = 1; step === 1 || cancelled; step++) {
      cancelled = undefined;
      left = step;
      const isSent = await flow.process(2);
      // The cancel may outlast the process, and the machine's phase is settled just after both.
      await cancelled;
      expect({ step, isSent, phase: machine.job.phase }).toEqual(
        cancelled ? { step, isSent: false, phase: 'idle' } : { step, isSent: true, phase: 'ready' },
      );
    }
  });

  // Returns while the cross is being burnt and the app knows it.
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
    // The machine refuses the stop, so the cross may still be burning and the dialog has to stay
    // until its end is reported.
    set({ refuses: true });
    await flow.cancel();
    expect(ext.page.calibModalVisible).toBe(true);
    set({ refuses: false });
    machine.job.finish();
    await vi.waitFor(() => expect(ext.page.calibModalVisible).toBe(false));
  });

  test('can be left after an end that was not reported, though the machine has no job to stop', async () => {
    const { ext, machine, set, flow } = await burnMarks();
    // Muted, so the machine stops without the app hearing of it.
    const report = vi.spyOn(machine, 'notice').mockReturnValue();
    machine.job.stop();
    report.mockRestore();
    set({ refuses: true });
    await flow.cancel();
    // The refused stop alone would keep the dialog open. That there is no job any more has to
    // outweigh it.
    expect(ext.page.calibModalVisible).toBe(false);
  });
});
