/*
 * Drives one machine from both sides: through calls, as the native screens do, and through taps on
 * the app's own pages. The three tests share the machine, the page and the phone's files. The
 * second relies on the connection and the job file of the first, so their order matters.
 */
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { phone, page, errors, machineOf, call, lastPush, connect } = await startNativeScreens({ speed: 10 });

const machine = machineOf('CM420SIM0042');

test('the native editor sees the bed and runs its job, and the pages drive the machine', async () => {
  await connect(machine.model.sn);
  await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);
  await expect.poll(() => lastPush('cm420LaserHeadInfo')).toMatchObject({ type: 'LASER_BLUE_10W' });

  expect(await call('searchAccessory', {})).toEqual([]);
  expect(await call('cm420/accurateMeasure', {})).toMatchObject({ code: 0, thickness: 3 });
  const { path } = (await call('cm420/setBackGroundImg', {})) as { path: string };
  expect(path).toContain(`CM420/${machine.model.sn}/photo/global_correct.jpg`);

  // The upload calls name no file, so this has to be written first. The job moves to X190, then
  // cuts to X210: 20 mm at 600 mm/min, nominally 2 seconds.
  await phone.files.write('task/gcode.txt', 'G90\nG0X190Y150\nG1X210Y150S1000F600\n');
  expect(await call('uploadGCodeWithCheck', { autoStart: 1 })).toMatchObject({ success: 1 });
  await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
  await call('pm/cancelProcessing', {});
  expect(machine.job.phase).toBe('idle');

  // A new hash changes the route without reloading the page, so the connection made above
  // survives.
  await page.evaluate(() => {
    location.hash = '#/deviceSetting';
  });
  const tiltStop = page.getByRole('switch', { name: 'Stop when the device is tilted' });
  await tiltStop.click();
  await expect.poll(() => machine.configs.slantEnable).toBe(true);
  await expect.poll(() => tiltStop.getAttribute('aria-checked')).toBe('true');
  // Another phone switches it off, which the machine doesn't report.
  machine.configs.slantEnable = false;
  // With no report from the machine, the switch can turn back only if the page asks for the
  // setting again.
  await expect.poll(() => tiltStop.getAttribute('aria-checked')).toBe('false');
  await page.evaluate(() => {
    location.hash = '#/device-service-debug/feature';
  });
  await page.getByRole('button', { name: '传感器' }).click();
  // Several buttons may bear this name, and Playwright refuses to click an ambiguous match.
  await page.getByRole('button', { name: '执行' }).first().click();
  await page.getByText('舱盖状态： 已关闭').waitFor();
  expect(errors).toEqual([]);
});

test('a cancel is confirmed through the cloud while the local network keeps silent', async () => {
  await call('uploadGCodeWithCheck', { autoStart: 1 });
  await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
  machine.setSwitches({ lan: false });
  await call('pm/cancelProcessing', {});
  // Checked without a poll: the cancel must not answer before the machine is idle.
  expect(machine.job.phase).toBe('idle');
  // The next test connects over the LAN, and `connect` waits until the machine is found there.
  machine.setSwitches({ lan: true });
});

test('the page follows an update to its failure, and a second tap begins none', async () => {
  await connect(machine.model.sn);
  machine.setSwitches({ newFirmware: true, damagedPackage: true });
  await page.evaluate(() => {
    location.hash = '#/deviceSetting';
  });
  const update = page.getByRole('button', { name: 'Update the firmware' });
  // Both clicks happen in one go inside the page, before it can draw the button anew. Two clicks
  // from Playwright would leave time between them.
  await update.evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await page.getByText('The download failed').waitFor();
  expect(await page.getByText('The firmware update failed').count()).toBe(0);
  expect(errors).toEqual([]);
});
