/*
 * Drives the camera, the pointer lights and the renewal of the backdrop against a fake laser whose
 * orders to the machine are replaced by mocks. A test usually sets a state through `deviceInfo`,
 * starts a photo, changes something while it is under way, and then checks which orders went out
 * or which photo was shown. Where limits and sleeps matter, the clock is fake and stands still
 * until the test advances it, so a photo has to be started first and awaited only after the clock
 * has moved. Real timers come back through `onTestFinished`, even when a test fails.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep } from '@/common/timing';
import { extUi } from '@/ext-framework/widgets/ext-ui';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();

/** For a phone that has all photos, but no correction of the camera. */
const isPhoto = async (path: string) => path.endsWith('.jpg');

// `onlyGetBgImg` switches the pointer off before the shot and on again right after it. The mocked
// shot starts a job in between, so the second switch must send nothing: a power sent then would
// replace that of the working laser.
test('a job that begins during a photo keeps the power of its laser', async () => {
  const powers: unknown[] = [];
  const controlLaserHead = ({ data }: { data: { value: number } }) => powers.push(data.value);
  const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead } });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockImplementation(async () => {
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    return new Blob();
  });
  // The fake has no files to write to, so later steps may fail. That doesn't matter here, as both
  // switches of the pointer come before the photo is stored.
  await ext.camera.onlyGetBgImg().catch(() => undefined);
  expect(powers).toEqual([0]);
});

// `getConfigs` plays the other phone: it answers that the key is on, which this phone learns only
// by asking during the photo. The focus power of 20 is the value that would appear if the pointer
// were lit by the older state.
test('after a photo of material no pointer shines if another phone has switched the safety key on', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const powers: number[] = [];
  const controlLaserHead = ({ data }: { data: { value: number } }) => powers.push(data.value);
  const getConfigs = () => ({ mdMode: true });
  const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead, getConfigs } });
  ext.deviceInfo = { focusPower: 20 };
  ext.md.updateSupport(true);
  const photo = ext.takePhotoForSmartPaper({ thickness: 3 }).catch(() => undefined);
  // Runs beyond the end of the photo too, as the limit of 3 s that lights the pointer starts only
  // when the photo has ended.
  await vi.runAllTimersAsync();
  await photo;
  expect(powers).not.toContain(20);
});

// The status changes while the limit of 3 s is pending, so it has to be judged when the limit ends
// and not when it is set. For AUTOFOCUS the light is put off by another 3 s each time.
test.each([
  ['job', 'START_PROCESS'],
  ['measurement', 'AUTOFOCUS'],
] as const)(
  'behind a sleep no pointer shines into the %s that another phone has begun meanwhile',
  async (_, currentStatus) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const controlLaserHead = vi.fn();
    const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead } });
    // The cast reaches the protected method directly, so that no order of a preceding photo can
    // blur the check that nothing was sent.
    (ext.camera as unknown as { relightLater(): void }).relightLater();
    sleepPhone(45);
    ext.deviceInfo = { currentStatus };
    await vi.advanceTimersByTimeAsync(5000);
    expect(controlLaserHead).not.toHaveBeenCalled();
  },
);

// The kit reports its failure by the code -1 in a resolved answer, not by a rejection. If only
// rejections counted, the photo would go on to be scaled while still upside down.
test('a photo of a camera that hangs upside down fails when the kit does not turn it', async () => {
  const scaled = vi.fn(async () => true);
  const deviceContext = {
    fileHelper: { copyFileToNewFile: async () => undefined, resizeAndSaveImage: scaled },
    zqm: { ResizeRoteImgSync: async () => ({ code: -1 }) },
  };
  const ext = createFakeLaser(SabloMaxExt, { deviceContext });
  ext.deviceInfo = { cameraType: 1 };
  await expect(ext.camera.resizeIfNeeded('capture.png')).rejects.toThrow('the kit failed');
  expect(scaled).not.toHaveBeenCalled();
});

