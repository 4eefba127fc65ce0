/*
 * Drives two kinds of simulated laser through the native screens of one page, by bridge calls and
 * by taps, and checks each effect on the simulated machine. All tests share the page and phone
 * started once here, so a test connects its machine before it calls anything. Connecting comes
 * first, then homing, border walk, upload and the job itself; the last test updates firmware.
 */
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { phone, page, errors, machineOf, call, lastPush, connect } = await startNativeScreens({ speed: 20 });

test.each(['LR310SIM0008', 'LR350SIM0009'])(
  'the native screens focus %s and run their own program',
  async (sn) => {
    const machine = machineOf(sn);
    await connect(sn);
    // The connected state arrives as a push and not as the result of connecting, so it is polled
    // before the first machine call.
    await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);
    await call('subscribeProcessingState');

    expect(await call('lr310/refreshConfigs')).toMatchObject({
      flameAlarm: true,
      stopMove: true,
      gapCheck: true,
    });
    await call('lr310/initOrigin');
    await expect.poll(() => lastPush('lr310OriginInitStatus')).toMatchObject({ state: 'homed' });
    await call('lr310/setThickness', { thickness: 3 });

    const gcode = 'G90\nG0X10Y10S0\nG1X40Y10S500F600\nG1X40Y30\n';
    await phone.files.write('task/own.gcode', gcode);
    await call('lr310/startWalkBorder', { gcode });
    // The border walk runs as a job of its own kind, `frame`, and has to show up on the machine
    // before the real job is uploaded.
    await expect.poll(() => machine.job.current?.kind).toBe('frame');
    const job = { gcodePath: '/AppData/task/own.gcode', taskId: 'own' };
    expect(await call('lr310/checkUpload', {})).toEqual({ success: true });
    expect(await call('lr310/uploadGcode', job)).toEqual({ success: true });
    await expect
      .poll(() => call('pm/getProcessingState'))
      .toMatchObject({ stage: 'BEFORE_START', taskId: 'own' });
    // Uploading only brings the task to `BEFORE_START`; this call sets it running. The start is
    // polled, while pause and cancel must have taken effect by the time their calls return.
    await call('pm/continueProcess', {});
    await expect.poll(() => machine.job.phase).toBe('running');
    await call('lr310/pauseProcessing');
    expect(machine.job.phase).toBe('paused');
    await call('lr310/cancelProcessing');
    expect(machine.job.phase).toBe('idle');
    expect(errors).toEqual([]);
  },
);

test('a thickness typed with a comma counts as it is, and an emptied one moves nothing', async () => {
  const heights: unknown[] = [];
  machineOf('LR310SIM0008').on('command', ({ data }) => {
    if (data?.action === 'goTo') heights.push(data.z);
  });
  await connect('LR310SIM0008');
  await page.getByRole('button', { name: 'LR310/LR350 调试' }).click();
  await page.getByText('我已确认设备旁有人').click();
  for (const typed of ['', '3,5']) {
    // Clears what the last round typed. The text is then typed key by key, so the comma passes
    // through the field's own key handling; for '' no key is pressed and the field stays empty.
    await page.getByLabel('厚度').fill('');
    await page.getByLabel('厚度').pressSequentially(typed);
    await page.getByRole('button', { name: '对焦到 该厚度' }).click();
  }
  // Two clicks must give exactly one `goTo`. A move sent for the empty field would come first in
  // the list and make it longer than [27].
  await expect.poll(() => heights).toEqual([27]);
});

test.each(['LR350SIM0009', 'LR360SIM0004', 'LR390SIM0091', 'CM420SIM0042', 'PV210SIM0030'])(
  'the native screens update the firmware of %s',
  async (sn) => {
    const machine = machineOf(sn);
    const { firmware } = machine;
    firmware.times = { burn: 300, restart: 300 };
    // Read before the update is offered, as the last poll only asks that the version differs from
    // this one.
    const before = firmware.version;
    machine.setSwitches({ newFirmware: true });
    await connect(sn);
    const updateInfo = await call<{ shouldUpdate: boolean }>('checkFirmwareHasUpdate');
    expect(updateInfo.shouldUpdate).toBe(true);
    await call('updateFirmware', { updateInfo });
    await expect.poll(() => firmware.version, { timeout: 40_000 }).not.toBe(before);
  },
);
