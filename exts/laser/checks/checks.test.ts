/*
 * Runs the device and data checks against fake lasers and looks at which key or code refuses, and
 * at what still reaches the machine. The tests set the state that a machine would have told of,
 * then call an action of the laser or run a stub behind the guard. Several of them rest on the
 * order of the keys in the action's list.
 */
import { expect, it, vi } from 'vitest';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { getCheckKeysByMethod } from '@/ext-framework/core/checks/guard';
import { LR330Ext } from '../../LR330/lr330-ext';
import { Lr390Ext } from '../../LR390/lr390-ext';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { withDataChecks, withDeviceChecks } from './guard';

useFakePage({ isNative: true });

const rotary = (type: string) => ({
  canvasId: 'c',
  data: { c: { data: { rotaryAttachmentType: type } } },
  currentDeviceData: { mode: 'LASER_CYLINDER', data: {} },
});

it.each<[string, LaserInfo, object | undefined]>([
  ['an idle machine', { gapCheck: true, gapClose: true }, undefined],
  ['an open lid that counts', { gapCheck: true, gapClose: false }, { code: 'LR_GAP_OPEN' }],
  ['one by old firmware', { gapCheck: 1 as never, gapClose: false }, { code: 'LR_GAP_OPEN' }],
  ['an open lid that does not', { gapCheck: false, gapClose: false }, undefined],
  ['the key taken out', { UsbKeyLockStatus: false }, { code: 'COMMON_NO_KEY_LOCK' }],
])('a job goes on with %s: %o', async (_, info, failure) => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = info;
  // The catch turns a refusal into a value, so that both kinds of row can await the same outcome.
  const outcome = ext.checkProcessing().catch((error) => error);
  if (failure) {
    const { code } = failure as { code: string };
    expect(await outcome).toEqual({ code, message: `device check failed: ${code}` });
  } else expect(await outcome).toBeUndefined();
});

it.each<[string, LaserInfo, string, LaserInfo]>([
  ['has not told of its lid yet', { gapCheck: true, gapClose: false }, 'gapStatus', { gapClose: true }],
  ['has got its key back unheard', { UsbKeyLockStatus: false }, 'machineLock', { UsbKeyLockStatus: true }],
])('a machine that %s is asked ahead of a refusal', async (_, known, question, answer) => {
  // The known state alone would refuse, as the table above shows. The fresh answer lets the job go
  // on, and it has to end up in the device info.
  const ext = createFakeLaser(SabloMaxExt, { apis: { [question]: () => answer } });
  ext.deviceInfo = known;
  await ext.checkProcessing();
  expect(ext.deviceInfo).toMatchObject(answer);
});

it('what is broken is told to who starts a job, also on another machine than the current one', async () => {
  const ext = createFakeLaser(SabloMaxExt, { appContext: { instanceId: 'another' } });
  // The fan is the last key of the start list, so the ones before it have to pass.
  ext.errorStatus.boardFan = true;
  const show = vi.spyOn(ext.deviceErrorManager, 'insertDeviceError').mockReturnValue();
  const started = withDeviceChecks('startProcess').run(ext, () => 'started');
  await expect(started).rejects.toMatchObject({ key: 'boardFan' });
  expect(show).toHaveBeenCalledWith(expect.objectContaining({ code: 'BOARD_FAN' }));
});

it('the safety key stands in for the lock, and forbids to fire without a job', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = { UsbKeyLockStatus: false };
  ext.md.updateSupport(true);
  ext.md.updateMode(true);
  // The missing lock would refuse here if the safety key did not count. The list of this action
  // has the lock but not mdMode.
  await ext.checkProcessing();
  // Focusing has mdMode ahead of the lock in its list, so here the mode itself refuses.
  const focus = withDeviceChecks('autoFocus').run(ext, () => 'focused');
  await expect(focus).rejects.toMatchObject({ code: 'LR_MD_ENABLED' });
});

it('measures no new zero through the cloud alone: its light would stand still there, and no photo come', async () => {
  const controlLaserHead = vi.fn();
  const ext = createFakeLaser(Lr390Ext, { apis: { controlLaserHead } });
  ext.connector = { isCloudConnected: true, isLocalConnected: false } as never;
  await expect(ext.zCalibration()).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  // The refusal has to come ahead of any order to the head, not after it.
  expect(controlLaserHead).not.toHaveBeenCalled();
});

