/*
 * Leads a user through changing the Wi-Fi of a simulated laser, first towards the cable and then,
 * on the cable, to another network. Both tests share one page and one machine. The second doesn't
 * rely on where the first has ended: it sets the links of the machine anew and loads the start
 * page again. Results are read on the screen and in `laser.wifi`.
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
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 10 });

const home = page.url();
const button = (name: string) => page.getByRole('button', { name, exact: true });

afterEach(() => expect(errors).toEqual([]));

/**
 * The place tells apart the ways to the same machine: "Workshop" is the Wi-Fi it is in, "USB" the
 * cable.
 */
const row = (place: string) =>
  page.getByRole('listitem').filter({ hasText: 'Tarvo' }).filter({ hasText: place }).first();

test('a user who prefers the cable is led to where it is chosen, but not while there is a job', async () => {
  await button('打开设备列表').click();
  await row('Workshop').click();
  await button('Basic information').click();
  laser.setSwitches({ usb: true });
  const change = page.getByTestId('setting-wifi-config-button');
  laser.job.prepare({ kind: 'processing', taskId: 'T1' });
  await change.click();
  await page.getByText('The device is working.').waitFor();
  laser.job.stop();
  const isInUse = () => page.evaluate('KWS.kwsExtService.ext().isInUse');
  // The app learns of the stop a little later, and until then another tap would be answered like
  // the first.
  await expect.poll(isInUse).toBe(false);
  await change.click();
  await button('Use the cable').click();
  await row('USB').waitFor();
  await page.goBack();
});

test('a machine on the cable moves to another Wi-Fi, after a wrong password too', async () => {
  const lines: string[] = [];
  // Listens before any password is typed, so the check at the end covers the wrong one and the
  // right one.
  page.on('console', (message) => lines.push(message.text()));
  laser.setSwitches({ lan: false, cloud: false, usb: true });
  // Begins with the machine on the cable alone, wherever an earlier try has ended.
  await page.goto(home);
  // Going to an address that differs only in its hash loads nothing, so the reload makes sure that
  // the app starts afresh.
  await page.reload();
  await button('打开设备列表').click();
  await row('USB').click();
  await button('Basic information').click();
  await page.getByTestId('setting-wifi-config-button').click();
  // Accents, quotation marks and a semicolon in the name have to reach the machine unchanged;
  // `laser.wifi` is compared with the exact text below.
  await button('Café «Zur Säge»; Gäste').click();

  const password = page.getByPlaceholder('Password');
  await password.fill('wrong-secret');
  await button('Connect').click();
  await page.getByRole('alert').filter({ hasText: 'Wrong password' }).waitFor();
  // A failed try leaves the machine in its old network, and the password field stays open for the
  // next try.
  expect(laser.wifi).toBe('Workshop');

  await password.fill('orvel123');
  await button('Connect').click();
  await page.getByText('The device has joined the network').waitFor();
  expect(laser.wifi).toBe('Café «Zur Säge»; Gäste');
  await button('Confirm').click();
  await page.getByText('The device has joined the network').waitFor({ state: 'detached' });
  expect(lines.filter((line) => /wrong-secret|orvel123/.test(line))).toEqual([]);
});
