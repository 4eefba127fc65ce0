/*
 * Works the device settings in a real page and compares what the switches and sliders show with
 * the `configs` of a simulated laser. Phone, cloud, machines and page are started once and shared,
 * so the order of the tests matters: the first opens the device list and the settings, the later
 * ones go on from the screen the one before has left, and the last removes the machine. Taps reach
 * the laser through the app, while `laser` changes it behind the app's back. After each test the
 * errors collected from the page have to be an empty list.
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
const { page, errors } = await openPage(phone.address, cloud.url);

const button = (name: string) => page.getByRole('button', { name, exact: true });
const beeper = page.getByRole('switch', { name: 'Beeper' });
const exhaustTime = page.getByTestId('setting-purifier-timeout-slider').getByRole('slider');
/**
 * The query is cut off, so "#/deviceManage?a=1" also counts as "#/deviceManage".
 */
const path = () => page.evaluate(() => location.hash.replace(/\?.*/, ''));

afterEach(() => expect(errors).toEqual([]));

test('the settings show what the machine has, also after it refuses', async () => {
  await button('打开设备列表').click();
  await page.getByRole('listitem').filter({ hasText: 'Tarvo' }).first().click();
  await button('Device settings').click();

  await beeper.click();
  await expect.poll(() => laser.configs.beepEnable).toBe(false);
  expect(await beeper.getAttribute('aria-checked')).toBe('false');

  laser.setSwitches({ refuses: true });
  await beeper.click();
  // The message is awaited first, so the switch is read after the refusal has come back. It has to
  // show false, the value the machine kept.
  await page.getByText('That did not work.').first().waitFor();
  expect(await beeper.getAttribute('aria-checked')).toBe('false');
  await exhaustTime.press('ArrowRight');
  await expect.poll(() => exhaustTime.getAttribute('aria-valuenow')).toBe('30');

  laser.setSwitches({ refuses: false });
  // The slider went back to 30, so one more step gives 31. Had the refused step been kept, this
  // one would lead to 32.
  await exhaustTime.press('ArrowRight');
  await expect.poll(() => laser.configs.purifierTimeout).toBe(31);
  await expect.poll(() => exhaustTime.getAttribute('aria-valuenow')).toBe('31');
});

test('the head that is sent to its zero can be stopped on its way', async () => {
  // Makes the way to zero so long that the stop button can be tapped before the head arrives.
  laser.times.headMove = 60_000;
  const stops: unknown[] = [];
  laser.on('command', ({ data, params }) => {
    // The action may come in the params or in the data, so both are merged; the data win where
    // both have it.
    if ({ ...params, ...data }.action === 'stop') stops.push(data);
  });
  await page.getByTestId('setting-z-reset-btn').click();
  await button('Confirm').click();
  await page.getByTestId('setting-z-stop-btn').click();
  await expect.poll(() => stops.length).toBeGreaterThan(0);
  await page.getByTestId('setting-z-stop-btn').waitFor({ state: 'hidden' });
});

test('the settings show what another phone has changed, though the machine has not reported it', async () => {
  await button('Back').click();
  // Set without a `notice`, so no push tells the app. It has to ask the machine when the page
  // opens.
  laser.configs.workingMode = 'HANDLE';
  await button('Device settings').click();
  const moveStop = page.getByTestId('setting-stop-move-switch');
  await expect.poll(() => moveStop.getAttribute('aria-checked')).toBe('false');
  // The page is open still.
  laser.configs.flameAlarm = false;
  const flameAlarm = page.getByTestId('setting-flame-alarm-switch');
  await expect.poll(() => flameAlarm.getAttribute('aria-checked')).toBe('false');
});

test('a machine at work is not removed: nobody could stop it any more', async () => {
  await button('Back').click();
  laser.program = { motion: '' };
  laser.job.prepare({ kind: 'processing', taskId: 'T1' });
  laser.pressButton();
  // Removal is tried only once the app itself knows of the job, which was started at the machine.
  await expect.poll(() => page.evaluate(() => QO.deviceManager.ext.value?.isInProcessing)).toBe(true);
  await button('Remove device').click();
  await button('Remove').click();
  await page.getByText('The device is working').waitFor();
  await button('Remove').waitFor({ state: 'hidden' });
  expect(laser.connections).toBeGreaterThan(0);
  // The next test removes this same machine, so the app has to see the end of the job first.
  laser.job.stop();
  await expect.poll(() => page.evaluate(() => QO.deviceManager.ext.value?.isInProcessing)).toBe(false);
});

test('a removed machine leaves its page once', async () => {
  await button('Remove device').click();
  await button('Remove').click();
  await page.getByText('was removed from your account').waitFor();
  await expect.poll(path).toBe('#/deviceManage');
  // Its connection ends, too, which would also close the page.
  await expect.poll(() => page.evaluate(() => QO.deviceManager.connected.value)).toBe(false);
  // Read once more after the connection has ended, as a second step back would come only then.
  expect(await path()).toBe('#/deviceManage');
});
