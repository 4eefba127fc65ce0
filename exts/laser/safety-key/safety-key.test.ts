/*
 * Runs the safety-key mode on a fake laser in a fake native page, so alerts and refusals leave
 * through `emitExtMsg`, where a spy catches them. `createKeyLaser` supplies a laser that supports
 * the key but has the mode off. A test then plays the machine by changing `deviceInfo` or the fake
 * `apis`, and looks at what was emitted, which error came back or whether a request went out.
 * Partial assignments to `deviceInfo` add up, so their order is the order of the reports.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { safetyKeySkus } from '../installation';

useFakePage({ isNative: true });

/**
 * The sku must be set before `checkSupportMD`, which derives the support from it. The emit spy is
 * mocked, so nothing is passed on.
 */
function createKeyLaser(apis: Record<string, () => unknown> = {}) {
  const ext = createFakeLaser(SabloMaxExt, { apis });
  ext.deviceInfo = { sku: safetyKeySkus.SabloMax[1] };
  ext.md.checkSupportMD();
  const emit = vi.spyOn(ext, 'emitExtMsg').mockReturnValue();
  return { ext, emit };
}

it('the open door is told once, until it closes again', () => {
  const { ext, emit } = createKeyLaser();
  ext.md.updateMode(true);
  ext.deviceInfo = { currentStatus: 'START_PROCESS', gapClose: undefined };
  // The first false follows an unknown state, so it is no opening. True then false is one: count
  // 1. The next undefined is skipped and the door still counts as open, so the false after it adds
  // nothing. The last undefined is skipped too, but after a true, so the final false is an opening
  // again: count 2.
  const told = [false, true, false, undefined, false, true, undefined, false].map((gapClose) => {
    ext.deviceInfo = { gapClose };
    return emit.mock.calls.length;
  });
  expect(told).toEqual([0, 0, 1, 1, 1, 1, 1, 2]);
  expect(emit).toHaveBeenLastCalledWith(
    'ext:md:safetyAlert',
    expect.objectContaining({ kind: 'safetyDoor' }),
  );
});

it.each<[string, MachineState, boolean]>([
  ['goes on', 'START_PROCESS', true],
  ['warms up for the next step', 'HEAT_STARTED', true],
  ['has paused', 'PAUSE_PROCESS', false],
])('behind the alert of the open door a laser that %s (%s) is warned of: %s', async (_, next, isTold) => {
  vi.useFakeTimers();
  // Runs after a failure too, so that later tests get real timers back.
  onTestFinished(() => void vi.useRealTimers());
  const { ext, emit } = createKeyLaser();
  ext.md.updateMode(true);
  ext.deviceInfo = { currentStatus: 'START_PROCESS', gapClose: true };
  ext.deviceInfo = { gapClose: false };
  ext.deviceInfo = { currentStatus: next };
  // The check starts 3000 ms after the alert and then asks for the state, so this leaves it ample
  // time.
  await vi.advanceTimersByTimeAsync(20_000);
  // The alert itself is emitted in all three cases, so the warning is told apart by its text.
  const told = emit.mock.calls.map(([, payload]) => JSON.stringify(payload));
  expect(told.some((text) => text.includes('not_stopped'))).toBe(isTold);
});

// The reason may come as an object or as JSON inside the error's message; both have to be
// understood.
it.each([
  [{ code: 409, data: { info: 'BUTTON' } }, 'LR_MD_KEY_NOT_DETECTED'],
  [{ message: '{"data":{"info":"LOCK"}}' }, 'LR_MD_DOOR_OPEN'],
])('a start that is refused with %o fails as %s and is told', async (refusal, code) => {
  const { ext, emit } = createKeyLaser({ mdStartPrint: () => Promise.reject(refusal) });
  await expect(ext.md.startProcess()).rejects.toMatchObject({ code });
  expect(emit).toHaveBeenCalledWith('ext:md:startError', { code });
});

