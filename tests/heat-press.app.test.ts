/*
 * Drives a simulated heat press through the calls of the native screens and compares three views
 * of it: the answers, the messages pushed to the screens, and the state of the press itself.
 * `call` gives what an answer carries, `ask` the answer with its code, which suits the requests
 * that may be refused. The tests share one page and one press and run in order, so each has to end
 * with the press reachable and idle.
 */
import { expect, test } from 'vitest';
import { sleep } from '@/common/timing';
import { startNativeScreens } from './harness/native-screens';

const { cloud, page, errors, machineOf, ask, call, pushes } = await startNativeScreens();

const press = machineOf('EW550SIM0010');

/**
 * Connects with the entry that the scan has delivered. Just the newest list is searched, so an
 * older one that showed the press online doesn't count; before the first list arrives the result
 * is undefined and the poll goes on.
 */
async function connectPress(): Promise<void> {
  await call('scanDevice');
  const findPress = () =>
    (pushes('onlineDeviceList').at(-1) as unknown as Record<string, unknown>[] | undefined)?.find(
      ({ sn, isOnline }) => sn === press.model.sn && isOnline,
    );
  await expect.poll(findPress).toBeDefined();
  await call('connectExt', { deviceItem: findPress() });
}

/**
 * Repeats the start until it is accepted, so a refusal on the way doesn't fail the test. The
 * manual mode keeps the calibration running, which gives a sign-out something to end.
 */
async function beginCalibration(): Promise<void> {
  const isCalibrating = async () =>
    (await ask('ew/startVacuumCalibration', { mode: 'manual' })).code === 'SUCCESS';
  await expect.poll(isCalibrating).toBe(true);
}

test('the native screens save a material with a Chinese name, calibrate and update the press', async () => {
  await connectPress();
  const isConnected = () => pushes('currentDeviceConnected').at(-1);
  await expect.poll(isConnected).toBe(true);
  expect(await call('ew/getFontCapability')).toMatchObject({ supported: true, firmwareVersion: '1.0.12' });

  const material = [{ index: 11, id: 'cup', name: '咖啡杯', source: 0, Temp: 180, Press: 60, Time: 40 }];
  await call('ew/setSelectAndConfig', { type: 'hotpress', select: 11, material });
  // The whole list is compared, so a stage that is missing, repeated or out of order fails here.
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
  // An array with one object also demands that there is exactly one result. The wait for a length
  // of 2 further down builds on that.
  await expect.poll(() => pushes('vacuumCalibrationResult')).toMatchObject([{ data: 0, distance: 4.2 }]);
  const isIdle = async () => (await ask('ew/ensureIdle')).code === 'SUCCESS';
  await expect.poll(isIdle).toBe(true);

  await call('ew/startVacuumCalibration', { mode: 'manual' });
  expect(await ask('updateFirmware', { updateInfo: { files: [{ url: 'any' }] } })).toMatchObject({
    code: 'COMMON_BUSY',
  });
  // Losing the cloud must end the calibration with a result of its own: `data` is 1 and has a
  // reason, where the completed run above gave 0.
  press.setSwitches({ cloud: false });
  await expect.poll(() => pushes('vacuumCalibrationResult').length).toBe(2);
  expect(pushes('vacuumCalibrationResult').at(-1)).toMatchObject({ data: 1, reason: 'workStatus_error' });
  await expect.poll(isConnected).toBe(false);
  press.setSwitches({ cloud: true });
  await expect.poll(isConnected).toBe(true);
  // The cancellation is sent only after the press is connected again, as it couldn't arrive
  // before.
  await call('ew/cancelVacuumCalibration');
  await expect.poll(isIdle).toBe(true);

  press.setSwitches({ newFirmware: true });
  const updateInfo = await call('checkFirmwareHasUpdate');
  await call('ew/updateFirmware', { updateInfo });
  // The first update call returns while the update is still running, so a second one is refused,
  // and the end shows only in the pushes.
  expect(await ask('ew/updateFirmware', { updateInfo })).toMatchObject({
    code: 'FIRMWARE_ALREADY_UPGRADING',
  });
  const progress = () => pushes('firmwareUpdate').at(-1);
  await expect.poll(progress).toMatchObject({ status: 'success', progress: 100 });
  await expect.poll(() => call('deviceInfo')).toMatchObject({ version: '1.0.13' });
  expect(errors).toEqual([]);
});

test('a press that is lost while it heats is not shown as idle', async () => {
  const isConnected = () => pushes('currentDeviceConnected').at(-1);
  // This is the status as the app reports it, not the press, so it can still be read while the
  // link is down.
  const state = async () => (await call<{ status?: unknown }>('deviceInfo')).status;
  await connectPress();
  press.setSwitches({ pressing: true } as object);
  await expect.poll(state).toEqual({ workStatus: 'P_WORKING' });
  press.setSwitches({ cloud: false });
  await expect.poll(isConnected).toBe(false);
  // By then the app has tried to find it again.
  await sleep(1500);
  expect(await state()).toEqual({ workStatus: 'P_WORKING' });
  // The press may never come back, so the user has to be able to remove it anyway.
  await call('ew/ensureIdle');
  press.setSwitches({ cloud: true, pressing: false } as object);
  await expect.poll(isConnected).toBe(true);
  await expect.poll(state).toEqual({ workStatus: 'P_IDLE' });
});

test("signing out ends the user's calibration, though only the cloud reaches the press", async () => {
  await beginCalibration();
  // The sign-out doesn't wait for a slow answer.
  press.setSwitches({ answerDelay: 500 });
  // Both statements run in one evaluation: the token is read as soon as `logout()` returns, long
  // before an answer delayed by 500 ms could arrive.
  expect(await page.evaluate('_userManager.logout(); _userManager.token')).toBe('');
  // The press itself is read here, which proves that the order to stop has reached it.
  await expect.poll(() => press.ways.status!()).toEqual({ workStatus: 'P_IDLE' });
  await expect.poll(() => page.evaluate('mqttClient.mqttConnected')).toBe(false);
});

test('the next user gets no reports from the machines of the last one, whose calibration still ends', async () => {
  // Builds a script as text. The simulated cloud issues the token while the string is built, and
  // the page takes it over when the string is evaluated.
  const signIn = (at: number) => `_userManager.updateUToken('${cloud.state.signIn(cloud.state.users[at]!)}')`;
  await page.evaluate(signIn(0));
  await expect.poll(() => page.evaluate('mqttClient.mqttConnected')).toBe(true);
  await connectPress();
  await beginCalibration();
  // Reads the connection twice without a pause between. After the sign-out it is still open, as
  // the calibration has yet to be ended through it; after the next sign-in it is closed at once.
  // Hence `[true, false]`, in the order of events.
  const isHeard = `_userManager.logout(); const isHeard = [mqttClient.mqttConnected];
    ${signIn(1)}; isHeard.concat(mqttClient.mqttConnected)`;
  expect(await page.evaluate(isHeard)).toEqual([true, false]);
  await expect.poll(() => press.ways.status!()).toEqual({ workStatus: 'P_IDLE' });
  await expect.poll(() => page.evaluate('mqttClient.mqttConnected')).toBe(true);
});
