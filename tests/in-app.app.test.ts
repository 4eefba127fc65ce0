/*
 * Runs the page as it runs in the web view of the app on Android and iOS, and covers what it needs
 * from the system there: log files, a second web page, Bluetooth and the right to search the
 * network. The phone, the cloud and the machines are shared, while each test opens a page with a
 * fresh profile. Tests change `phone.access` directly, and a hook restores it.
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
/**
 * This has to be a copy, as the tests write to `phone.access` itself.
 */
const allowed = { ...phone.access };

// It runs after a failed test too, so a right that was taken away doesn't carry over to the next
// one.
afterEach(() => void Object.assign(phone.access, allowed));

test.each(['android', 'ios'] as const)(
  'inside %s the page connects a machine and keeps its log',
  async (inApp) => {
    const { page, errors } = await openPage(phone.address, cloud.url, { speed: 25, inApp });
    await page.getByRole('button', { name: '打开设备列表' }).click();
    await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
    const serial = () => page.evaluate(() => QO.deviceManager.deviceInfo.value.snCode);
    await expect.poll(serial).toBe(laser.model.sn);
    const log = await page.evaluate(async () => {
      // Lines may still be waiting to be written, so the log is flushed before its file is read.
      await QoApi.logger.flush();
      return QoApi.fileHelper.read2Str(QoApi.logger.getDiskLoggerFilePath());
    });
    expect(log).toContain('-----restart-----');
    expect(errors).toEqual([]);
    await page.close();
  },
);

test.each(['android', 'ios'] as const)('inside %s a tutorial opens beside the page', async (inApp) => {
  const { page } = await openPage(phone.address, cloud.url, { speed: 25, inApp });
  await page.getByRole('button', { name: '打开设备列表' }).click();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await page.getByText('Calibration', { exact: true }).click();
  await page.getByRole('button', { name: 'Calibrate' }).first().click();
  // The handle refers to the array inside the page, so links that are added later can be read
  // through it. Returned by value, the array would stay empty.
  const opened = await page.evaluateHandle(() => {
    const links: string[] = [];
    QoApi.openNative.openWebInApp = async (link) => links.push(link);
    return links;
  });
  await page.getByText('Watch how it is done').click();
  expect(await opened.jsonValue()).toEqual([expect.stringContaining('laser-calibration')]);
  await page.close();
});

test('Android: a set-up waits while Bluetooth is off, and goes on', async () => {
  const { page, errors } = await openPage(phone.address, cloud.url, { speed: 25, inApp: 'android' });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('打开设备列表').click();
  await button('Add a device').click();
  await button('Tarvo').click();
  await button('Workshop').waitFor();
  phone.access.bluetooth = false;
  await page.getByText('Bluetooth is off').waitFor();
  // Bluetooth comes back only after the message was seen, which proves that the set-up had really
  // noticed the interruption.
  phone.access.bluetooth = true;
  await button('Workshop').click();
  await page.getByPlaceholder('Password').fill('orvel123');
  await button('Connect').click();
  await page.getByText('Device added').waitFor();
  expect(errors).toEqual([]);
});

test('iOS: a user who allows the search in the settings comes back to his machines', async () => {
  // The right is missing before the page opens, so its first search is already refused.
  phone.access.mayUseNetwork = false;
  const { page } = await openPage(phone.address, cloud.url, { speed: 25, inApp: 'ios' });
  await page.getByRole('button', { name: '打开设备列表' }).click();
  await page.getByRole('button', { name: 'Open settings' }).click();
  phone.access.mayUseNetwork = true;
  // Plays the return from the settings by calling the page's hook. The right has to be granted
  // before that, as the page is told only here.
  await page.evaluate(() => globalThis.openApi!.onDidActive!());
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().waitFor();
});