it('a start that fails for any other reason fails with that reason', async () => {
  const lost = new Error('wsRequest timeout');
  const { ext, emit } = createKeyLaser({ mdStartPrint: () => Promise.reject(lost) });
  // The original error is kept as the cause. As it is no refusal, `onRefused` is skipped and
  // nothing is emitted.
  await expect(ext.md.startProcess()).rejects.toMatchObject({ cause: lost });
  await expect(ext.md.startProcessForBridge()).rejects.toMatchObject({ cause: lost });
  expect(emit).not.toHaveBeenCalled();
});

it.each<[DeviceInfo, object, string]>([
  [{}, { isCloudConnected: true, isLocalConnected: false }, 'COMMON_CLOUD_ONLY'],
  [{ currentStatus: 'AUTOFOCUS' }, { isLocalConnected: true }, 'LR_FOCUSING'],
])('a native start with %o and the link %o never reaches the laser', async (info, connector, code) => {
  const mdStartPrint = vi.fn();
  const { ext } = createKeyLaser({ mdStartPrint });
  ext.deviceInfo = info;
  ext.connector = connector as never;
  await expect(ext.md.startProcessForBridge()).rejects.toMatchObject({ code });
  expect(mdStartPrint).not.toHaveBeenCalled();
});

it.each<[string, (ext: SabloMaxExt) => Promise<unknown>]>([
  ['native', (ext) => ext.md.startProcessForBridge()],
  ["page's", (ext) => ext.startProcess((run) => run(), expect.unreachable)],
])('a %s start that is cancelled during its checks never reaches the laser', async (_, start) => {
  const send = vi.fn();
  // One mock serves both requests, as the two ways of starting may send different ones.
  const { ext } = createKeyLaser({ mdStartPrint: send, startPrint: send });
  ext.deviceInfo = { currentStatus: 'BEFORE_START' };
  // Withdraws the job in the midst of the checks, after the order has begun; the start must notice
  // this before it sends.
  vi.spyOn(ext.tasks, 'recall').mockImplementation(async () => ext.orders.withdraw('job'));
  await expect(start(ext)).rejects.toThrow('cancelled');
  expect(send).not.toHaveBeenCalled();
});