test('the last photo of the bed does not pass for a new one that the phone or its kit has not written', async () => {
  // Stand for the photos of an earlier run. Writing, copying and correcting resolve below without
  // adding anything here, so whatever is left at the end would be an old photo taken for the new
  // one.
  const files = new Set(['/data/SabloMax/capture.jpg', '/data/SabloMax/background.jpg']);
  const deviceContext = {
    appDataPath: '/data',
    fileHelper: {
      writeData: async () => undefined,
      copyFileToNewFile: async () => undefined,
      resizeAndSaveImage: async () => undefined,
      exists: async () => false,
      removeSync: async (path: string) => files.delete(path),
    },
    zqm: { smartCardRecognitionCorrectImageSync: async () => undefined },
  };
  const ext = createFakeLaser(SabloMaxExt, { deviceContext });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockResolvedValue(new Blob());
  const photo = ext.camera.onlyGetBgImg({
    inPath: 'SabloMax/capture.jpg',
    outPath: 'SabloMax/background.jpg',
  });
  await expect(photo).rejects.toThrow('has not written');
  // An error alone would not be enough: the old files must be gone as well, or a later reader of
  // these paths would still find the last photo.
  expect(files).toEqual(new Set());
});

// The cloud's mock changes the correction at once but returns a promise that never settles. The
// photo must therefore ask the cloud before it corrects, yet not await the answer.
test('a photo is corrected by what another phone has found since the connection, but does not wait for a silent cloud', async () => {
  let correction = 'old';
  const bentBy: string[] = [];
  const fileHelper = {
    writeData: async () => undefined,
    copyFileToNewFile: async () => undefined,
    resizeAndSaveImage: async () => undefined,
    exists: isPhoto,
    removeSync: async () => undefined,
  };
  // Notes which correction is in force at the moment the kit is called, not when the photo began.
  const smartCardRecognitionCorrectImageSync = async () => void bentBy.push(correction);
  const deviceContext = { fileHelper, zqm: { smartCardRecognitionCorrectImageSync } };
  const ext = createFakeLaser(SabloMaxExt, { deviceContext });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockResolvedValue(new Blob());
  vi.spyOn(ext.consistencyCalibration, 'takeFromCloud').mockImplementation(() => {
    correction = 'new';
    return new Promise(() => {});
  });
  // The race ends a photo that waits for the cloud after 1 s, so that the test fails on an empty
  // list instead of hanging.
  await Promise.race([ext.camera.onlyGetBgImg(), sleep(1000)]);
  expect(bentBy).toEqual(['new']);
});

// Cancels from within an order to the machine, at two different moments before the head is at its
// height. Other actions of `focusControl` may still be sent, so only "goTo" is ruled out.
test.each(['turnLight', 'modeSwitch'])(
  'a photo of material that is cancelled at "%s" does not send the head to its height',
  async (moment) => {
    const orders: unknown[] = [];
    const focusControl = async ({ data }: { data: { action: string } }) => void orders.push(data.action);
    const cancel = vi.fn();
    const ext = createFakeLaser(SabloMaxExt, { apis: { focusControl, [moment]: cancel } });
    // Set only now, because the mock needs the machine that was created with it.
    cancel.mockImplementation(() => ext.cancelTakePhoto());
    await expect(ext.takePhotoForSmartPaper({ thickness: 3 })).rejects.toThrow('canceled');
    expect(orders).not.toContain('goTo');
  },
);

test('a photo of material does not send the head to its height when the phone has slept before that', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const focusControl = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, { apis: { focusControl, turnLight: async () => sleepPhone(45) } });
  // The expectation is attached before the clock runs. Otherwise the photo would reject while
  // nobody handles it, which Vitest reports as an error of its own.
  const photo = expect(ext.takePhotoForSmartPaper({ thickness: 3 })).rejects.toThrow('asleep');
  await vi.runAllTimersAsync();
  await photo;
  expect(focusControl).not.toHaveBeenCalled();
});

// The focus itself succeeds with 1 in both cases, so the failure can come only from leaving:
// either during the measurement or while the result is being stored by `setConfigs`.
test.each(['measured', 'stored'])(
  'who leaves a machine while its zero is %s neither moves nor lights its head',
  async (moment) => {
    const command = vi.fn();
    const leave = async () => void ext.endFrameAndRuns();
    const ext = createFakeLaser(SabloMaxExt, { apis: { command, setConfigs: leave } });
    vi.spyOn(ext.camera, 'preciseFocus').mockImplementation(async () => {
      if (moment === 'measured') await leave();
      return 1;
    });
    await expect(ext.zCalibration()).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
    expect(command).not.toHaveBeenCalled();
  },
);

