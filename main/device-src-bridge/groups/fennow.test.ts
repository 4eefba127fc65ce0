/*
 * Runs the endpoints of both fennow tables against fake machines, calling their handlers directly
 * instead of going through the bridge. A test first installs a machine with `load`, giving it just
 * the methods it needs, and then uses `call`, which parses the payload and runs the handler as a
 * real request would. Pushes to the native side are replaced by a spy, so tests can check whether
 * one was sent.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';

// The getters are module state, so these tests load the module anew.
vi.resetModules();
/**
 * Imported after the reset, like the endpoint modules, so they all share one instance. Otherwise
 * `load` would set the getter of a module that the endpoints don't read.
 */
const access = await import('@/main/device-src-bridge/core/device-access');
const needReset = await import('../core/need-reset');
const { fennowMaxEndpoints } = await import('./fennow');
const { fennowCalibrationEndpoints } = await import('./fennow-calibration');
const push = vi.spyOn(needReset, 'pushNeedReset').mockResolvedValue();
vi.spyOn(console, 'log').mockReturnValue();

/**
 * What the fake machine resolves. A key that isn't listed, such as 'forceUpdate', gives undefined,
 * and one case below depends on that.
 */
const codes: Record<string, string> = {
  idle: 'COMMON_BUSY',
  needResetHoming: 'FENNOWM_NEED_RESET',
  isNeedSmokingFan: 'FENNOWM_SMOKING_FAN',
  'device.fennowmini.out_of_max_range': 'FENNOWM_MEASURE_OUT_OF_MAX_RANGE',
};

/**
 * `ext` is spread last, so a test can replace the defaults too. The machine stays installed until
 * the next `load`.
 */
function load(ext: object): void {
  const deviceInfo = { resetInterruptReason: 'device.fennowmini.close_gap' };
  const current = { id: 'FennowMax', deviceInfo, resolveCheckCode: (key: string) => codes[key], ...ext };
  access.setExtGetter(() => current as unknown as Ext);
}
/**
 * Takes the url without its prefix and searches both tables. A throw from `parse` becomes a
 * rejection, because the function is async.
 */
const call = async (url: string, payload?: unknown) => {
  const endpoint = [...fennowMaxEndpoints, ...fennowCalibrationEndpoints].find(
    (known) => known.url === `fennowm/${url}`,
  )!;
  return (await endpoint.handler(endpoint.request.parse(payload)))?.data;
};
const failing = (error: unknown) => async () => {
  throw error;
};

// Forgets the recorded calls but keeps the spy in place; without it, a push from one test could
// fail another's `not.toHaveBeenCalled`.
beforeEach(() => push.mockClear());

// Covers three forms of refusal: an object with a known key, a bare string, and an object whose
// key has no code, which keeps its original -1.
test.each([
  ['a check', { code: -1, key: 'idle', message: 'busy' }, { code: 'COMMON_BUSY', message: 'busy' }],
  [
    'a measuring',
    'device.fennowmini.out_of_max_range',
    { code: 'FENNOWM_MEASURE_OUT_OF_MAX_RANGE', message: 'FENNOWM_MEASURE_OUT_OF_MAX_RANGE' },
  ],
  ['a check without a code', { code: -1, key: 'forceUpdate' }, { code: -1, key: 'forceUpdate' }],
])('%s that refuses keeps its code', async (_, thrown, failure) => {
  load({ measure: failing(thrown) });
  await expect(call('measure', { x: 1, y: 2 })).rejects.toMatchObject(failure);
  expect(push).not.toHaveBeenCalled();
});

test('the native side is told that homing is needed', async () => {
  load({ resetHome: failing({ code: -1, key: 'needResetHoming', message: '' }) });
  await expect(call('resetHome')).rejects.toMatchObject({ code: 'FENNOWM_NEED_RESET' });
  expect(push).toHaveBeenCalledWith({ resetInterrupt: true, reason: 'device.fennowmini.close_gap' });
});

test('a paused job is asked for its checks, and a pause fails with them', async () => {
  // Refuses through the callback and then resolves normally. The check returns that as data,
  // whereas the pause turns it into an error.
  const refuse = async (_: unknown, onFail: (key: string) => void) => onFail('isNeedSmokingFan');
  load({ restartProcessing: refuse, pauseProcessing: refuse });
  expect(await call('checkRestartProcessing')).toEqual({
    success: false,
    failedKey: 'isNeedSmokingFan',
    code: 'FENNOWM_SMOKING_FAN',
  });
  await expect(call('pauseProcessing')).rejects.toMatchObject({
    code: 'FENNOWM_SMOKING_FAN',
    message: 'fennowm/pauseProcessing 前置校验失败: isNeedSmokingFan',
  });
});

test('a second update is refused by its name', async () => {
  const startFirmwareUpdate = failing({ code: 2, message: 'Failed to start upgrade' });
  load({ checkBeforeStartFirmwareUpdate: async () => undefined, startFirmwareUpdate });
  await expect(call('startFirmwareUpdate')).rejects.toMatchObject({ code: 'FIRMWARE_ALREADY_UPGRADING' });
});

test('the values that align a photo are returned without the machine, too', async () => {
  // `getConfigs` fails on every attempt here, so asking twice doesn't help and the value ends as
  // null.
  load({ apis: { getConfigs: failing(new Error('gone')) }, getLaserCalibStatus: async () => undefined });
  expect(await call('getPhotoAlignParams')).toEqual({
    photoCalibrationValue: null,
    focalLen: null,
    laserCalibrated: null,
  });
  const photoCalibrationValue = '1,1;9,1;1,9;9,9';
  // Just the first attempt fails, so the value arrives only if the endpoint asks again.
  const getConfigs = vi.fn(async () => ({ photoCalibrationValue })).mockRejectedValueOnce(new Error('lost'));
  load({ apis: { getConfigs } });
  expect(await call('getPhotoAlignParams')).toMatchObject({ photoCalibrationValue });
  // Without a canvas the form keeps nothing.
  load({ dataSource: { currentModeData: {} }, focusedHeight: 3 });
  expect(await call('getPhotoAlignParams')).toMatchObject({ focalLen: 3 });
  // Y is missing, and half a position counts as none.
  load({ apis: { getHeadPosition: async () => ({ X: 1 }) } });
  await expect(call('getHeadPosition')).rejects.toThrow('device returned no position');
});

test.each([
  ['setFlameAlarm', 2],
  ['setFlameAlarm', 4],
  ['setPurifierSpeed', 0],
  ['setFillLight', 101],
])('%s refuses the value %i', async (url, value) => {
  load({});
  await expect(call(url, { value })).rejects.toThrow();
});
