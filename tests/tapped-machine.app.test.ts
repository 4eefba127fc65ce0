import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const [TAPPED, OTHER] = ['LR360SIM0004', 'LR360SIM1004'];
const app = await startNativeScreens({ twins: [TAPPED] });
const { page, connect, machineOf } = app;

const button = (name: string) => page.getByRole('button', { name, exact: true });
const row = (sn: string) =>
  page.getByRole('listitem').filter({ has: page.getByText(machineOf(sn).name, { exact: true }) });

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