// The first photo fails and leaves a limit of 3 s behind, after which the pointers would come
// back. The second never settles, so it is still being taken when the 10 s are over.
test('the pointers that come back after a photo do not shine into the next photo, of marks', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const powers: unknown[] = [];
  const controlLaserHead = ({ data }: { data: { value: number } }) => powers.push(data.value);
  const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead } });
  ext.deviceInfo = { focusPower: 10 };
  const photo = vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockRejectedValue(new Error('no photo'));
  const taken = ext.camera.setBackGroundImg().catch(() => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  await taken;
  photo.mockReturnValue(new Promise(() => undefined));
  void ext.camera.calibrationCompose();
  await vi.advanceTimersByTimeAsync(10_000);
  // Proves that the second photo has begun. Without this, the last power of 0 could stem from the
  // first one.
  expect(photo).toHaveBeenCalledTimes(2);
  expect(powers.at(-1)).toBe(0);
});

// The light is due about 3 s after the failed photo, in the middle of the move of 5 s. It must
// then be put off by another 3 s and not dropped, so it comes shortly after the move.
test('a move that follows a photo does not leave the pointers off', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const controlLaserHead = vi.fn(async (_: object) => undefined);
  const ext = createFakeLaser(SabloMaxExt, { apis: { controlLaserHead } });
  ext.deviceInfo = { focusPower: 10 };
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockRejectedValue(new Error('no photo'));
  const taken = ext.camera.setBackGroundImg().catch(() => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  await taken;
  // The move advances the clock itself, as nothing else does so while it is awaited.
  await ext.runs.move(() => vi.advanceTimersByTimeAsync(5000));
  await vi.advanceTimersByTimeAsync(5000);
  expect(controlLaserHead).toHaveBeenLastCalledWith({ data: expect.objectContaining({ value: 10 }) });
});

test('a photo of the bed can follow a cancelled one at once, which the phone still corrects', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let end = () => {};
  const correct = vi.fn(async () => ({ code: 0 }));
  // Only the first correction hangs, until `end` is called. Later ones answer at once.
  correct.mockImplementationOnce(() => new Promise((resolve) => (end = () => resolve({ code: 0 }))));
  const done = async () => undefined;
  const fileHelper = { copyFileToNewFile: done, resizeAndSaveImage: done, writeData: done, removeSync: done };
  const ext = createFakeLaser(SabloMaxExt, {
    deviceContext: {
      fileHelper: { ...fileHelper, exists: isPhoto, readBlob: async () => new Blob() },
      zqm: { smartCardRecognitionCorrectImageSync: correct },
    },
    appContext: { updateBackImg() {} },
  });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockResolvedValue(new Blob());
  const first = ext.setBackGroundImg();
  // Cancelling earlier would stop the photo at a step before the correction, and the second one
  // would have nothing to wait for.
  await vi.waitUntil(() => correct.mock.calls.length === 1);
  ext.cancelTakePhoto();
  const second = ext.setBackGroundImg();
  // During this second the second photo has to queue behind the correction that is still running,
  // as both write to the same files.
  await vi.advanceTimersByTimeAsync(1000);
  end();
  await vi.advanceTimersByTimeAsync(1000);
  // The cancelled photo resolves to undefined instead of failing, and the second one answers its
  // path.
  expect([await first, await second]).toEqual([undefined, expect.any(String)]);
  // The first photo ends while the second is already registered as the running one, so it leaves
  // the loading state alone. The second clears it.
  expect(ext.deviceInfo.cameraLoading).toBe(false);
});

