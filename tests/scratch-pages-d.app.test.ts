/*
 * Finds out what stays on the screen when a laser is lost while one of its settings pages or
 * dialogs is open. Each round brings the laser back, opens its settings, calls one opener and then
 * cuts both of its connections. The page has 40 seconds to return to the device list, after which
 * pictures and a log line record what is left. Rounds share the page and the laser, and a failed
 * round does not stop the next.
 */
import { test } from 'vitest';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const laser = machines.list.find(({ model }) => model.sn === 'LR360SIM0004')!;
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 4 });
page.setDefaultTimeout(8000);
await page.setViewportSize({ width: 360, height: 640 });
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Each opener starts on the settings page of the connected laser and leaves one thing open. Its
 * key names the pictures and log lines of the round.
 */
const openers: Record<string, () => Promise<unknown>> = {
  rename: async () => {
    await page.locator('.setting-item').first().click();
    await page.getByTestId('setting-edit-name-icon').click();
  },
  remove: async () => {
    await button('Remove device').click();
  },
  tips: async () => {
    await page.locator('.setting-item').nth(1).click();
    await page.locator('.form-icon-button').first().click();
  },
  keyboard: async () => {
    await page.locator('.setting-item').nth(1).click();
    await page.locator('.ovd-slider__number').first().click();
  },
  calibration: async () => {
    await button('Calibration').click();
    await page.getByTestId('setting-start-calibration-btn').click();
    await page.getByTestId('red-blue-start').click();
  },
  firmware: async () => {
    await page.locator('.setting-item').first().click();
    await button('Check for updates').click();
    await page.waitForTimeout(1500);
  },
};
test('lost', async () => {
  for (const [name, open] of Object.entries(openers)) {
    try {
      // The round before left the laser without a connection, so both ways are restored, and
      // awaited, before the page is loaded again.
      laser.setSwitches({ lan: true, cloud: true });
      await laser.ready;
      await page.evaluate(() => {
        location.hash = '#/';
      });
      await page.reload();
      await button('打开设备列表').click();
      await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
      await page.locator('.setting-item').first().waitFor();
      await open();
      await page.waitForTimeout(800);
      await page.screenshot({ path: `/tmp/pages-walk/d-${name}-1.png` });
      // Both ways have to go; with one of them left the laser could still be reached.
      laser.setSwitches({ lan: false, cloud: false });
      await laser.ready;
      // A page that does not leave is itself a result: it is logged, and the second picture is
      // still taken. Six such rounds wait 240 seconds in all, within the test's limit of 400.
      await page
        .waitForURL(/deviceManage/, { timeout: 40000 })
        .catch(() => console.log('LEFT', name, 'stays on', page.url()));
      await page.waitForTimeout(1200);
      await page.screenshot({ path: `/tmp/pages-walk/d-${name}-2.png` });
      // Logs the number of layers still visible, then the classes and overflow of the body. A
      // count of 0 with a body that cannot scroll would point to a scroll lock that outlived its
      // layer.
      console.log(
        'LEFT',
        name,
        await page.locator('.ovd-popup:visible, .ovd-overlay:visible, .ovd-dialog:visible').count(),
        await page.evaluate(() => document.body.className + '|' + getComputedStyle(document.body).overflow),
      );
    } catch (e) {
      console.log('LEFT FAILED', name, String(e).slice(0, 200));
      await page.screenshot({ path: `/tmp/pages-walk/d-${name}-F.png` });
    }
  }
  console.log('LEFT errors', JSON.stringify(errors));
}, 400000);
