/*
 * Walks the page through the calibration of a simulated laser's lights, from the device list to
 * the closing message. Taps on the page alternate with the laser's own button and the end of its
 * job, and each step needs the one before it.
 */
import { expect, test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.machineOf('LR360SIM0004');
const { page, errors } = await openPage(phone.address, cloud.url);

const button = (name: string) => page.getByRole('button', { name, exact: true });
const next = page.getByTestId('red-blue-next');

test('the lights of a laser are aligned from its settings', async () => {
  await button('打开设备列表').click();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await button('Calibration').click();
  await page.getByTestId('setting-start-calibration-btn').click();
  await page.getByTestId('red-blue-start').click();
  // A slow tap, as of a user who has read the text: a second tap at once would be ignored.
  await next.click({ delay: 500 });

  await page.getByTestId('red-blue-engrave').click();
  // The job arrives some time after the tap, so the button may be pressed only once the laser
  // reports `ready`.
  await expect.poll(() => laser.job.phase).toBe('ready');
  // The flame alarm is off during the calibration job; the check at the end wants it on again.
  expect(laser.configs.flameAlarm).toBe(false);
  laser.pressButton();
  laser.job.finish();
  await next.click();

  await button('Align automatically').click();
  await next.click();
  await page.getByText('Overlapped', { exact: true }).click();
  await next.click();
  await page.getByText('Calibration complete').waitFor();
  expect(laser.configs).toMatchObject({ flameAlarm: true, secondOffsetFlag: true });
  // The distance by which its lights missed is now corrected.
  const { second, blue } = laser.ways.beamShift!();
  // The sign doesn't matter: a miss of -0.05 passes, one of 0.06 fails.
  for (const miss of [second.x, second.y, blue.x, blue.y]) expect(Math.abs(miss)).toBeLessThan(0.06);
  expect(errors).toEqual([]);
});
