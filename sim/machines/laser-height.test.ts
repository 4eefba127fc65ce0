/*
 * Checks when the app must refuse a job because the laser head may no longer stand at the height
 * it was focused to, and when it may go on. Some tests join the app to simulated machines, whose
 * head really follows the motion of a job; others use `startApp`, where the test itself sets the
 * height that is answered and emits the reports by hand. The simulated machines are shared, so
 * tests that join them part again and wait until no connection is left. A phone handed to two apps
 * in turn stands for an app that was closed and opened again.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { checkUpload } from '@/exts/laser/checks/upload-checks';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { useFakePage } from '@/exts/laser/fake-laser';
import { startFastClock } from './fast-clock';
import { createLaserOnPhone, createPhone, joinLaser } from './laser-phone';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
useFakePage({ isNative: true });
beforeAll(() => startFastClock(10));

/**
 * Lowers the head by 3 in relative mode and returns to absolute. With `up` at its end a whole job
 * leaves the head where it began; one cut off in between leaves it 3 lower.
 */
const down = 'G102\nG91\nG0Z-3F600\nG103\nG90\n';
const up = down.replace('-', '');

/**
 * A design with one element; without `customZ` it has no height of its own. Fields in `job` come
 * last and so replace the defaults, `elementsData` included.
 */
const designAt = (customZ?: number, job: Partial<JobDesign> = {}) =>
  ({ processMode: 'LASER_PLANE', elementsData: [{ processingParams: { customZ } }], ...job }) as JobDesign;

test.each(['LR320SIM0001', 'LR320SIM0002'])(
  'after a job that was broken off, %s has to be focused again: the next one would begin lower',
  async (sn) => {
    const machine = machines.machineOf(sn);
    machine.configs.zPositionSecondCompensate = -3;
    const { ext } = createLaserOnPhone(SabloMaxExt as never);
    const part = await joinLaser(ext, machine);
    // Later tests use the same simulated machine, so a job or a connection left behind would reach
    // into them.
    onTestFinished(async () => {
      part();
      machine.job.stop();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    });
    ext.programs.sent = { folder: 'job/' };
    // The upload runs as far as the packing of the file and fails there on purpose: the app has
    // taken its steps before a job, while the test gives the machine its program directly.
    vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('far enough'));
    await ext.control.controlZ(5);

    // The default motion has 748 characters, with the move down at character 9 and the move up at
    // 730. A stop soon after a tenth of the progress therefore falls between the two: a head that
    // began at 13 is left at 10.
    const burn = async (end: 'finish' | 'stop', motion = `${down}${'G1X1Y1\n'.repeat(99)}${up}`) => {
      await expect(ext.processor.uploadGCodeCore()).rejects.toThrow('far enough');
      machine.program = { motion };
      machine.job.prepare({ kind: 'processing', taskId: 'T1' });
      machine.pressButton();
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      await vi.waitFor(() => expect(machine.job.progress).toBeGreaterThan(0.1));
      machine.job[end]();
      await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
    };
    await burn('finish');
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
    // A job with heights of its own ends at the last of them.
    await burn('finish', 'G0Z11F600\nG0Z12F600\n');
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
    await ext.control.controlZ(5);
    await burn('stop');
    // The focus on the bare bed lies at 8, so `controlZ(5)` had put the head at 13, and the
    // broken-off job has taken it 3 down.
    expect(await ext.control.getZ()).toBe(10);
    // The simulated head follows a job's motion without a notice of its own. The test sends one,
    // so that the app shows the new place: 10 less 8 is a thickness of 2.
    machine.notice('LASER_HEAD', 'MODE_CHANGE', { z: 10 });
    await vi.waitFor(() => expect(ext.deviceInfo.thickness).toBe(2));
    expect(await checkUpload(ext)).toMatchObject({ canUpload: false, failedKey: 'headHeight' });
    await ext.control.resetZ(2);
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });

    // Parts with heights of their own move there from anywhere, and leave the head there.
    const jobAt = (customZ?: number) => ({ folder: 'job/', design: designAt(customZ) });
    ext.programs.sent = jobAt(0);
    await ext.control.controlZ(12);
    // These heights are absolute. The stop comes after the move to 8 and long before the one to
    // 20, so the head stays at 8 wherever it began.
    await burn('stop', `G0Z8F600\n${'G1X1Y1\n'.repeat(99)}G0Z20F600\n`);
    expect(await ext.control.getZ()).toBe(8);
    // A job that moves to its own height does not depend on where the head was left; the one
    // without heights below does, and is refused.
    ext.programs.prepared = jobAt(5);
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
    ext.programs.prepared = jobAt();
    expect(await checkUpload(ext)).toMatchObject({ canUpload: false, failedKey: 'headHeight' });
  },
);