it.each<[string, (ext: SabloMaxExt) => Promise<unknown>, (ext: SabloMaxExt) => unknown]>([
  ['A focus that is stopped', ({ camera }) => camera.autoFocus(), ({ control }) => control.stopZ()],
  ['A focus that is left', ({ camera }) => camera.autoFocus(), (ext) => ext.endFrameAndRuns()],
  ['A new zero that is left', (ext) => ext.zCalibration(), (ext) => ext.endFrameAndRuns()],
  [
    'The way to the marks',
    ({ redBlueCalibration }) => redBlueCalibration.resetToReady(),
    ({ redBlueCalibration }) => redBlueCalibration.abandon(),
  ],
  [
    'A pattern of heights',
    ({ focusCalibration }) => focusCalibration.uploadFocusGcode(50, 20, 3),
    ({ focusCalibration }) => focusCalibration.cancel(),
  ],
])('%s while the machine is asked for its safety key does not begin', async (_, begin, cancel) => {
  const orders: unknown[] = [];
  const order = (request?: unknown) => void orders.push(request);
  const apis = { modeSwitch: order, camera: order, setUserConfigs: order, uploadGcode: order };
  const ext = createFakeLaser(SabloMaxExt, { apis });
  ext.md.updateSupport(true);
  // Cancels while the operation still waits for this answer. Only the first call is replaced.
  vi.spyOn(ext, 'renewSettings').mockImplementationOnce(async () => {
    await cancel(ext);
    // Cancelling may send orders of its own. They are emptied out of the same array that the fake
    // calls push to, so that whatever is left was sent by the operation after its end.
    orders.length = 0;
  });
  // Read as a pattern, so either of the two codes will do.
  const code = expect.stringMatching('OPERATION_FAIL|FOCUS_INTERRUPT');
  await expect(begin(ext)).rejects.toMatchObject({ code });
  expect(orders).toEqual([]);
});

it('an alarm of the machine refuses with the alarm itself', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  const raise = vi.spyOn(ext, 'onReceiveError').mockReturnValue();
  ext.errorStatus.zAxisAbnormality = true;
  const focus = withDeviceChecks('autoFocus').run(ext, () => 'focused');
  // The alarm's own code goes to the error handler, so the refusal carries just -1 and an empty
  // message besides the key.
  await expect(focus).rejects.toEqual({ code: -1, message: '', key: 'zAxisAbnormality' });
  expect(raise.mock.lastCall?.[0].code).toBe('MOTOR_DRIVER');
});

it('a caller may pass over checks, for its own call only', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = { currentStatus: 'AUTOFOCUS' };
  const frame = (options?: object) =>
    withDeviceChecks('startWalkBorder').run(ext, (_options) => 'framing', options);
  expect(await frame({ ignoreKeys: ['focus'] })).toBe('framing');
  // The same state refuses again without the option, so the skipped key did not stay skipped.
  await expect(frame()).rejects.toMatchObject({ code: 'LR_FOCUSING' });
});

it('a soft check names what refuses', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  const [onPass, onFail] = [vi.fn(), vi.fn()];
  // Unlike the guard, this one resolves with the failure and doesn't reject, so a caller has to
  // look at the result or pass a second callback.
  expect(await ext.checkDeviceIdle(onPass, onFail)).toEqual({
    code: -1,
    message: 'isWorking检测失败',
    key: 'isWorking',
    noNeedNativeToast: false,
  });
  expect(onPass).not.toHaveBeenCalled();
  expect(onFail).toHaveBeenCalledWith('isWorking');
});

it.each([
  [3 * 1024 ** 3 - 1, true],
  [3 * 1024 ** 3, false],
])('a job of %i bytes may be sent: %s', async (size, isSmall) => {
  const fileHelper = { statFile: async () => ({ size }) };
  const ext = createFakeLaser(SabloMaxExt, { deviceContext: { fileHelper } });
  vi.spyOn(ext.programs, 'find').mockResolvedValue('task/gcode.txt');
  const { check } = ext.checker.device.rules.checkSize!;
  // A rule's check answers true when it refuses, hence the negation. The limit itself is refused:
  // 3221225471 bytes pass and 3221225472 do not.
  expect(await check(ext, [])).toBe(!isSmall);
});

it('a machine with a closed lid looks at it before its head moves', () => {
  // Third, after connect and mdMode, and ahead of the checks of what the machine is doing.
  expect(getCheckKeysByMethod(createFakeLaser(LR330Ext), 'autoFocus')[2]).toBe('gapClose');
  expect(getCheckKeysByMethod(createFakeLaser(SabloMaxExt), 'autoFocus')).not.toContain('gapClose');
});

it.each([
  ['roller', ['forceUpdate', 'elementCount', 'boundary', 'paramsHasSet']],
  ['catch', ['forceUpdate', 'elementCount', 'boundary', 'uMultiple', 'paramsHasSet']],
])('a job on the %s is checked by %j', async (attachment, keys) => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.dataSource = rotary(attachment) as never;
  // A piece on the roller needs no perimeter of its own, so uMultiple is asked for with the catch
  // alone.
  expect(ext.checker.data.configs.process.keys(ext)).toEqual(keys);
  // The job has no elements, so it passes forceUpdate and stops at elementCount, the second key.
  const empty = withDataChecks('exportGcode').run(ext, () => 'exported');
  await expect(empty).rejects.toMatchObject({ key: 'elementCount' });
});
