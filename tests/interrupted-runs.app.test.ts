/*
 * Interrupts the app in the middle of its work, by a reload, a closed connection or a lost link,
 * and checks what becomes of the machine. The proof is mostly taken from the simulated machine:
 * its settings, its job and its number of connections. The tests share one page, so switches are
 * set back for the next test, and after a reload `isReady` comes before any further call.
 */
import { expect, test } from 'vitest';
import { sleep } from '@/common/timing';
import { startNativeScreens } from './harness/native-screens';

const { page, errors, isReady, machineOf, call, pushes, connect } = await startNativeScreens({ speed: 10 });

const sablo = machineOf('LR320SIM0001');
const small = machineOf('LR360SIM0004');
const LATE_MS = 2500;
/**
 * These offsets differ from zero, so restored values can be told from the `X0Y0` that an alignment
 * sets while it runs.
 */
const ALIGNED = { laserOffsetRed: 'M531X0.4Y-0.3R', laserOffsetBlue: 'M531X-0.2Y0.5B' };

test('an alignment that a restart of the app has cut off leaves the laser aligned and watching for flames', async () => {
  Object.assign(sablo.configs, ALIGNED);
  await connect(sablo.model.sn);
  await call('lr/calibResetToReady');
  await call('lr/calibStartEngraving');
  // Confirms that the alignment has cleared the offset and turned the flame alarm off. Without
  // this, finding both restored later would prove nothing.
  expect(sablo.configs).toMatchObject({ flameAlarm: false, laserOffsetRed: 'M531X0Y0R' });
  await page.reload().then(isReady);
  await connect(sablo.model.sn);
  await expect
    .poll(() => sablo.configs)
    .toMatchObject({ ...ALIGNED, flameAlarm: true, secondOffsetFlag: true });
  expect(pushes('needCalibration')).toEqual([]);

  sablo.job.stop();
  await expect.poll(() => call('deviceInfo')).toMatchObject({ isInProcessing: false });
  await call('lr/calibResetToReady');
  // This time the alignment is left by connecting another machine, and the first one must still
  // have its offsets.
  await connect(small.model.sn);
  await expect.poll(() => sablo.configs).toMatchObject(ALIGNED);
});

test('a laser that is not connected again still watches for flames', async () => {
  // Leaves the laser in the middle of an alignment with its flame alarm off, the starting point
  // for both interruptions below.
  const begin = async () => {
    await connect(sablo.model.sn);
    await call('lr/calibResetToReady');
    await call('lr/calibStartEngraving');
    expect(sablo.configs.flameAlarm).toBe(false);
  };
  await begin();
  await page.reload().then(isReady);
  // Nothing connects the laser after the reload, so the app has to turn the alarm on by itself and
  // then let go of the machine.
  await expect.poll(() => sablo.configs.flameAlarm).toBe(true);
  await expect.poll(() => sablo.connections).toBe(0);
  // Without a machine the call may fail, and 'none' then takes the place of the answer. Only the
  // serial number of this laser would be wrong.
  expect(await call('deviceInfo').catch(() => 'none')).not.toMatchObject({ snCode: sablo.model.sn });
  sablo.job.stop();

  // Each answer takes so long that a time limit would end the connection before the last order.
  await begin();
  sablo.setSwitches({ answerDelay: LATE_MS });
  await call('closeConnect', { instanceId: `SabloMax:${sablo.model.sn}` });
  // At 2.5 seconds an answer, 40 seconds leave room for 16 of them in a row.
  await expect.poll(() => sablo.configs.flameAlarm, { timeout: 40_000 }).toBe(true);
  expect(sablo.job.phase).toBe('idle');
  await expect.poll(() => sablo.connections).toBe(0);
  // An order that is still on its way would end the frame of the next test.
  await sleep(LATE_MS);
  sablo.setSwitches({ answerDelay: 0 });
});

test('the light that measures a height does not burn on when the app is closed', async () => {
  const laser = machineOf('LR390SIM0090');
  const power = () => laser.ways.shines!().blueLaser;
  await connect(laser.model.sn);
  laser.setSwitches({ answerDelay: 500 });
  // This isn't awaited, as the reload is meant to cut it off. The error that follows from that is
  // swallowed, or it would count as an unhandled one.
  void page.evaluate('KWS.kwsExtService.ext().camera.preciseFocus()').catch(() => undefined);
  // A look every 10 ms catches the light soon after it comes on, so that the reload falls into the
  // measurement.
  await expect.poll(power, { interval: 10 }).toBeGreaterThan(100);
  await page.reload().then(isReady);
  await expect.poll(power, { timeout: 40_000 }).toBe(0);
  await expect.poll(() => laser.connections).toBe(0);
  laser.setSwitches({ answerDelay: 0 });
});

test('film does not run on through the roaster when the app is closed', async () => {
  const printer = machineOf('PV210SIM0030');
  await connect(printer.model.sn);
  await page.evaluate('KWS.kwsExtService.ext().roasterFeedPapel(100)');
  expect(printer.ways.phase!()).toBe('film');
  await page.reload().then(isReady);
  await expect.poll(() => printer.ways.phase!(), { timeout: 40_000 }).toBe('idle');
  await expect.poll(() => printer.connections).toBe(0);
});

test('a frame of the focus calibration ends with the next connection after a lost link', async () => {
  await connect(sablo.model.sn);
  await call('lr/focusWalkBorder');
  await expect.poll(() => sablo.job).toMatchObject({ phase: 'running', current: { kind: 'frame' } });
  sablo.setSwitches({ lan: false, cloud: false });
  await expect.poll(() => pushes('currentDeviceConnected').at(-1), { timeout: 40_000 }).toBe(false);
  // The frame runs on without a link, so its end further down is owed to the new connection.
  expect(sablo.job.phase).toBe('running');
  sablo.setSwitches({ lan: true, cloud: true });
  await expect.poll(() => sablo.job.phase, { timeout: 40_000 }).toBe('idle');
  expect(errors).toEqual([]);
});

test.each([
  ['new', 'LR320SIM0001'],
  ['old', 'LR320SIM0002'],
])('a laser with %s firmware is stopped at its new address, which the cloud does not know', async (_, sn) => {
  const laser = machineOf(sn);
  // The job lasts far longer than the waits of 40 seconds, so it can't end by itself and pass for
  // a stopped one.
  laser.times.job = 600_000;
  await connect(sn);
  await page.evaluate(() =>
    QoApi.fileHelper.writeData('task/gcode.txt', 'G90\nG0X10Y10\nG1X60Y10S400F6000\n'),
  );
  await call('uploadGCodeWithCheck', { autoStart: 1, ignoreKeys: ['flammability'] });
  await expect.poll(() => laser.job.phase).toBe('running');
  laser.setSwitches({ lan: false, cloud: false });
  await laser.ready;
  await expect.poll(() => pushes('currentDeviceConnected').at(-1), { timeout: 40_000 }).toBe(false);
  // Changes the last number of the address: 5 becomes 105 and 23 becomes 123. That needs a number
  // of at most two digits. The move comes before the network is back, so the laser doesn't answer
  // at its old address again.
  laser.moveTo(laser.address.replace(/\d+$/, (host) => `1${host.padStart(2, '0')}`));
  laser.setSwitches({ lan: true });
  // The call itself may fail, as the link is down. What counts is that the laser stops in the end.
  await call('pm/cancelProcessing').catch(() => undefined);
  await expect.poll(() => laser.job.phase, { timeout: 40_000 }).toBe('idle');
  laser.setSwitches({ cloud: true });
  expect(errors).toEqual([]);
});