/** Connects a laser on whose bed the test may put material. */
async function connectFocusing(sn: string, Laser: unknown = SabloMaxExt) {
  const machine = machines.machineOf(sn);
  const { ext } = createLaserOnPhone(Laser as never);
  const part = await joinLaser(ext, machine);
  // The plate stays on the simulated bed until somebody takes it off, so it is removed here for
  // the tests that follow.
  onTestFinished(async () => {
    part();
    machine.setSwitches({ materialThickness: 0 } as never);
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  return { ext, machine };
}

test.each([
  ['LR320SIM0001', -1],
  ['LR320SIM0001', 65_535],
  ['LR320SIM0002', -1],
])(
  'if %s once tells that its head stands at %i mm, the material does not count as that thick',
  async (sn, height) => {
    const { ext, machine } = await connectFocusing(sn);
    await ext.handFocus(3);
    machine.setSwitches({ materialThickness: 12 } as never);
    const told = vi.spyOn(ext.apis!, ext.useNewProtocol ? 'focusParameter' : 'focusControl');
    // Only the first answer is false; later ones come from the machine again. Where the app can
    // ask once more it arrives at the true 12, otherwise the focus has to fail rather than return
    // a thickness made from -1 or 65535.
    told.mockResolvedValueOnce({ value: height });
    // A failure is turned into its code, so that one expectation can cover both protocols.
    const measured = await ext.autoFocus().catch(({ code }) => code);
    expect(measured).toBe(ext.useNewProtocol ? 12 : 'LR_FOCUS_FAIL');
  },
);

test.each([
  ['an auto focus', (ext: SabloMaxExt) => ext.autoFocus()],
  ['a focus by hand', (ext: SabloMaxExt) => ext.handFocus(20)],
])('a laser also has to be focused again after %s that was stopped halfway', async (_, focus) => {
  const { ext, machine } = await connectFocusing('LR320SIM0001');
  ext.programs.sent = { folder: 'job/' };
  await ext.handFocus(3);
  // The plate is as thick as the focus by hand is high, so both ways of focusing have the same
  // long move from 3 to 20 before them.
  machine.setSwitches({ materialThickness: 20 } as never);
  // Taken before the spy replaces it, so that the order still reaches the machine.
  const { send } = ext.control.moves;
  // The stop is sent only after the machine has answered the move, when the head is under way. It
  // is not awaited, so the caller gets its answer first. The simulated head then stays midway
  // between its start and its target, which is right for neither thickness.
  vi.spyOn(ext.control.moves, 'send').mockImplementationOnce(async (order) => {
    const answer = await send.call(ext.control.moves, order);
    void ext.control.stopZ();
    return answer as never;
  });
  await expect(focus(ext as never)).rejects.toThrow();
  const told = vi.spyOn(ext, 'emitExtMsg');
  expect(await checkUpload(ext)).toMatchObject({ canUpload: false, failedKey: 'headHeight' });
  // The native screens have no text of their own for this.
  const text = 'device.process.wrong_head_height';
  expect(told).toHaveBeenCalledWith('ext:native:toast', { text, type: 'warning' });
  // The replacement served for one order only, so this focus reaches its end and clears the
  // refusal.
  await focus(ext as never);
  expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
});

test.each([
  ['stop', { canUpload: false, failedKey: 'headHeight' }],
  ['finish', { canUpload: true }],
] as const)(
  'marks of a focus that %s while the app is closed leave a known height',
  async (end, expected) => {
    const machine = machines.machineOf('LR320SIM0001');
    // Both apps run on this one phone, so the second can find what the first has noted there.
    const phone = createPhone();
    const startApp = async () => {
      const { ext } = createLaserOnPhone(SabloMaxExt as never, phone);
      ext.programs.sent = { folder: 'job/' };
      return { ext, part: await joinLaser(ext, machine) };
    };
    const { ext, part } = await startApp();
    await ext.focusCalibration.uploadFocusGcode(10, 0, 3);
    await vi.waitFor(() => expect(machine.job.phase).toBe('ready'));
    machine.pressButton();
    await vi.waitFor(() => expect(machine.job.progress).toBeGreaterThan(0.1));
    // The first app is gone before the job ends and gets no report of it. The next one has to
    // judge by what is on the phone and by what the machine tells.
    part();
    ext.onDisconnect();
    machine.job[end]();
    const next = await startApp();
    onTestFinished(async () => {
      next.part();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    });
    expect(await checkUpload(next.ext)).toMatchObject(expected);
  },
);

test.each([
  ['were dropped before the first one', 'stop', 17.4],
  ['have ended far below where they found the head', 'finish', 40],
] as const)('nobody has to focus again after marks of an LR390 that %s', async (_, end, height) => {
  const { ext, machine } = await connectFocusing('LR390SIM0090', Lr390Ext);
  ext.updateDeviceInfo({ zPositionCompensate: 0.5 });
  ext.programs.sent = { folder: 'job/' };
  await ext.control.resetZ(height);
  await ext.focusCalibration.uploadFocusGcode(10, 17.2, 0.2);
  await vi.waitFor(() => expect(ext.isInProcessing).toBe(true));
  // A full question and answer lies between the start of the marks and their end, so the job does
  // not end in the moment it begins.
  await ext.control.queryZForVerify();
  machine.job[end]();
  await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
  expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
});

test.each(['LR320SIM0001', 'LR320SIM0002'])(
  'a job with heights of its own does not move the head of %s into material that was measured far above them',
  async (sn) => {
    const { ext, machine } = await connectFocusing(sn);
    // Builds a job with one element for each height given and asks whether the app would upload
    // it.
    const isTaken = async (...heights: number[]) => {
      const elementsData = heights.flatMap((height) => designAt(height).elementsData);
      ext.programs.prepared = { folder: 'job/', design: designAt(undefined, { elementsData }) };
      return (await checkUpload(ext)).canUpload;
    };
    machine.setSwitches({ materialThickness: 20 } as never);
    await ext.autoFocus();
    // The head was measured at 20, so a job that knows only the height 3 would drive it 17 deep
    // into the material. If one of its elements lies at 20 as well, the job fits what was measured
    // and is taken.
    expect(await isTaken(3)).toBe(false);
    expect(await isTaken(3, 20)).toBe(true);
    // The link was lost for a moment.
    ext.emit('disconnect');
    // Losing the link must not make the app forget the measurement.
    expect(await isTaken(3)).toBe(false);
    // The user may set the height by hand.
    await ext.handFocus(3);
    expect(await isTaken(3)).toBe(true);
  },
);

test('such a job is also refused after the app was closed, unless another piece may lie there by then', async () => {
  const phone = createPhone();
  const isRefused = () => startApp(28, phone).jobHeight.isWrongFor(designAt(3));
  // The head at 28 fits a thickness of 20 above the focus plane at 8. Each call of `startApp` here
  // is a new app on the same phone, so the measurement has to come from what the phone keeps.
  startApp(28, phone).jobHeight.noteMeasured(20);
  expect(await isRefused()).toBe(true);
  // Ten minutes later the measurement no longer counts, as the material may have been changed.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
  expect(await isRefused()).toBe(false);
  clock.mockRestore();
  await startApp(28, phone).jobHeight.note(designAt(20));
  expect(await isRefused()).toBe(false);
});

test.each([
  ['when the app is back', false],
  ['after the job that the other phone has begun there', true],
])('a head that another phone has moved without a report is shown at its place: %s', async (_, isBusy) => {
  const machine = machines.machineOf('LR320SIM0001');
  const { ext } = createLaserOnPhone(SabloMaxExt as never);
  const { ext: other } = createLaserOnPhone(SabloMaxExt as never);
  const part = await joinLaser(ext, machine);
  await ext.control.controlZ(10);
  await vi.waitFor(() => expect(ext.deviceInfo.thickness).toBe(10));
  // This phone has to be away before the other one moves the head, or it would get the notice of
  // the move and the test would show nothing.
  part();
  ext.onDisconnect();
  const partOther = await joinLaser(other, machine);
  await other.control.controlZ(5);
  if (isBusy) {
    // The motion has no move of the head, so the height is still 5 when the job ends.
    machine.program = { motion: 'G1X1Y1\n' };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    machine.pressButton();
  }
  // The spy has to be there before the app joins, since the height may be told while it does.
  const told = vi.spyOn(ext, 'emitExtMsg');
  const partAgain = await joinLaser(ext, machine);
  onTestFinished(async () => {
    partOther();
    partAgain();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  expect(ext.isInProcessing).toBe(isBusy);
  if (isBusy) machine.job.finish();
  await vi.waitFor(() =>
    expect(told).toHaveBeenCalledWith('ext:laserHead:z', expect.objectContaining({ thickness: 5 })),
  );
  expect(ext.deviceInfo.thickness).toBe(5);
});

test.each([
  ['is given up', 'end', false],
  ['goes on to its end', 'start', true],
])(
  'after a job that a loss of power has broken off and that %s, the head is known to stand where that has left it',
  async (_, action, canUpload) => {
    const { ext, machine } = await connectFocusing('LR320SIM0001');
    machine.configs.zPositionSecondCompensate = -3;
    // The app joined before the shift was changed on the machine, so it has to read the settings
    // again to know the -3.
    await ext.reader.renewSettings();
    await ext.control.controlZ(5);
    await ext.jobHeight.note();
    machine.program = { motion: `${down}${'G1X1Y1\n'.repeat(99)}${up}` };
    machine.job.prepare({ kind: 'processing', taskId: 'T1' });
    machine.job.start();
    // By then the move down has been made, so the loss of power finds the head at 10 instead of
    // 13.
    await vi.waitFor(() => expect(machine.job.progress).toBeGreaterThan(0.1));
    machine.setSwitches({ power: false });
    ext.onDisconnect();
    machine.setSwitches({ power: true });
    const part = await joinLaser(ext as never, machine);
    onTestFinished(part);
    // Given up, the job leaves the head at 10 and the next one would begin 3 too low. Carried on,
    // it also makes its move up and ends at 13, where it began.
    await ext.apis!.setPowerResume!({ params: { action } });
    if (action === 'start') machine.job.finish();
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    expect(await checkUpload(ext)).toMatchObject({ canUpload });
  },
);

/**
 * An app without a simulated machine: the height query answers `z` until `moveTo` sets another
 * height, and `undefined` stands for a machine that tells none. The serial number is fixed, so
 * apps that share a phone take the machine for the same one.
 */
function startApp(z: number | undefined, phone = createPhone(), Laser: unknown = SabloMaxExt) {
  const { ext } = createLaserOnPhone(Laser as never, phone);
  ext.updateDeviceInfo({ snCode: 'S1', zPositionSecondCompensate: -3 });
  const head = vi.spyOn(ext.control, 'queryZForVerify').mockResolvedValue(z);
  return { ext, jobHeight: ext.jobHeight, moveTo: (place: number) => head.mockResolvedValue(place) };
}

test('a laser also has to be focused again when the app was closed before the job was broken off', async () => {
  const phone = createPhone();
  await startApp(13, phone).jobHeight.note();
  // The head is 3 lower than noted, so the job is refused. The third app, which finds it at 13
  // again, accepts it: the refusal has not changed the note.
  expect(await startApp(10, phone).jobHeight.isWrongFor()).toBe(true);
  expect(await startApp(13, phone).jobHeight.isWrongFor()).toBe(false);
});

// Without any height to compare, only the shift and the order of the reports can tell. The head
// may be too low only if this phone's own job had a shift, was started and was then stopped before
// its end.
test.each([
  ['-3.000 ', ['WORK_STARTED', 'WORK_STOPED'], true],
  ['0.000 ', ['WORK_STARTED', 'WORK_STOPED'], false],
  ['-3.000 ', ['WORK_PREPARED', 'WORK_STOPED'], false],
  // The second job is another phone's.
  ['-3.000 ', ['WORK_STARTED', 'WORK_FINISHED', 'WORK_STOPED'], false],
  // This phone's own job was taken back before the machine had it.
  ['-3.000 ', ['WORK_PREPARED', 'WORK_STARTED', 'WORK_STOPED'], false],
] as const)(
  'whether to focus again when the machine knew no height and the job was cut off halfway: shift %s, %s',
  async (calibration, reports, isWrong) => {
    const { ext, jobHeight } = startApp(undefined);
    await jobHeight.note(designAt(undefined, { calibration }));
    for (const report of reports) ext.emit(report, {});
    expect(await jobHeight.isWrongFor()).toBe(isWrong);
    // A finished focus makes the height known again, whatever the reports before it have left
    // open.
    ext.emit('FOCUS_FINISHED', {});
    expect(await jobHeight.isWrongFor()).toBe(false);
  },
);

test('a laser also has to be focused again when an answer got lost, or another phone has made a whole job there', async () => {
  const { ext, jobHeight, moveTo } = startApp(13);
  await jobHeight.note();
  moveTo(10);
  // This one answer comes before the standing 10, so the first question gets no height. The note
  // of 13 must outlast that, and not be taken as fulfilled.
  vi.mocked(ext.control.queryZForVerify).mockResolvedValueOnce(undefined);
  expect(await jobHeight.isWrongFor()).toBe(true);
  // Reports with the info `working` stand for the job of another phone. It begins and ends at 10,
  // so it does not bring the head back to 13.
  ext.emit('WORK_PREPARED', { info: 'working' });
  expect(await jobHeight.isWrongFor()).toBe(true);
  ext.emit('WORK_FINISHED', { info: 'working' });
  expect(await jobHeight.isWrongFor()).toBe(true);
});

test.each(['was broken off', 'goes on without the app'])(
  'a focus that %s need not be repeated if the head has not moved or has arrived without a report',
  async (end) => {
    const phone = createPhone();
    let { ext, jobHeight, moveTo } = startApp(13, phone);
    // Notes a focus on its way from 13 to 20. The function it returns tells that this focus was
    // broken off.
    const noteBrokenOff = jobHeight.watchFocus(20);
    await ext.control.queryZForVerify();
    // Here the app is closed instead, and a new one on the same phone has to know of the focus.
    if (end === 'was broken off') noteBrokenOff();
    else ({ jobHeight, moveTo } = startApp(13, phone));
    const wrong: number[] = [];
    // At 13 the head has not moved and at 20 it has arrived; 16 is a place on the way and 40
    // belongs to neither. Asking about 13 first also shows that a good answer does not end the
    // watch.
    for (const z of [13, 16, 20, 40]) {
      moveTo(z);
      if (await jobHeight.isWrongFor()) wrong.push(z);
    }
    expect(wrong).toEqual([16, 40]);
  },
);

test.each([
  ['', false],
  [', also when this one has taken back a job of its own', true],
])('a laser also has to be focused again after the relief of another phone%s', async (_, hasCancelled) => {
  const { ext, jobHeight, moveTo } = startApp(13);
  // With no shift between the lasers, only the head's drop from 13 to 10 can show that the relief
  // has moved it.
  ext.updateDeviceInfo({ zPositionSecondCompensate: 0 });
  if (hasCancelled) await jobHeight.note();
  ext.emit('WORK_PREPARED', { info: 'working' });
  // The app asks for the height when the job is reported. If the head were moved before that, 10
  // would pass for the place where the job began.
  await vi.waitFor(() => expect(ext.control.queryZForVerify).toHaveBeenCalled());
  // The link is lost for a moment, during the job and after its end.
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  ext.emit('disconnect');
  moveTo(10);
  ext.updateDeviceInfo({ currentStatus: 'CANCEL_PROCESS' });
  ext.emit('WORK_STOPED', { info: 'working' });
  expect(await jobHeight.isWrongFor()).toBe(true);
  ext.emit('disconnect');
  expect(await jobHeight.isWrongFor()).toBe(true);
  ext.emit('FOCUS_FINISHED', {});
  expect(await jobHeight.isWrongFor()).toBe(false);

  // The machine answers late, and the user has focused meanwhile.
  moveTo(13);
  ext.emit('WORK_PREPARED', { info: 'working' });
  ext.emit('FOCUS_FINISHED', {});
  // The 13 was asked for before the focus. If it were noted after it, the 10 that is right now
  // would look 3 too low.
  moveTo(10);
  await ext.control.queryZForVerify();
  expect(await jobHeight.isWrongFor()).toBe(false);
});

// The other phone's job began at 13 and the shift is 2, so a head at 15 was left at the second
// laser's focus. A head at 40 is nowhere near that, so the job is not blamed for it.
test.each([
  { place: 'where its second laser has its focus', z: 15, isWrong: true },
  { place: 'far above, where somebody has put it', z: 40, isWrong: false },
])('a cut-off job of another phone has left the head $place', async ({ z, isWrong }) => {
  const { ext, jobHeight, moveTo } = startApp(13);
  ext.updateDeviceInfo({ zPositionSecondCompensate: 2 });
  ext.emit('WORK_PREPARED', { info: 'working' });
  await vi.waitFor(() => expect(ext.control.queryZForVerify).toHaveBeenCalled());
  moveTo(z);
  ext.emit('WORK_STOPED', { info: 'working' });
  expect(await jobHeight.isWrongFor()).toBe(isWrong);
});

test('a low head is right if no other phone has had a job', async () => {
  // The height 1.5 is smaller than the shift of 2, but that alone is no reason to refuse: the head
  // stands where this phone noted it.
  const { ext, jobHeight } = startApp(1.5);
  ext.updateDeviceInfo({ zPositionSecondCompensate: 2 });
  await jobHeight.note();
  expect(await jobHeight.isWrongFor()).toBe(false);
});

// The thickness is what the app shows, 8 less than the head's height. In the first case 13 fits
// the 5, and the job ends at 11. In the second the 3 stands for 11, so the job had already lifted
// the head to 13 and has put it back. In the third the head is found at 10 and ends at the 13 that
// was noted.
test.each([
  ["a laser also has to be focused again if another phone's job left it at its own height", 13, 5, 11, true],
  ['it need not if that job had only lifted the head until its end', 13, 3, 11, false],
  ['it need not after a job that has gone on after a loss of power', 10, 2, 13, false],
])('%s', async (_, found, thickness, end, isWrong) => {
  const { ext, jobHeight, moveTo } = startApp(13);
  // This notes that job, or one that was taken back.
  await jobHeight.note();
  moveTo(found);
  ext.updateDeviceInfo({ thickness });
  ext.emit('WORK_PREPARED', { info: 'working' });
  // Gives the app time to take in the height found at the start, before the head moves on.
  await sleep(100);
  moveTo(end);
  ext.deviceCmdParsing({
    data: { level: 'notice', module: 'LASER_HEAD', type: 'MODE_CHANGE', info: { z: end } },
  });
  ext.emit('WORK_FINISHED', { info: 'working' });
  await sleep(100);
  expect(await jobHeight.isWrongFor()).toBe(isWrong);
  ext.emit('FOCUS_FINISHED', {});
  expect(await jobHeight.isWrongFor()).toBe(false);
});

// The same button report counts as a focus for one kind of laser and not for the other, so the
// note of 13 is cleared only for the first.
test.each([
  ['after a focus by the buttons of the machine no other one is needed', SabloMaxExt, false],
  ['the start button of an LR360 focuses nothing', LR360Ext, true],
])('%s', async (_, Laser, isWrong) => {
  const { ext, jobHeight, moveTo } = startApp(13, createPhone(), Laser);
  await jobHeight.note();
  moveTo(11);
  expect(await jobHeight.isWrongFor()).toBe(true);
  ext.deviceCmdParsing({ data: { level: 'notice', module: 'BUTTON', type: 'PRESS_UP', info: '3' } });
  expect(await jobHeight.isWrongFor()).toBe(isWrong);
});

test('a job with heights of its own leaves the head at a height that is right for no other job', async () => {
  const { ext, jobHeight, moveTo } = startApp(13);
  await jobHeight.note(designAt());
  moveTo(10);
  await jobHeight.note(designAt(5));
  // The job at height 5 was noted with the head at 10, but that must not make 10 right for a job
  // without heights: the 13 from before still counts.
  expect(await jobHeight.isWrongFor(designAt())).toBe(true);
  await jobHeight.note(designAt(20));
  // 28 is the height 20 above the focus plane at 8, so the job has ended where its own element
  // lies. Another job at 20 may follow, one without heights may not.
  moveTo(28);
  ext.emit('WORK_FINISHED', { info: {} });
  expect(await jobHeight.isWrongFor(designAt(20))).toBe(false);
  expect(await jobHeight.isWrongFor(designAt())).toBe(true);
  ext.emit('FOCUS_FINISHED', {});
  expect(await jobHeight.isWrongFor(designAt())).toBe(false);

  // A relief goes down from there.
  await jobHeight.note(designAt(20, { processMode: 'RELIEF_PROCESS' }));
  moveTo(22);
  expect(await jobHeight.isWrongFor(designAt())).toBe(true);
});

// Nothing has been noted on this phone, so only the head's height counts: from 10 it can go down
// 9, but not 12.
test('a relief is not deeper than the head can go, also before anybody has measured', async () => {
  const { jobHeight } = startApp(10);
  expect(await jobHeight.isWrongFor(designAt(undefined, { descent: 12 }))).toBe(true);
  expect(await jobHeight.isWrongFor(designAt(undefined, { descent: 9 }))).toBe(false);
});
