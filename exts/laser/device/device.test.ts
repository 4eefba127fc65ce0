/*
 * Checks that a laser's extension keeps a true picture of its machine while reports, answers and
 * the user's actions overlap, fail or get lost. The tests build a fake laser with just the calls
 * that matter to them, feed it reports or changes of the connection, and then look at the stored
 * state or at the calls that were made. Where waiting is part of the case, fake timers move the
 * clock, and real ones have to be restored for the tests that follow.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { LR330Ext } from '../../LR330/lr330-ext';
import { LR360Ext } from '../../LR360/lr360-ext';
import { laserStates } from '../control/borrowed-states';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { SabloMaxExt } from './sablo-max-ext';

useFakePage({ isNative: true });

it('an action with failing events only ends with the first of both', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  const failing = [{ name: 'FOCUS_STOPED', isRejectEvent: true } as const];
  // No event is awaited as a success here, so the end of the action settles the call. The outcome
  // is an empty record, not the action's own 'done'.
  expect(await ext.doUntilEvents(async () => 'done', failing)).toEqual({});
  // This action never settles, so only the event can end the call. The listener count at the end
  // covers both calls: neither may leave a listener behind.
  const hanging = ext.doUntilEvents(() => new Promise(() => {}), failing);
  ext.emit('FOCUS_STOPED', { info: 'Button' });
  await expect(hanging).rejects.toMatchObject({ code: 'FOCUS_STOPED', data: { info: 'Button' } });
  expect(ext.listenerCount('FOCUS_STOPED')).toBe(0);
});

it('other pages wait for the reports of a laser, and judge them, by itself', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  const paused = ext.waitEvent('WORK_PAUSED', { condition: ({ info }) => info === 'Button' }).promise;
  const report = { level: 'notice', module: 'STATUS_CONTROLLER', type: 'WORK_PAUSED' };
  // The report from 'App' comes first and fails the condition, so the promise has to stay open
  // until the one from 'Button'.
  for (const info of ['App', 'Button']) ext.deviceCmdParsing({ data: { ...report, info } });
  expect(await paused).toEqual({ info: 'Button' });
  const alarm = { level: 'warning', module: 'BOARD_FAN', type: 'VALUE_WARNING' };
  // The fault is recorded in `errorStatus`, yet no error is raised for the user: the spy counts 0
  // calls.
  ext.handleSocketInfo(alarm, false);
  expect([ext.errorStatus.boardFan, raise.mock.calls.length]).toEqual([true, 0]);
  expect(() => ext.ensureResetFactoryAllowed()).toThrow(expect.objectContaining({ code: 'COMMON_BUSY' }));
});

it('a pause that the machine does not report has failed', async () => {
  vi.useFakeTimers();
  const paused = createFakeLaser(SabloMaxExt).pauseProcessingCore();
  // The expectation is attached before the clock moves. Otherwise the promise would reject while
  // nobody handles it, and the run would report an unhandled rejection.
  const outcome = expect(paused).rejects.toThrow('it may still start or go on');
  await vi.advanceTimersByTimeAsync(10_000);
  await outcome;
  vi.useRealTimers();
});

it.each<[string, (ext: SabloMaxExt) => Promise<unknown>]>([
  ['the native screens', ({ processManager }) => processManager.cancelProcessing()],
  ['the process page', ({ processing }) => processing.cancelProcess()],
  ["the frame's own dialog", ({ processing }) => processing.stopWalkBorder()],
])('a frame that %s cancel while it is checked does not run', async (_, cancel) => {
  const uploadWalkBorder = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, { apis: { uploadWalkBorder } });
  // The frame is started without `await`, so that the cancel arrives while its checks are still
  // running. The expectation is attached at once, as the cancel may reject the promise before the
  // line that awaits it.
  const framing = expect(ext.startWalkBorder('G0')).rejects.toThrow('was cancelled');
  await cancel(ext);
  await framing;
  expect(uploadWalkBorder).not.toHaveBeenCalled();
});

it.each(['cancelProcessing', 'pauseProcessing'] as const)(
  '%s of a laser needs no callbacks',
  async (name) => {
    const ext = createFakeLaser(SabloMaxExt);
    const send = vi.fn(async () => undefined);
    // Both names lead to the same spy, so one count serves either case.
    Object.assign(ext.processManager, { cancel: send, pause: send });
    await ext[name]();
    expect(send).toHaveBeenCalledOnce();
  },
);

it('a cancel by the native screens also ends what the process page prepares', async () => {
  const uploadWalkBorder = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, {
    apis: { uploadWalkBorder },
    deviceContext: { fileHelper: { exists: async () => true, readGcode: async () => 'G0' } },
  });
  // The frame starts through `processing` but is cancelled through `processManager`, so the cancel
  // has to reach across from one to the other. The fake file exists and can be read, so that a
  // missing file can't be what stops the frame.
  const framing = expect(ext.processing.startWalkBorder('border.txt')).rejects.toThrow('was cancelled');
  await ext.processManager.cancelProcessing();
  await framing;
  expect(uploadWalkBorder).not.toHaveBeenCalled();
});

// The last column is how often the alarm is confirmed, on the page and on the machine alike. After
// a refused cancel both stay at 0, as the job may still be running.
it.each([
  ['is refused', () => Promise.reject({ code: 500 }), 0],
  ['succeeds', async () => ({}), 1],
])('after a cancel that %s the flame alarm is confirmed %#', async (_, cancelPrint, times) => {
  const displayControl = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, { apis: { cancelPrint, displayControl } });
  const confirm = vi.spyOn(ext.deviceErrorManager, 'confirmFlame').mockReturnValue();
  // A refused cancel may reject here. That is swallowed, as only the two counts matter.
  await ext.cancelProcessingAfterFlame().catch(() => undefined);
  expect([confirm, displayControl].map(({ mock }) => mock.calls.length)).toEqual([times, times]);
});

// The columns are the machine's settings, the number of dialogs, the messages to the host, and
// whether the laser is merely visited. With `{}` the dialog about the interrupted job appears
// once; with `secondOffsetFlag: false` it gives way to the request for calibration, and a visited
// laser gets neither.
it.each<[string, LaserInfo, number, string[], boolean?]>([
  ['a new machine', { secondOffsetFlag: false }, 0, ['ext:need:calibration']],
  ['a machine', {}, 1, []],
  ['a machine with its safety key on', { mdMode: true }, 0, []],
  ['a new machine that the user has not chosen', { secondOffsetFlag: false }, 0, [], true],
  ['a machine that the user has not chosen', {}, 0, [], true],
])('%s whose job a power failure has interrupted', async (_, configs, questions, messages, isVisited) => {
  const warning = vi.fn();
  const apis = { getConfigs: () => configs, getPowerResume: () => ({ status: true }) };
  const ext = createFakeLaser(SabloMaxExt, { apis, appContext: { dialog: { warning } } });
  // The known state equals what `getConfigs` answers, so asking the machine again can't turn one
  // case into another.
  ext.deviceInfo = configs;
  ext.isVisited = isVisited;
  ext.walkBorderParams = { power: 1, speed: 1, mode: 'rect' };
  const emit = vi.spyOn(ext, 'emitExtMsg').mockReturnValue();
  await ext.onConnected();
  expect(warning).toHaveBeenCalledTimes(questions);
  expect(emit.mock.calls.map(([type]) => type)).toEqual(messages);
});

it('only its user hears that a laser does not switch its flame alarm on again', async () => {
  const ext = createFakeLaser(SabloMaxExt, { apis: { setConfigs: () => Promise.reject({ code: 500 }) } });
  const tell = vi.spyOn(ext, 'showMessage').mockReturnValue(undefined as never);
  // The spy is not reset between the rounds, so the count adds up: 0 after the visited round, 1
  // after the second. The write itself rejects in both, so the caller learns of the failure either
  // way.
  for (const isVisited of [true, false]) {
    ext.isVisited = isVisited;
    await expect(laserStates(ext).flameAlarm.write(true)).rejects.toThrow();
    expect(tell).toHaveBeenCalledTimes(isVisited ? 0 : 1);
  }
});

it('a machine that knows nothing of a power failure is connected all the same', async () => {
  // The answer is `undefined` rather than a record with a status, so reading a field of it
  // unchecked would throw and break the connection.
  const ext = createFakeLaser(SabloMaxExt, { apis: { getPowerResume: () => undefined } });
  await expect(ext.onConnected()).resolves.toBeUndefined();
});

it('the framing power of the user stays as it is, however the machine derives its own from it', () => {
  const ext = createFakeLaser(LR360Ext);
  ext.walkBorderParams = { power: 10, speed: 1, mode: 'rect' };
  ext.onDeviceModeChange('LASER_PLANE', 'LASER_PLANE');
  expect(ext.walkBorderParams.power).toBe(10);
  // The builder hands out 6 while the stored value stays 10. If the 6 were written back, the next
  // change of mode would derive a still different value from one that is already derived.
  expect(ext.gcodeBuilder.getWalkBorderParams().power).toBe(6);
});

it.each([undefined, 'LASER_PLANE'] as const)(
  'a laser that is chosen ahead of its connection does not creep along its frames (%s)',
  async (mode) => {
    const ext = createFakeLaser(SabloMaxExt);
    // The choice comes before `onConnected`, once without a mode and once with one. Neither order
    // may leave a slower speed than the default in the parameters checked below.
    ext.onDeviceModeChange(mode, mode, { hideKeepAliveToast: true });
    await ext.onConnected();
    expect(ext.gcodeBuilder.getWalkBorderParams()).toEqual({ power: 4, speed: 24_000, mode: 'rect' });
  },
);

it('a network that the machine has left does not come back from the cloud', async () => {
  const cloud = { deviceInfo: { wlan: { ssid: 'old' }, ip: '10.0.0.1', currentStatus: 'IDLE' } };
  const ext = createFakeLaser(SabloMaxExt, { apis: { getAllDeviceInfo: () => cloud } });
  ext.deviceInfo = { wlan: { ssid: 'old' }, ip: '10.0.0.1' };
  ext.connector = { isMqttConnected: true } as never;
  const join = (ssid: string) =>
    ext.deviceCmdParsing({ data: { module: 'WIFI', type: 'CONNECT', info: { ssid, ip: '10.0.0.2' } } });
  // Leaving 'old' for 'new' marks 'old' as superseded. The cloud still names 'old', so its `wlan`
  // and `ip` are both dropped and the reported ones stay.
  join('new');
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.wlan).toEqual({ ssid: 'new', ip: '10.0.0.2' });
  // Going back removes 'old' from the superseded names and adds 'new'. The cloud's record counts
  // again, and its `ip` replaces the one from the report.
  join('old');
  await ext.initDeviceInfo();
  expect(ext.deviceInfo).toMatchObject({ wlan: { ssid: 'old' }, ip: '10.0.0.1' });
});

it('a laser that burns does not pass for idle because the cloud has missed its start', async () => {
  const cloud = { deviceInfo: { currentStatus: 'IDLE' } };
  // Called through a closure in `apis`, so replacing the variable later changes the answers of the
  // same laser.
  let answer = async () => ({ currentStatus: 'START_PROCESS' });
  const apis = { getAllDeviceInfo: () => cloud, getRunningStatus: () => answer() };
  const ext = createFakeLaser(SabloMaxExt, { apis });
  ext.connector = { isMqttConnected: true } as never;
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  // Both attempts fail now, so the running status is an empty record and the cloud's 'IDLE' is
  // left standing. The read itself still succeeds.
  answer = () => Promise.reject(new Error('timeout'));
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');

  // Only the first attempt fails this time. The second one brings 'START_PROCESS', which is spread
  // over the cloud's record and wins.
  let hasFailed = false;
  answer = async () => {
    if (hasFailed) return { currentStatus: 'START_PROCESS' };
    hasFailed = true;
    throw new Error('timeout');
  };
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

it.each(['getMotionDelayTimeData', 'getPowerResume', 'workingInfo'])(
  'a laser is reached through the cloud without an answer to %s',
  async (name) => {
    // The first call rejects and later ones answer `status: true`. For `getPowerResume`, that
    // later answer is what brings up the dialog; for the other two names it is enough that neither
    // `await` below throws.
    const answer = vi.fn(() => ({ status: true })).mockRejectedValueOnce(new Error('timeout') as never);
    const dialog = { warning: vi.fn() };
    const ext = createFakeLaser(SabloMaxExt, { apis: { [name]: answer }, appContext: { dialog } });
    ext.connector = { isMqttConnected: true } as never;
    await ext.initDeviceInfo();
    await ext.onConnected();
    // In this case the question about the interrupted job comes later.
    if (name === 'getPowerResume') await vi.waitFor(() => expect(dialog.warning).toHaveBeenCalled());
    ext.powerFailure.withdraw();
  },
);

it('a laser that burns does not count as disconnected because a value for jobs is lost on the way through the cloud', async () => {
  vi.useFakeTimers();
  // Registered before anything can fail, so the real timers also come back after a failed
  // expectation.
  onTestFinished(() => void vi.useRealTimers());
  const apis = {
    getAllDeviceInfo: () => sleep(500).then(() => ({})),
    getRunningStatus: () => ({ currentStatus: 'START_PROCESS' }),
    // This never answers, so its limit has to end the wait. The cloud takes 500 ms and the limit
    // is 3000 ms, so the state is known after about 3500 ms, within the 5000 ms that the clock is
    // moved.
    getMotionDelayTimeData: () => new Promise(() => {}),
  };
  const ext = createFakeLaser(SabloMaxExt, { apis });
  ext.connector = { isMqttConnected: true, isCloudConnected: true } as never;
  // Not awaited, as it waits on the fake clock, which only moves in the next line.
  void ext.init({ apis: ext.apis!, connectIdentity: '', closeConnect() {} }, 'WIFI');
  await vi.advanceTimersByTimeAsync(5000);
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

it('what the machine reports while it is asked counts, not its older answer', async () => {
  const apis = {
    deviceInfo: () => ({ currentStatus: 'BEFORE_START' }),
    getConfigs: () => report('WORK_STOPED'),
  };
  const ext: SabloMaxExt = createFakeLaser(SabloMaxExt, { apis });
  // Defined after the laser whose `getConfigs` uses it. That works because `getConfigs` is first
  // called during `initDeviceInfo`, when the function exists.
  const report = (type: string): void =>
    ext.deviceCmdParsing({ data: { module: 'STATUS_CONTROLLER', type, info: { taskId: 'T1' } } });
  report('WORK_PREPARED');
  // While the questions are out, the stop is reported. The answer 'BEFORE_START' describes the
  // time before it and must not overwrite the cancelled state.
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.currentStatus).toBe('CANCEL_PROCESS');
});

it('a lid that was closed before the link was lost does not count as closed through the cloud', async () => {
  const ext = createFakeLaser(LR330Ext);
  ext.deviceInfo = { gapCheck: true, gapClose: true };
  ext.onDisconnect();
  ext.connected = true;
  // Only the cloud is left, and `getAddonStatus` then returns an empty record without asking.
  // Nothing can confirm the closed lid known from before, so focusing is refused as if it were
  // open.
  ext.connector = { isLocalConnected: false, isCloudConnected: true, isMqttConnected: true } as never;
  await ext.onConnected();
  ext.deviceInfo = { connected: true, currentStatus: 'IDLE' };
  await expect(ext.autoFocus()).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
});

it('what changes while the machine is asked for more stays changed', async () => {
  const apis = {
    getConfigs: () => ({ flameAlarm: true }),
    // Switches the alarm off while the other answers are still being gathered. The `true` from
    // `getConfigs` is older than this change and has to lose.
    getMotionDelayTimeData: () => ext.deviceSettings.updateDeviceConfigKV({ flameAlarm: false }),
    gapStatus: () => ({ gapClose: true }),
    // The questions about lid and key go out together and their answers are merged at the end. The
    // report of the opened lid falls in between, so it has to beat `gapClose: true`.
    machineLock: () => ext.deviceCmdParsing({ data: { level: 'notice', module: 'GAP', type: 'OPEN' } }),
  };
  const ext: SabloMaxExt = createFakeLaser(SabloMaxExt, { apis });
  await ext.initDeviceInfo();
  await ext.onConnected();
  expect(ext.deviceInfo).toMatchObject({ flameAlarm: false, gapClose: false });
});

// The same finished job blocks a reset on one model and not on the other, so the rule depends on
// the class as well as on the state. An empty state blocks nothing.
it.each([
  [SabloMaxExt, 'FINISH_PROCESS', undefined],
  [LR360Ext, 'FINISH_PROCESS', 'COMMON_BUSY'],
  [SabloMaxExt, '', undefined],
  [SabloMaxExt, 'SLEEP', 'COMMON_DEVICE_SLEEPING'],
  [SabloMaxExt, 'PAUSE_PROCESS', 'COMMON_BUSY'],
])('a %o in the state "%s" may be reset: %s', async (Laser, currentStatus, code) => {
  const resetFactory = vi.fn();
  const ext = createFakeLaser<SabloMaxExt>(Laser as never, { apis: { resetFactory } });
  ext.deviceInfo = { currentStatus: currentStatus as ReportedState };
  // Turns both outcomes into a value: `undefined` for success, the error otherwise. The code can
  // then be compared in one line for all rows.
  const failure = await ext.resetFactory().then(
    () => undefined,
    (error) => error,
  );
  expect(failure?.code).toBe(code);
  expect(resetFactory).toHaveBeenCalledTimes(code ? 0 : 1);
});

it('the machine takes its flame notice away even when the alarm on the page cannot be closed', () => {
  const displayControl = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, { apis: { displayControl } });
  // Fails before the machine is told. The call below must neither throw nor skip the command that
  // clears the notice.
  vi.spyOn(ext.deviceErrorManager, 'confirmFlame').mockImplementation(() => {
    throw new Error('gone');
  });
  ext.continueProcessingAfterFlame();
  expect(displayControl).toHaveBeenCalledWith({ data: { action: 'flameClear' } });
});

// Both answers count as a missing file: the first has no keys, and the second is text although the
// name ends in '.json'.
it.each([
  ['nothing', {}],
  ['a page of its server', '<html>404</html>'],
])('the phone keeps the calibration of the camera when the machine answers %s', async (_, answer) => {
  const writeData = vi.fn();
  const ext = createFakeLaser(SabloMaxExt, {
    apis: { downLoadConfig: async () => answer },
    deviceContext: { fileHelper: { exists: async () => true, writeData } },
  });
  // With `true`, the file that exists would end the download before the machine is asked, and
  // nothing would be checked.
  await ext.calibrationFiles.downLoadConfig(false);
  expect(writeData).not.toHaveBeenCalled();
});

it('a full phone keeps the calibration of the camera that it has', async () => {
  const removed: string[] = [];
  const ext = createFakeLaser(SabloMaxExt, {
    apis: { downLoadConfig: async () => ({ camera: 1 }) },
    deviceContext: {
      fileHelper: {
        writeData: () => Promise.reject(new Error('no space left')),
        removeSync: async (path: string) => removed.push(path),
      },
    },
  });
  await ext.calibrationFiles.downLoadConfig(false);
  // An unfinished part may be removed after the failed write. Only the finished '.json' files must
  // not be among the removed paths.
  expect(removed.filter((path) => path.endsWith('.json'))).toEqual([]);
});

it('a photo is corrected by the calibration that its camera has now, also when only the cloud reached it before', async () => {
  // Plays the phone's storage, from path to content, so that it shows which calibration lies at a
  // path at a given moment.
  const files = new Map([['/data/SabloMax/global_calib.json', 'that of its last camera']]);
  const corrected: unknown[] = [];
  const asked = new Set<unknown>();
  const ext = createFakeLaser(SabloMaxExt, {
    apis: {
      async downLoadConfig({ params }: DeviceRequest) {
        // The delay leaves time in which a photo that didn't wait for the renewal would be
        // corrected by the old file.
        await new Promise((answer) => setTimeout(answer, 20));
        // The first request for each file name fails and the second is answered, so the new file
        // only arrives if the machine is asked twice.
        if (asked.has(params?.filename)) return { camera: 'new' };
        asked.add(params?.filename);
        throw new Error('the first answer got lost');
      },
    },
    deviceContext: {
      appDataPath: '/data',
      fileHelper: {
        exists: async (path: string) => files.has(path),
        writeData: async (path: string, data: string) => void files.set(path, data),
        rename: async (from: string, to: string) => void files.set(to, files.get(from)!),
        removeSync: async (path: string) => files.delete(path),
        copyFileToNewFile: async () => undefined,
        resizeAndSaveImage: async () => undefined,
      },
      zqm: {
        async smartCardRecognitionCorrectImageSync(photo: { calibUrl: string; correctedImageUrl: string }) {
          // Reads the content at the moment of the correction, not at the end, when the file would
          // have been replaced in any case.
          corrected.push(files.get(photo.calibUrl));
          files.set(photo.correctedImageUrl, 'photo');
        },
      },
    },
  });
  vi.spyOn(ext.camera, 'takeSmartPaperPhoto').mockResolvedValue(new Blob());
  ext.deviceInfo = { localConnected: false, cloudConnected: true };
  ext.onConnectStatusChange(true, true);
  await ext.camera.onlyGetBgImg();
  expect(corrected).toEqual(['{"camera":"new"}']);
});

it('a user who turns to another laser sees its bed below the design, not that of the last one', async () => {
  vi.useFakeTimers();
  const ext = createFakeLaser(SabloMaxExt, { appContext: { isBackgroundDisplay: true } });
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const photograph = vi.spyOn(ext.camera, 'setBackGroundImg').mockResolvedValue(undefined);
  ext.connected = true;
  // Not awaited, because the flag is changed while this is running. Whether a backdrop is wanted
  // has to be settled at the start, as a later look would find `false` and take no photo.
  void ext.onActive();
  // The host removes the other machine's photo.
  Object.assign(ext.appContext, { isBackgroundDisplay: false });
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  expect(photograph).toHaveBeenCalledOnce();
});

it('the bed is photographed after a focus that is running when the user turns to the laser', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ext = createFakeLaser(SabloMaxExt, { appContext: { isBackgroundDisplay: true } });
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  const renew = vi.spyOn(ext.camera, 'renewBackdrop').mockResolvedValue();
  ext.deviceInfo = { connected: true, currentStatus: 'AUTOFOCUS' };
  ext.connected = true;
  void ext.onActive();
  await vi.advanceTimersByTimeAsync(5000);
  // Five seconds have passed and the focus is still running, so the photo has to depend on the
  // state and not on a fixed delay.
  expect(renew).not.toHaveBeenCalled();
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  await vi.advanceTimersByTimeAsync(5000);
  expect(renew).toHaveBeenCalledOnce();
});

it('a mended fault of a machine that was off for a moment refuses no job', async () => {
  const alarm = [{ level: 'error', module: 'MOTOR_DRIVER', type: 'ELEMENT_ABNORMAL' }];
  const ext = createFakeLaser(SabloMaxExt, { apis: { getError: () => ({ alarm }) } });
  ext.deviceInfo = { localConnected: false, cloudConnected: true };
  const before = { boardFan: true, uAxisAbnormality: true };
  ext.errorStatus = before;
  // The link to the machine itself comes back, as the first argument stands for the LAN and the
  // second for the cloud. The machine is then asked for its present faults.
  ext.onConnectStatusChange(true, true);
  // The old faults stay until the machine has answered.
  expect(ext.errorStatus).toEqual(before);
  // The answer names only the motor fault, so `uAxisAbnormality` stays and `boardFan` is gone: the
  // list is replaced, not added to.
  await vi.waitFor(() => expect(ext.errorStatus).toEqual({ uAxisAbnormality: true }));
});

it('a flame that it saw while the phone slept and left the LAN is told as soon as only the cloud reaches it', async () => {
  const alarm = [{ level: 'fatal', module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION' }];
  const ext = createFakeLaser(SabloMaxExt, { apis: { getError: () => ({ alarm }) } });
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  ext.flames.told = 0;
  ext.deviceInfo = { localConnected: true, cloudConnected: true };
  // The LAN is lost and the cloud stays. Losing the better link has to prompt the question about
  // errors too, and the flame may be raised just once.
  ext.onConnectStatusChange(false, true);
  await vi.waitFor(() => expect(raise).toHaveBeenCalledOnce());
});
