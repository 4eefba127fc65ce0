/*
 * Updates the firmware of one simulated laser by tapping through the page. The first test lets an
 * update leave the old version in place and then retries it; the second has the machine forget its
 * users on the way. Both use the same page and laser, and the second doesn't open the device list
 * itself, so it needs the first to have run.
 */
import { afterEach, expect, test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.machineOf('LR360SIM0004');
laser.firmware.times = { burn: 300, restart: 300 };
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 40 });

/**
 * `exact` makes a string match the whole name, case included; Playwright ignores it for a regular
 * expression.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const checkForUpdates = page.getByTestId('setting-update-firmware-btn');
const OLD = laser.firmware.version;
const NEW = '40.56.023.00.ht0';

afterEach(() => expect(errors).toEqual([]));

async function openUpdate(): Promise<void> {
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await page.getByRole('button', { name: 'Basic information' }).click();
  await checkForUpdates.click();
}

test('a user reads what is new, taps once and comes back to a machine that runs it', async () => {
  laser.setSwitches({ newFirmware: true, keepsOldFirmware: true });
  await button('打开设备列表').click();
  await openUpdate();
  await page.getByText('Frames follow the outline more closely.').waitFor();
  await button('Update now').click();
  await page.getByText('Updating: 98%').waitFor();

  // The machine restarts, and is as old as before.
  await page.getByText('The update failed.').waitFor();
  expect(laser.firmware.version).toBe(OLD);

  // `newFirmware` is still on, so the retry needs only this switch changed.
  laser.setSwitches({ keepsOldFirmware: false });
  await button('Try again').click();
  await page.getByText('The device runs the new firmware.').waitFor();
  expect(laser.firmware.version).toBe(NEW);
  await button('Done').click();
});

test('an update succeeds even if the new firmware admits the app only after the machine’s button is pressed', async () => {
  laser.setSwitches({ newFirmware: true });
  // The test itself never switches the power, so this can run only during the update. The listener
  // stays on the shared laser for any test added below.
  laser.on('switched', (name) => {
    if (name === 'power') laser.admission.forgetUsers();
  });
  await openUpdate();
  await button('Update now').click();
  await page.getByText('The device runs the new firmware.').waitFor();
});