test('a photo that the user orders after a focus by hand replaces the running one', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ext = createFakeLaser(SabloMaxExt, {
    deviceContext: { fileHelper: { readBlob: async () => new Blob() } },
    appContext: { isBackgroundDisplay: true },
  });
  const toast = vi.spyOn(extUi, 'showToast').mockReturnValue({ close() {} } as never);
  const photograph = vi.spyOn(ext.camera, 'onlyGetBgImg').mockImplementation(async ({ signal } = {}) => {
    await sleep(3000);
    // Ends the replaced photo after its 3 s, as a real one would at its next check of the signal.
    signal!.throwIfAborted();
    return 'bed.jpg';
  });
  const show = vi.spyOn(ext, 'updateCanvasBackImg').mockReturnValue(undefined as never);
  void ext.setBackGroundImg();
  await vi.advanceTimersByTimeAsync(1000);
  ext.deviceCmdParsing({ data: { level: 'notice', module: 'BUTTON', type: 'PRESS_UP', info: '3' } });
  await vi.waitUntil(() => toast.mock.calls.length);
  // Plays the user's tap on the toast that the button of the machine has brought up. This tap
  // orders the new photo.
  (toast.mock.calls[0]![0] as { openCb(): void }).openCb();
  await vi.advanceTimersByTimeAsync(10_000);
  // Two photos were begun, but only the second was laid under the design.
  expect([photograph.mock.calls.length, show.mock.calls.length]).toEqual([2, 1]);
  expect(ext.deviceInfo.cameraLoading).toBe(false);
});

test('a new connection renews the photo of the bed once the LAN is there, and says when that fails', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ext = createFakeLaser(SabloMaxExt, { appContext: { isBackgroundDisplay: true } });
  // The renewal compares both ids and gives up when the page shows another machine. The id is
  // known only once the machine has been created.
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const photo = vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockRejectedValue(new Error('no photo'));
  const tell = vi.spyOn(ext, 'showMessage').mockReturnValue(undefined as never);
  const link = { isCloudConnected: true, isMqttConnected: true, isNewProtocol: true };
  ext.connector = { ...link, isLocalConnected: false };
  ext.deviceInfo = { connected: true, localConnected: false, cloudConnected: true };
  await ext.events.onActive();
  await vi.advanceTimersByTimeAsync(5000);
  // Over the cloud alone the renewal waits for the LAN. That is no failure, so the user is told
  // nothing yet.
  expect([photo.mock.calls.length, tell.mock.calls.length]).toEqual([0, 0]);
  ext.connector = { ...link, isLocalConnected: true };
  ext.onConnectStatusChange(true, true);
  await vi.advanceTimersByTimeAsync(5000);
  expect(photo).toHaveBeenCalledOnce();
  expect(tell).toHaveBeenCalledWith(expect.objectContaining({ type: 'error' }));
});

// The stored state says that the lid is open, while the machine itself would answer that it is
// closed. The renewal finds the lid open after 1 s, asks again, and the changed answer starts
// another wait of 1 s before the photo.
test('the photo of the bed is also renewed if the answer that the lid is closed got lost', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ext = createFakeLaser(SabloMaxExt, {
    apis: { gapStatus: async () => ({ gapClose: true }) },
    appContext: { isBackgroundDisplay: true },
  });
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const photo = vi.spyOn(ext.camera, 'renewBackdrop').mockResolvedValue();
  ext.updateDeviceInfo({ currentStatus: 'IDLE', gapCheck: true, gapClose: false });
  await ext.events.onActive();
  await vi.advanceTimersByTimeAsync(5000);
  expect(photo).toHaveBeenCalledOnce();
});

test('behind a connection to a working machine, the photo of the bed is renewed once the work is over and the lid closed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ext = createFakeLaser(SabloMaxExt, { appContext: { isBackgroundDisplay: true } });
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const photo = vi.spyOn(ext.camera, 'renewBackdrop').mockResolvedValue();
  // Keeps the machine in use while its status falls back to IDLE between two steps.
  ext.realtimeTaskId = 'task';
  ext.updateDeviceInfo({ localConnected: true, currentStatus: 'START_PROCESS' });
  await ext.events.onActive();
  await vi.advanceTimersByTimeAsync(10_000);
  // Between two steps the photo would be refused.
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(photo).not.toHaveBeenCalled();
  // The user takes his piece out.
  ext.updateDeviceInfo({ currentStatus: 'FINISH_PROCESS', gapCheck: true, gapClose: false });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(photo).not.toHaveBeenCalled();
  // Closing the lid is the change that the renewal waits for. It then lets another second pass and
  // checks the conditions anew.
  ext.updateDeviceInfo({ gapClose: true });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(photo).toHaveBeenCalledOnce();
});
