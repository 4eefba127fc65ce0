/*
 * Drives the printer's debug pages through their buttons, as a developer would, and compares the
 * text of each step with what the simulated printer does. The helper run presses a step and waits
 * for its result, while open only clicks a button. All tests use the same page and printer, and
 * each begins with openPages, which connects, waits for an idle printer and goes to the list of
 * features.
 */
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
import { passPageTime } from './harness/page-clock';

const { page, errors, machineOf, call, connect } = await startNativeScreens({ speed: 10 });

const SN = 'PV220SIM0022';

const printer = machineOf(SN);
printer.times.job = 20_000;

const open = (name: string) => page.getByRole('button', { name }).click();

/** Presses a step's button twice and answers what its row says in the end. */
async function run(title: string, whileRunning?: () => unknown): Promise<string> {
  const row = page.locator('.step-row', { hasText: title });
  // The second click lands right after the first, so a step has to cope with being pressed twice.
  await row.getByRole('button').dblclick();
  await whileRunning?.();
  // The button is enabled again when the step has ended; reading the status earlier could give an
  // unfinished text.
  await row.getByRole('button', { disabled: false }).waitFor();
  return (await row.getByRole('status').textContent())!.replaceAll(/\s+/g, ' ').trim();
}

async function openPages(): Promise<void> {
  await connect(SN);
  await expect.poll(() => call('deviceInfo')).toMatchObject({ currentDeviceMode: 'Idle' });
  await page.evaluate(() => {
    location.hash = '#/device-service-debug/feature';
  });
}

test.each([
  ['打印头 & 喷嘴测试', '执行 Z 轴扫描测高'],
  ['CIS 扫描', '执行 多点扫描循环', 'largeBoard'],
  ['CIS 扫描', '开始 一键全流程', 'largeBoard'],
])('on "%s", "back" ends "%s"', async (name, step, plate = '') => {
  await openPages();
  await open(name);
  // The page asks for the plate by itself, and refuses a scan until it knows it.
  await page.getByText(plate).first().waitFor();
  // A scan is short here.
  const isScanning = expect.poll(() => printer.ways.phase?.(), { interval: 5 }).toBe('scan');
  // The polling already runs when the step is pressed, so that a short scan is not missed.
  await Promise.all([isScanning, open(step)]);
  await open('← 返回');
  await expect.poll(() => printer.ways.phase?.()).toBe('idle');
  const orders: string[] = [];
  // Listens only after the printer is idle: a move or start seen from here on would mean that the
  // sequence went on behind the closed page.
  printer.on('command', ({ path }) => orders.push(path));
  await passPageTime(page, 10_000);
  // The last stop may arrive after the printer has come to rest.
  expect(orders.filter((path) => /(absolute|relative)-move|start/.test(path))).toEqual([]);
});

test('a developer tries the printer step by step, and no step moves it with an open lid', async () => {
  await openPages();
  await open('打印头 & 喷嘴测试');
  // Lowering to the print position needs the height from the scan, so it fails first and succeeds
  // after the next step.
  expect(await run('Z 轴落到打印位')).toContain('❌ printZAxisLiftHeight: call scanZAxisLiftHeight first');
  expect(await run('Z 轴扫描测高')).toContain('✅ z_coord=197, is_detect=true, sta=0');
  expect(await run('Z 轴落到打印位')).toContain('✅ 已落到打印位');
  const cleaning = page.locator('.debug-card', { hasText: '打印头清洗' });
  await open('开始 闪喷');
  await cleaning.getByText('✅ 成功（action=flash, head=1）').waitFor();
  printer.setSwitches({ lidOpen: true });
  expect(await run('Z 轴归零')).toContain('❌ the lid is open');
  printer.setSwitches({ lidOpen: false });
  await open('← 返回');

  await open('CIS 扫描');
  expect(await run('底板检测 +')).toContain('→ scanMode=largeBoard');
  const openLid = async () => {
    // Waits until the printer has left idle, so the lid opens during the step and not before it.
    await expect.poll(() => printer.ways.phase?.()).not.toBe('idle');
    printer.setSwitches({ lidOpen: true });
  };
  expect(await run('多点扫描', openLid)).toContain('❌ the lid is open');
  printer.setSwitches({ lidOpen: false });
  expect(await run('多点扫描')).toContain('✅ 多点扫描成功');
  expect(await run('算法合成 +')).toContain('✅ 算法成功');
  await open('← 返回');

  printer.setSwitches({ newFirmware: true });
  await open('固件升级');
  await open('立即升级');
  await page.getByText('固件升级成功').waitFor();
  expect(errors).toEqual([]);
});
