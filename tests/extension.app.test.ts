/*
 * Runs a minimal extension in the real page, with two machines of one model connected at the same
 * time. The set-up swaps the extension's entry file, connects both machines through the device
 * list and returns to the service page. The tests share this page and its connections, and act on
 * the extensions through a global function in the page. The last test cuts one connection, so it
 * has to stay last.
 */
import { afterEach, beforeAll, expect, inject, test } from 'vitest';
import type { DeviceExt } from '@/ext-framework/device-ext';
import { LATE_MS } from '@/ui/foundation/late-taps';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

declare global {
  /** The extension of the machine with this serial number, as a developer has it at the console. */
  var extOf: (sn: string) => DeviceExt;
}

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const [current, other] = [machines.machineOf('LR320SIM0001'), machines.machineOf('LR320SIM0002')];
const sn = current.model.sn;
const otherSn = other.model.sn;
const { page, errors } = await openPage(phone.address, cloud.url, { url: inject('sourceUrl') });

const button = (name: string) => page.getByRole('button', { name, exact: true });
const card = (name: string) =>
  page.locator('article').filter({ has: page.getByRole('heading', { name, exact: true }) });
/** The row of the service page with this value of the current device. */
const row = (name: string) => page.locator('.debug-card__row').filter({ hasText: name });

beforeAll(async () => {
  // Has to be in place before the machines are connected, so that the page loads the small
  // extension in place of the full one.
  await page.route('**/exts/SabloMax/index.ts*', (route) =>
    route.continue({ url: new URL('/tests/harness/smallest-ext.ts', page.url()).href }),
  );
  await page.evaluate(() => {
    globalThis.extOf = (serial) => QO.deviceManager.getExt(`SabloMax:${serial}`) as unknown as DeviceExt;
  });
  await button('设备服务调试').click();
  // The phone's machines can be connected even if it doesn't answer questions about itself.
  await page.evaluate(() => {
    QoApi.app.getAppVersion = () => Promise.reject(null);
  });
  await button('进入设备列表').click();
  // The machine connected last becomes the current one, so `current` stands at the end. Waiting
  // for each connection keeps this order certain.
  for (const { name } of [other, current]) {
    await card(name).getByRole('button', { name: '连接' }).click();
    await card(name).getByRole('button', { name: '已连接' }).waitFor();
  }
  await page.goBack();
});

// The list is not emptied here, so an error of the page also fails the tests that follow.
afterEach(() => expect(errors).toEqual([]));

test('a record and an API table make an extension that names its machine', async () => {
  await row('currentInstanceId').getByText(`SabloMax:${sn}`).waitFor();
  await row('deviceInfo').getByRole('button').click();
  // A locator searches anew at each use, so it also serves for the dialog that is opened after the
  // renaming.
  const shown = page.getByRole('textbox', { name: 'deviceInfo' });
  expect(JSON.parse(await shown.inputValue())).toMatchObject({ name: 'Sablo Max', snCode: sn, power: 20 });
  await button('关闭').last().click();

  await page.evaluate((serial) => extOf(serial).setDeviceName('Workshop'), sn);
  await row('deviceInfo').getByRole('button').click();
  expect(JSON.parse(await shown.inputValue())).toMatchObject({ name: 'Workshop' });
  await button('关闭').last().click();
  // The name has to reach the machine itself, and only the one that was addressed, although both
  // use the same extension.
  expect([current.name, other.name]).toEqual(['Workshop', other.model.name]);
});

test('it speaks to the user, and shows errors of the current machine only', async () => {
  await page.evaluate(
    ([own, foreign]) => {
      extOf(own!).message.success('All is well');
      // The foreign error goes first. If it held the dialog, the text about the lid would not come
      // up.
      extOf(foreign!).onReceiveError({ code: 'E2', title: 'Elsewhere' });
      extOf(own!).onReceiveError({ code: 'E1', title: 'Lid', content: 'The lid is open.' });
    },
    [sn, otherSn],
  );
  await page.getByText('All is well').waitFor();
  const dialog = page.locator('.device-error-modal');
  await dialog.getByText('The lid is open.').waitFor();
  // The dialog ignores early taps, as they were meant for what it covers.
  await page.waitForTimeout(LATE_MS);
  await dialog.locator('.confirm-button').click();
  await dialog.waitFor({ state: 'detached' });
});

test('a guarded action of a lost machine is refused with its code, that of the other one is not', async () => {
  const guarded = (serial: string) =>
    page.evaluate((own) => {
      const ext = extOf(own);
      const refused = ({ key }: { key: string }) => ext.resolveCheckCode(key);
      // Both outcomes become plain text: 'allowed' if the check passes, otherwise the code that
      // the extension gives for the refusal's key. The test can thus compare a refusal like any
      // other value.
      return ext.parts.checks.run(ext, ['connect']).then(() => 'allowed', refused);
    }, serial);
  await page.evaluate((serial) => QO.deviceManager.closeConnect(`SabloMax:${serial}`), otherSn);
  // The loss may take a moment to show, so this is asked repeatedly. The other machine's state
  // should not change, so one answer is enough.
  await expect.poll(() => guarded(otherSn)).toBe('COMMON_DISCONNECTED');
  expect(await guarded(sn)).toBe('allowed');
});
