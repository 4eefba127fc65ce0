/*
 * Drives the app in a page while machines of the harness send reports, and checks the alarm modal
 * on the screen against the pushes that the harness has recorded. The page and the machines are
 * started once, when the module loads, and the tests share them, so an open alarm or a running job
 * carries over into the next test. Pushes add up too, which is why counts are compared with one
 * taken earlier in the same test.
 */
import { expect, test } from 'vitest';
import { LATE_MS } from '@/ui/foundation/late-taps';
import { startNativeScreens } from './harness/native-screens';

const LASER = 'LR320SIM0001';
const PRINTER = 'PV210SIM0030';

const { page, errors, machineOf, call, pushes, lastPush, connect } = await startNativeScreens({ speed: 4 });
const laser = machineOf(LASER);

const SHOTS = process.env.SHOTS;
/**
 * Without SHOTS this returns at once, so ordinary runs don't pay for the half second of settling.
 */
const shoot = async (name: string) => {
  if (!SHOTS) return;
  await page.waitForTimeout(500);
  await page.screenshot({ path: `${SHOTS}/${name}.png` });
};

/**
 * Playwright refuses to act on a locator that matches several elements; the last one is taken
 * while two modals are in the page.
 */
const alarm = page.locator('.device-error-modal').last();
const sheet = page.locator('.tip-modal');
/** Presses a button of the alarm after the time that it takes to read it. */
const press = async (kind: 'confirm' | 'cancel') => {
  await alarm.waitFor();
  await page.waitForTimeout(LATE_MS);
  await alarm.locator(`.${kind}-button`).click();
};
const status = (type: string) => laser.notice('STATUS_CONTROLLER', type, { taskId: 'T1' });
const flame = (level: 'warning' | 'fatal', info = {}) =>
  laser.report({ level, module: 'FIRE_RECOGNITION', type: 'FIND_EXCEPTION', info });
const alarms = () => pushes('deviceAlarm').length;

test('a flame is shown whatever became of the one before, and whichever machine is the current one', async () => {
  await connect(LASER);
  status('WORK_STARTED');
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('START_PROCESS');
  flame('warning');
  await alarm.waitFor();
  await shoot('flame');
  await press('cancel');
  await sheet.waitFor();
  await shoot('sheet');
  // Comes while the sheet opened by the cancel still covers the screen: the sheet has to go and
  // the alarm has to return, although the first flame was already answered.
  flame('fatal', { level: 2 });
  await sheet.waitFor({ state: 'detached' });
  await press('confirm');
  await alarm.waitFor({ state: 'detached' });

  await connect(PRINTER);
  // Counted after the printer has become the current machine, so the one extra push can only come
  // from the laser's flame.
  const before = alarms();
  flame('fatal', { level: 2 });
  await alarm.waitFor();
  await shoot('other-machine');
  expect(await alarm.textContent()).toContain(laser.name);
  await expect.poll(alarms).toBe(before + 1);
  expect(lastPush('deviceAlarm')).toMatchObject({ deviceName: laser.name, code: 'FIRE_RECOGNITION' });
  await press('confirm');
  await alarm.waitFor({ state: 'detached' });
});

test('a flame is shown once when the LAN has died without a message', async () => {
  await connect(LASER);
  status('WORK_STARTED');
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('START_PROCESS');
  const before = alarms();
  laser.setSwitches({ lan: false });
  await laser.ready;
  flame('fatal', { level: 2 });
  await press('confirm');
  await alarm.waitFor({ state: 'detached' });
  laser.setSwitches({ lan: true });
  await laser.ready;
  await expect
    .poll(async () => (await call<{ localConnected: boolean }>('deviceInfo')).localConnected)
    .toBe(true);
  // Checked after the LAN is back: one push in total and no open modal mean that the reconnection
  // did not bring the confirmed flame up again.
  expect([alarms(), await alarm.count()]).toEqual([before + 1, 0]);
  expect(errors).toEqual([]);
  // The next job would have to wait for the end of this one.
  status('WORK_FINISHED');
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('FINISH_PROCESS');
});

test.each([
  [LASER, 'uploadGCodeWithCheck', { autoStart: 1, ignoreKeys: ['flammability'] }],
  ['LR310SIM0008', 'lr310/uploadGcode', { gcodePath: 'task/gcode.txt', autoStart: true, taskId: 'T1' }],
])('a job of %s that ends while nobody is connected is reported', async (sn, url, options) => {
  const machine = machineOf(sn);
  await connect(sn);
  await page.evaluate(() =>
    QoApi.fileHelper.writeData('task/gcode.txt', 'G90\nG0X10Y10\nG1X60Y10S400F6000\n'),
  );
  // The job has to outlast the poll for its start and the loss of both links, or it would end
  // while the app is still connected.
  machine.times.job = 3000;
  await call(url, options);
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('START_PROCESS');
  const before = pushes('nativeToast').length;
  machine.setSwitches({ lan: false, cloud: false });
  // The machine itself is asked here, as it has no link left to tell the app; the toast can follow
  // only once the links are back.
  await expect.poll(() => machine.job.phase).toBe('idle');
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('DISCONNECT');
  machine.setSwitches({ lan: true, cloud: true });
  await expect.poll(() => pushes('nativeToast').length).toBe(before + 1);
  expect(lastPush('nativeToast')).toMatchObject({ text: expect.stringContaining(machine.name) });
});