it('a native start is refused while another phone aligns the lights', async () => {
  const mdStartPrint = vi.fn();
  let secondOffsetFlag = true;
  const { ext } = createKeyLaser({ mdStartPrint, getConfigs: () => ({ secondOffsetFlag }) });
  await ext.ensureSecondOffsetFlag();
  // The laser has already learnt true, so the refusal shows that the start asks the machine anew.
  secondOffsetFlag = false;
  await expect(ext.md.startProcessForBridge()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(mdStartPrint).not.toHaveBeenCalled();
  // A half burnt job may go on.
  ext.deviceInfo = { currentStatus: 'PAUSE_PROCESS' };
  await ext.md.startProcessForBridge();
  expect(mdStartPrint).toHaveBeenCalled();
});

it('the mode changes only when the machine has taken it', async () => {
  const setConfigs = vi.fn().mockRejectedValueOnce({ code: 500 }).mockResolvedValue({});
  const { ext } = createKeyLaser({ setConfigs });
  await expect(ext.md.setMDModeCore(true)).rejects.toEqual({ code: 500 });
  // The failed request throws before `updateMode` is reached, so both the ref and the device info
  // stay untouched.
  expect([ext.md.supportAndEnable, ext.deviceInfo.mdMode]).toEqual([false, undefined]);
  await ext.md.setMDModeCore(true);
  expect([ext.md.supportAndEnable, ext.deviceInfo.mdMode]).toEqual([true, true]);
  expect(setConfigs).toHaveBeenLastCalledWith({ data: { kv: { mdMode: true } } });
});

it('a mode that another phone switches off right after our order is not shown as on', async () => {
  let answer = () => {};
  const setConfigs = () =>
    new Promise<void>((resolve) => {
      answer = resolve;
    });
  const { ext } = createKeyLaser({ setConfigs, getConfigs: () => ({ mdMode: false }) });
  const change = ext.md.setMDModeCore(true);
  // The other phone's report comes while our order is still unanswered. Our answer then sets the
  // mode to on, and only the differing report makes `syncMode` read the settings again.
  ext.updateDeviceInfo({ mdMode: false });
  // `setConfigs` must have been called by now, or this would run the empty function and the change
  // would never settle.
  answer();
  await change;
  // The settings are read again without being awaited, so the result may come after `change` has
  // settled.
  await vi.waitFor(() => expect([ext.md.supportAndEnable, ext.deviceInfo.mdMode]).toEqual([false, false]));
});

it('old firmware, which has no such mode, gets neither the setting nor a stop for a start', async () => {
  const apis = { setConfigs: vi.fn(), cancelPrint: vi.fn() };
  const { ext } = createKeyLaser();
  // Replaced as a whole, so that `mdStartPrint` is missing, by which `assertKnown` recognises old
  // firmware.
  ext.apis = apis as never;
  const refusal = { code: 'COMMON_OPERATION_FAIL' };
  await expect(ext.md.setMDModeCore(true)).rejects.toMatchObject(refusal);
  await expect(ext.md.startProcessForBridge()).rejects.toMatchObject(refusal);
  expect([apis.setConfigs.mock.calls, apis.cancelPrint.mock.calls]).toEqual([[], []]);
});

it.each<[DeviceInfo, string]>([
  [{ connected: false }, 'COMMON_DISCONNECTED'],
  [{ currentStatus: 'PAUSE_PROCESS' }, 'COMMON_BUSY'],
  [{ currentStatus: 'AUTOFOCUS' }, 'LR_FOCUSING'],
])('the mode stays with %o', async (info, code) => {
  const { ext } = createKeyLaser();
  // The link is a field of the laser itself, so the mere presence of the key in a row means
  // disconnected.
  ext.connected = !('connected' in info);
  ext.deviceInfo = info;
  await expect(ext.md.setMDModeCore(true)).rejects.toMatchObject({ code });
});

it('only the calibrations that engrave are closed to the user', () => {
  const { ext } = createKeyLaser();
  ext.md.updateMode(true);
  // A missing action counts as restricted; 'reset' passes without a look at the mode.
  const allowed = ['redBlue', 'focus', undefined, 'reset'].map((action) => ext.md.checkCanOperate(action));
  expect(allowed).toEqual([false, false, false, true]);
});

it('a mode that another phone has switched off keeps no second frame from its user', async () => {
  const { ext } = createKeyLaser({ getConfigs: () => ({ mdMode: false }) });
  ext.md.updateMode(true);
  expect(ext.md.blockWalkBorder()).toBe(true);
  // The first tap was blocked but began a fresh read of the settings. Once that has brought false,
  // a tap goes through.
  await vi.waitFor(() => expect(ext.md.blockWalkBorder()).toBe(false));
});

it('an emergency stop is shown by machines without the key too', () => {
  // Made without `createKeyLaser`, so the support was never switched on.
  const ext = createFakeLaser(SabloMaxExt);
  const emit = vi.spyOn(ext, 'emitExtMsg').mockReturnValue();
  ext.deviceCmdParsing({ data: { level: 'notice', module: 'EMERGENCY_STOP', type: 'PRESS_DOWN' } });
  expect(emit).toHaveBeenCalledWith('ext:md:safetyAlert', expect.objectContaining({ kind: 'emergencyStop' }));
});

it('an edition that is told as a number is none with the key', () => {
  const { ext } = createKeyLaser();
  // Zero is not nullish, so it becomes the text '0', which matches no edition; `startsWith` on the
  // bare number would throw. The support was true before, so this also shows that it is withdrawn.
  ext.deviceInfo = { sku: 0 as never };
  ext.md.checkSupportMD();
  expect(ext.md.supportMD.value).toBe(false);
});

it.each(['autoFocus', 'zCalibration'] as const)(
  'a phone that has slept while the mode was asked for begins no %s',
  async (name) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { ext } = createKeyLaser({ getConfigs: async () => sleepPhone(45) });
    const begin = vi.spyOn(ext.runs, 'begin');
    // The expectation is attached before the timers run, so the rejection finds a handler when it
    // comes.
    const run = expect(ext.camera[name]()).rejects.toThrow('asleep');
    await vi.runAllTimersAsync();
    await run;
    expect(begin).not.toHaveBeenCalled();
  },
);
