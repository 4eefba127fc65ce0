import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { errors, machineOf, ask, call, pushes } = await startNativeScreens();

const press = machineOf('EW550SIM0010');

test('the native screens save a material with a Chinese name, calibrate and update the press', async () => {
  await call('scanDevice');
  const findPress = () =>
    (pushes('onlineDeviceList').at(-1) as unknown as Record<string, unknown>[] | undefined)?.find(
      ({ sn, isOnline }) => sn === press.model.sn && isOnline,
    );
  await expect.poll(findPress).toBeDefined();
  await call('connectExt', { deviceItem: findPress() });
  const isConnected = () => pushes('currentDeviceConnected').at(-1);
  await expect.poll(isConnected).toBe(true);
  expect(await call('ew/getFontCapability')).toMatchObject({ supported: true, firmwareVersion: '1.0.12' });

  const material = [{ index: 11, id: 'cup', name: '咖啡杯', source: 0, Temp: 180, Press: 60, Time: 40 }];
  await call('ew/setSelectAndConfig', { type: 'hotpress', select: 11, material });
  expect(pushes('ewFontProgress').map(({ stage }) => stage)).toEqual([
    'PLANNING',
    'BUILDING',
    'PUSHING',
    'WAITING_DEVICE',
    'WRITING',
    'VERIFYING',
  ]);
  const saved = (press.configs.hotpress as { material: { name: string }[] }).material;
  expect(saved.map(({ name }) => name)).toContain('咖啡杯');
  expect(await call('ew/charsNeedingSupplement', { text: '咖啡杯' })).toEqual({ chars: ['咖', '啡'] });

  await call('ew/startVacuumCalibration', { mode: 'auto' });
  await expect.poll(() => pushes('vacuumCalibrationResult')).toMatchObject([{ data: 0, distance: 4.2 }]);
  const isIdle = async () => (await ask('ew/ensureIdle')).code === 'SUCCESS';
  await expect.poll(isIdle).toBe(true);

  await call('ew/startVacuumCalibration', { mode: 'manual' });
  expect(await ask('updateFirmware', { updateInfo: { files: [{ url: 'any' }] } })).toMatchObject({
    code: 'COMMON_BUSY',
  });
  press.setSwitches({ cloud: false });
  await expect.poll(() => pushes('vacuumCalibrationResult').length).toBe(2);
  expect(pushes('vacuumCalibrationResult').at(-1)).toMatchObject({ data: 1, reason: 'workStatus_error' });
  await expect.poll(isConnected).toBe(false);
  press.setSwitches({ cloud: true });
  await expect.poll(isConnected).toBe(true);
  await call('ew/cancelVacuumCalibration');
  await expect.poll(isIdle).toBe(true);

  press.setSwitches({ newFirmware: true });
  const updateInfo = await call('checkFirmwareHasUpdate');
  await call('ew/updateFirmware', { updateInfo });
  expect(await ask('ew/updateFirmware', { updateInfo })).toMatchObject({
    code: 'FIRMWARE_ALREADY_UPGRADING',
  });
  const progress = () => pushes('firmwareUpdate').at(-1);
  await expect.poll(progress).toMatchObject({ status: 'success', progress: 100 });
  await expect.poll(() => call('deviceInfo')).toMatchObject({ version: '1.0.13' });
  expect(errors).toEqual([]);
});
