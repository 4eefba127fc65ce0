/*
 * Tests a purifier from pairing to removal, through the calls that the native screens make and a
 * page that is open beside them. Phone, cloud, machine and page are started once and shared, so
 * the tests depend on their order: the first connects the machine and pairs the purifier, the
 * second runs a job with it, and the third updates and finally unpairs it. States that take time
 * to arrive are polled.
 */
import { expect, test } from 'vitest';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const SPEED = 20;

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.machineOf('LR320SIM0001');
const { accessories } = laser;
// The update test has to catch a burn in progress, try two other updates and unplug the purifier,
// so a burn must outlast those steps.
accessories.times.burn = 1000;
const { page, errors } = await openPage(phone.address, cloud.url, { speed: SPEED });
await page.waitForFunction(() => globalThis.__orvelBridgeDispatch && document.querySelector('#app > *'));

const call = (url: string, payload?: unknown) => callPage(url, payload, { address: phone.address });
/**
 * Compared with `toEqual`, so a success that carries data doesn't match.
 */
const done = { code: 'SUCCESS', msg: '', data: null };
const update = async () => (await call('getAccessoryFirmwareUpdateStatus')).data;

test('the native screens pair a purifier, set its gear and see how it is', async () => {
  await call('scanDevice');
  // Repeats the whole connect call until it succeeds.
  await expect.poll(() => call('connectExtSimple', { ip: laser.address })).toEqual(done);
  const [found] = (await call('searchAccessory')).data as { id: string }[];
  expect(found).toMatchObject({ type: 'purifier', connectedStatus: 'default' });
  expect(await call('connectAccessory', { macAddress: found!.id })).toEqual(done);
  expect((await call('getConnectedList')).data).toMatchObject([
    { id: found!.id, connectedStatus: 'success' },
  ]);

  expect(await call('setPurifierGear', { level: 3 })).toEqual(done);
  expect(accessories.gear).toBe('A3');
  // Two faults at once: the worn filter shows as the 0 in the list of cartridge lives, and the
  // answer also carries an exception.
  laser.setSwitches({ oldFilter: true, purifierDoorOpen: true });
  expect((await call('getPurifierInfo')).data).toMatchObject({
    purifierGear: 'A3',
    exception: 'S1',
    cartridgeLifeList: [0, 70, 60, 50, 40],
  });

  // An unplugged purifier refuses a new gear and disappears from the accessories. Once it is back
  // it has the same id, so it needs no new pairing, but its gear is A0 instead of the A3 set
  // before.
  laser.setSwitches({ purifier: false });
  expect(await call('setPurifierGear', { level: 1 })).toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  await expect.poll(async () => (await call('getAccessories')).data).toMatchObject({ purifier: null });
  laser.setSwitches({ purifier: true, oldFilter: false, purifierDoorOpen: false });
  await expect
    .poll(async () => (await call('getAccessories')).data)
    .toMatchObject({ purifier: { id: found!.id, purifierGear: 'A0' } });
  // The gear in this head, C2, is the one that the next test waits for on the machine.
  expect((await call('getAccessoriesGcode')).data).toEqual({ head: 'G4M1\nM9039 C2', tail: '' });
  // The list is shared by all tests, so a page error in one also fails those after it.
  expect(errors).toEqual([]);
});

test('a job sets the gear', async () => {
  // The box matches the path, which runs from 10 to 60 across and from 20 to 50 down: 50 by 30.
  const displays = [
    { id: 'a', type: 'PATH', x: 10, y: 20, width: 50, height: 30, path: 'M10 20L60 20L60 50Z' },
  ];
  const design = { canvasId: 'one', canvas: [{ id: 'one', displays }] };
  await phone.files.write('design.vyx', JSON.stringify(design));
  const vyxPath = '/AppData/design.vyx';
  expect(await call('pm/generateGcodeFromVyx', { vyxPath, canvasId: 'one' })).toEqual(done);
  expect((await call('uploadGCodeWithCheck')).data).toEqual({ success: 1 });
  expect(await call('pm/startProcess')).toEqual(done);
  // Read from the machine itself, which shows that the job's code arrived there and ran.
  await expect.poll(() => accessories.gear).toBe('C2');
  // Has to come before the cancel, as it is the running job that makes the update busy.
  expect(await call('startAccessoryFirmwareUpdate')).toMatchObject({ code: 'COMMON_BUSY' });
  expect(await call('pm/cancelProcessing')).toEqual(done);
  expect(errors).toEqual([]);
});

test('they update it, and a damaged, an unplugged or a second update never counts as done', async () => {
  // Kept to prove that neither failed attempt changes the version and that the last one does.
  const version = accessories.versions.bigPurifier;
  laser.setSwitches({ newAccessoryFirmware: true, newFirmware: true, damagedPackage: true });
  expect((await call('checkAccessoryFirmwareHasUpdate')).data).toMatchObject({ shouldUpdate: true });
  expect(await call('startAccessoryFirmwareUpdate')).toEqual(done);
  // A damaged package fails at the download, before anything is burnt.
  await expect.poll(update).toMatchObject({ step: 'failed', error: 'download' });

  laser.setSwitches({ damagedPackage: false });
  await call('checkAccessoryFirmwareHasUpdate');
  expect(await call('startAccessoryFirmwareUpdate')).toEqual(done);
  // The refusals below depend on a burn that is under way, so the test waits for it first.
  await expect.poll(() => accessories.isBurning).toBe(true);
  // While the accessory burns, the machine's own firmware can't be updated, either by a direct
  // call or from the page.
  expect(await call('updateFirmware', { updateInfo: { files: [{ url: 'any' }] } })).toMatchObject({
    code: 'COMMON_FIRMWARE_UPGRADING',
  });
  const refusal = await page.evaluate(async () => {
    const machine = QO.deviceManager.ext.value!;
    return machine.startFirmwareUpdate!().catch(({ code }) => code);
  });
  expect(refusal).toBe('COMMON_FIRMWARE_UPGRADING');
  // Unplugging during the burn gives the error `update` instead of `download`, and the old version
  // stays.
  laser.setSwitches({ purifier: false });
  await expect.poll(update).toMatchObject({ step: 'failed', error: 'update' });
  expect(accessories.versions.bigPurifier).toBe(version);

  laser.setSwitches({ purifier: true });
  // Waits until the machine reports the purifier again, still with the old version, before the
  // last attempt.
  await expect
    .poll(async () => (await call('getAccessories')).data)
    .toMatchObject({ purifier: { purifierVersion: `${version} 4528` } });
  expect(await call('startAccessoryFirmwareUpdate')).toEqual(done);
  await expect.poll(update).toMatchObject({ step: 'success', progress: 100 });
  expect(accessories.versions.bigPurifier).not.toBe(version);

  expect(await call('deletePurifier')).toEqual(done);
  expect(accessories.isPaired).toBe(false);
  expect(errors).toEqual([]);
});
