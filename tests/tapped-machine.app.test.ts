import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const SETTINGS_PAGE = /DeviceSetting[^/]*\.js/;
const [TAPPED, OTHER] = ['LR360SIM0004', 'LR360SIM1004'];
const app = await startNativeScreens({ twins: [TAPPED] });
const { page, connect, machineOf } = app;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const row = (sn: string) =>
  page.getByRole('listitem').filter({ has: page.getByText(machineOf(sn).name, { exact: true }) });

test('a tap for a second machine, while the first one’s page opens, connects no other', async () => {
  await button('打开设备列表').click();
  let load = () => {};
  const loaded = new Promise<void>((resolve) => {
    load = resolve;
  });
  const asked = page.waitForRequest(SETTINGS_PAGE);
  await page.route(SETTINGS_PAGE, async (route) => {
    await loaded;
    await route.continue();
  });
  await row(TAPPED).click();
  await asked;
  await expect(row(OTHER).click({ timeout: 1000 })).rejects.toThrow();
  load();
  await page.getByTestId('setting-deviceName-text').waitFor();
  expect(await app.call('deviceInfo')).toMatchObject({ snCode: TAPPED });
  await button('Back').click();
  await row(TAPPED).waitFor();
  await page.goBack();
});

test('the settings are those of the tapped machine, whichever the native screens connect', async () => {
  await button('打开设备列表').click();
  await row(TAPPED).waitFor();
  machineOf(TAPPED).setSwitches({ answerDelay: 500 });
  await row(TAPPED).click();
  await connect(OTHER);
  const name = page.getByTestId('setting-deviceName-text');
  await expect.poll(() => name.textContent()).toBe(machineOf(TAPPED).name);

  await button('Remove device').click();
  await button('Remove').click();
  await page.getByText('was removed from your account').waitFor();
  await row(OTHER).waitFor();
  await row(TAPPED).waitFor({ state: 'detached' });
  expect(app.errors).toEqual([]);
});
