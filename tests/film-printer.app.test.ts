/*
 * Looks after film printers through the calls of the native screens: reading and changing
 * settings, cleaning, calibrating, losing the LAN, renaming and updating. A second test then cuts
 * a printer's power twice in quick succession. All tests share one page, at up to 20 times normal
 * speed, and the same machines, so switches and settings changed in one are still there in the
 * next.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { errors, machineOf, ask, call, lastPush, connect } = await startNativeScreens({ speed: 20 });

afterEach(() => expect(errors).toEqual([]));

const info = () => call<Record<string, unknown>>('deviceInfo');

test.each(['PV210SIM0030', 'PV230SIM0031'])('the native screens look after %s', async (sn) => {
  const printer = machineOf(sn);
  printer.firmware.times = { burn: 300, restart: 300 };
  printer.times.job = 10_000;
  await connect(sn);
  // The heater's number may come later than the rest, so it is awaited before the whole answer is
  // checked once.
  await expect.poll(async () => (await info()).heaterSn).toBe('R-1029');
  expect(await info()).toMatchObject({ snCode: sn, curStatus: 'P_IDLE', inkVolume: { C: 80 }, temp: 24 });

  expect(await call('pv/getDeviceConfig', { kv: 'colorHeadSN' })).toEqual({ colorHeadSN: 'C-20411' });
  await call('pv/setDeviceConfig', { kv: { autoKnifeCut: false } });
  expect(printer.configs.autoKnifeCut).toBe(false);
  // The cleaning lasts so long that even a busy computer asks for the calibration before its end.
  printer.times.job = 50_000;
  expect(await call('pv/cleanPrintHead', { action: 'powerful', head: 2 })).toMatchObject({ success: true });
  expect(await ask('pv/startAutoCalibration')).toMatchObject({ code: 'COMMON_BUSY', msg: 'Cleaning' });
  // Refused as unavailable rather than as busy, although the cleaning is still running.
  expect(await ask('pv/deviceCtrlHomeAll')).toMatchObject({ code: 'METHOD_NOT_AVAILABLE' });
  // The calibration below would be refused as busy until the cleaning has ended.
  await expect.poll(async () => (await info()).cleaningState).toMatchObject({ status: 'idle' });
  printer.times.job = 10_000;

  await call('pv/startAutoCalibration');
  // The start call doesn't carry the result, which comes as a push. In the second run the last
  // push may still be that of the first printer; the serial number in `instanceId` keeps it from
  // passing.
  await expect
    .poll(() => lastPush('calibrationResult'), { timeout: 30_000 })
    .toMatchObject({ result: 'success', instanceId: expect.stringContaining(sn) });

  // Without its cable it goes on through the cloud.
  printer.setSwitches({ lan: false });
  // The refusal with COMMON_CLOUD_ONLY depends on the app having noticed the loss, not just on the
  // switch.
  await expect.poll(async () => (await info()).localConnected, { timeout: 30_000 }).toBe(false);
  expect(await call('pv/hasDeviceProcessingTask')).toBe(false);
  expect(await ask('pv/startAutoCalibration')).toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  printer.setSwitches({ HEATER_FILM_JAMMED: true } as object);
  // The LAN is still off, so the alarm has to come another way. The expected code is the start of
  // the serial number: PV210SIM0030 gives PV210.
  await expect
    .poll(() => lastPush('deviceAlarm'))
    .toMatchObject({ deviceCode: sn.slice(0, 5), level: 'error' });
  printer.setSwitches({ lan: true });
  await expect.poll(async () => (await info()).localConnected, { timeout: 30_000 }).toBe(true);

  await call('setDeviceName', { name: 'Shirts' });
  await expect.poll(info).toMatchObject({ name: 'Shirts', snCode: sn });

  const { accessories } = printer;
  accessories.times.burn = 1000;
  const [purifier] = await call<{ id: string }[]>('searchAccessory');
  await call('connectAccessory', { macAddress: purifier!.id });
  printer.setSwitches({ newAccessoryFirmware: true });
  expect(await call('checkAccessoryFirmwareHasUpdate')).toMatchObject({ shouldUpdate: true });
  await call('startAccessoryFirmwareUpdate');
  await expect
    .poll(() => call('getAccessoryFirmwareUpdateStatus'), { timeout: 30_000 })
    .toMatchObject({ step: 'success' });

  printer.setSwitches({ newFirmware: true });
  const old = printer.firmware.version;
  await call('pv/startFirmwareUpdate');
  await expect
    .poll(async () => (await info()).fmUpdateStatus, { timeout: 60_000 })
    .toMatchObject({ step: 'success' });
  // Compared with the version read before the start, so a reported success without a changed
  // version fails.
  expect(printer.firmware.version).not.toBe(old);
});

test('the native screens keep the list of its prints when the printer is lost twice in a row', async () => {
  const sn = 'PV210SIM0030';
  const printer = machineOf(sn);
  await connect(sn);
  const listed = { devices: expect.arrayContaining([expect.objectContaining({ snCode: sn })]) };
  await expect.poll(() => lastPush('processingTaskList')).toMatchObject(listed);
  // Off, on, off, on: the second loss follows about 5 ms after the printer is ready again.
  for (const power of [false, true, false, true]) {
    printer.setSwitches({ power });
    await printer.ready;
    await sleep(5);
  }
  // By then both losses have been noticed.
  await sleep(1500);
  // Without the pause above, a `true` pushed before the losses could satisfy this at once.
  await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);
  await expect.poll(() => lastPush('processingTaskList')).toMatchObject(listed);
});
