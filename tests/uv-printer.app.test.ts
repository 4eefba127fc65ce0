/*
 * Drives one simulated UV printer through the native screens: a firmware update, a print by
 * another phone, an opened lid, and then the loss of the local network. The steps build on each
 * other, because the printer keeps its state between them. Most checks poll, as a switch turned on
 * the printer shows in the app only after a while.
 */
import { afterEach, expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { errors, machineOf, ask, call, pushes, connect } = await startNativeScreens({ speed: 10 });

const SN = 'PV220SIM0022';

const printer = machineOf(SN);
printer.firmware.times = { burn: 300, restart: 300 };

afterEach(() => expect(errors).toEqual([]));

const info = () => call<Record<string, unknown>>('deviceInfo');
const turn = (switches: object) => printer.setSwitches(switches);

test('the native screens look after the UV printer, by the LAN and through the cloud', async () => {
  await connect(SN);
  await expect.poll(info).toMatchObject({ snCode: SN, currentDeviceMode: 'Idle', sku: 2, pallet: 1 });
  expect(await call('pv/getDeviceConfig', { kv: 'guideStep' })).toEqual({ guideStep: 6 });

  turn({ newFirmware: true });
  // The version is read before the update begins, as the printer object itself changes and would
  // afterwards give only the new one.
  const { version: old } = printer.firmware;
  await call('pv/startFirmwareUpdate');
  await expect.poll(info, { timeout: 60_000 }).toMatchObject({ fmUpdateStatus: { step: 'success' } });
  expect((await info()).version).toBe(printer.firmware.version);
  expect(printer.firmware.version).not.toBe(old);
  await expect.poll(async () => (await info()).currentDeviceMode).toBe('Idle');

  turn({ otherPhonePrints: true });
  await expect.poll(async () => (await info()).currentStatus).toBe('START_PROCESS');
  // The refusal depends on the foreign print still running, so this comes before the lid pauses
  // it.
  expect(await ask('pv/resetFactory')).toMatchObject({ code: 'COMMON_BUSY', msg: 'Printing in Progress' });
  turn({ lidOpen: true });
  await expect.poll(info).toMatchObject({ lid: true, currentStatus: 'PAUSE_PROCESS' });

  // Without its cable it goes on through the cloud.
  turn({ lan: false });
  // The orders below would prove nothing about the cloud until the app has noticed that the local
  // connection is gone.
  await expect.poll(async () => (await info()).localConnected, { timeout: 30_000 }).toBe(false);
  turn({ plate: 2, alarm: 5035 });
  await expect.poll(() => call('pv/getCurrentPallet')).toEqual({ pallet: 2 });
  await expect.poll(() => pushes('deviceAlarm').at(-1)).toMatchObject({ title: 'device_pv220_5035' });
  await call('pv/setDeviceConfig', { kv: { beepEnable: false } });
  expect(printer.configs.beepEnable).toBe(false);
});
