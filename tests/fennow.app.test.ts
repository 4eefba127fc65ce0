/*
 * Drives machines through the calls that native screens make, and compares the answers with the
 * state of the simulated machines. The first test runs once for each of two machines and leaves
 * the second one connected. The update and the drawn design then use that connection, so they
 * can't run without it. The last test works through the buttons of the page instead of direct
 * calls.
 */
import { expect, test } from 'vitest';
import type { KCanvas } from '@/canvas';
import { workpieceOf } from '@/sim/machines/workpiece';
import { startNativeScreens } from './harness/native-screens';
import { openPage } from './harness/page';

const { phone, page, errors, machineOf, ask, call, lastPush, connect } = await startNativeScreens({
  speed: 20,
});

declare global {
  /** The canvas of the editor's page. */
  var KCMG: { canvas: KCanvas };
}

/** The machine of the last connection. */
const current = machineOf('HN690SIM0021');

test.each(['HN690SIM0020', 'HN690SIM0021'])(
  'the native screens measure, frame and run a job on %s',
  async (sn) => {
    const machine = machineOf(sn);
    await connect(sn);
    await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);

    await call('fennowm/setFillLight', { value: 50 });
    // The screens and the machine use different scales: 50 arrives as 128.
    expect(machine.configs.fillLightBrightness).toBe(128);
    await call('fennowm/moveGoToWithCheck', { x: 100, y: 80 });
    expect(await call('fennowm/getHeadPosition')).toEqual({ x: 100, y: 80 });
    expect(await call('fennowm/autoFocus')).toEqual({ thickness: 3 });

    // The last line names neither S nor F, as both stay in force from the line before.
    const gcode = 'G90\nG0X10Y10S0\nG1X40Y10S500F600\nG1X40Y30\n';
    await call('fennowm/startWalkBorder', { gcode });
    await expect.poll(() => machine.job.current?.kind).toBe('frame');
    await call('fennowm/stopWalkBorder');
    await expect.poll(() => machine.job.phase).toBe('idle');

    // The upload call carries no program. It takes the one in this file, as the comparison below
    // shows.
    await phone.files.write('task/gcode.txt', gcode);
    expect(await call('uploadGCodeWithCheck', {})).toMatchObject({ success: 1 });
    expect(machine.program!.motion).toBe(gcode);
    // The upload alone doesn't start the job. That takes the button on the machine.
    machine.pressButton();
    await expect.poll(() => machine.job.phase).toBe('running');
    // A pause may be refused just after the start, so it is tried until it succeeds with null. The
    // polling ends there, and no second pause is sent.
    await expect.poll(() => call('fennowm/pauseProcessing').catch(() => 'not yet')).toBeNull();
    expect(machine.job.phase).toBe('paused');
    // The call returns once the machine has stopped, so the phase can be read without waiting.
    await call('fennowm/cancelProcess');
    expect(machine.job.phase).toBe('idle');
    expect(errors).toEqual([]);
  },
);

test('an update runs once, and the machine comes back with it', async () => {
  const { firmware } = current;
  // Set before the update starts, as are the switch that offers new firmware and the note of the
  // old version.
  firmware.times = { burn: 300, restart: 300 };
  current.setSwitches({ newFirmware: true });
  const before = firmware.version;
  expect(await call('fennowm/checkFirmwareHasUpdate')).toMatchObject({ shouldUpdate: true });
  await call('fennowm/startFirmwareUpdate');
  // The first call returns while the update is still running, so a second one meets it. `ask`
  // gives the code of a refusal, where `call` would reject.
  const { code } = await ask('fennowm/startFirmwareUpdate', {});
  expect(code).toBe('FIRMWARE_ALREADY_UPGRADING');
  const status = () => page.evaluate(() => KWS.kwsExtService.deviceInfo().fmUpdateStatus);
  await expect.poll(status, { timeout: 40_000 }).toMatchObject({ step: 'success', error: '' });
  expect(firmware.version).not.toBe(before);
});

test('a drawn design is framed and burnt where it was drawn', async () => {
  const { page: editor } = await openPage(phone.address);
  await editor.goto(new URL('dev/editor/index.html?design=empty', editor.url()).href);
  await editor.waitForFunction(() => globalThis.KCMG);
  await editor.evaluate(() =>
    KCMG.canvas.addDisplayToContainerByJSON([{ type: 'RECT', x: 20, y: 15, width: 50, height: 30 }]),
  );
  await editor.getByRole('button', { name: 'job', exact: true }).click();
  await editor.getByRole('button', { name: 'Open in the app' }).click();
  await editor.getByText('1 displays are open in the app').waitFor();

  await page.evaluate(() => {
    // A new hash changes the screen without loading the page again, so the connection lives on.
    location.hash = '#/device-service-debug/feature';
  });
  await page.getByRole('button', { name: '加工', exact: true }).click();
  await page.getByRole('button', { name: '走边框', exact: true }).click();
  await expect.poll(() => current.job.current?.kind).toBe('frame');
  await page.getByRole('button', { name: 'End' }).click();
  // The frame has to be over before the design is uploaded.
  await expect.poll(() => current.job.phase).toBe('idle');

  await page.getByRole('button', { name: '上传设计' }).click();
  await expect.poll(() => current.job.phase).toBe('ready');
  const { burns } = workpieceOf(current.program!.motion);
  const ends = (values: number[]) => [Math.min(...values), Math.max(...values)].map(Math.round);
  // The machine places its red cross, and the laser burns 29 mm to the right of it.
  expect(ends(burns.flatMap(([x1, , x2]) => [x1, x2]))).toEqual([-9, 41]);
  // Only x is shifted: 20 - 29 = -9 and 70 - 29 = 41, while y keeps the drawn 15 to 45.
  expect(ends(burns.flatMap(([, y1, , y2]) => [y1, y2]))).toEqual([15, 45]);
  const cancel = page.getByRole('button', { name: '取消', exact: true });
  // The first tap gets no answer, so only the second one, sent after the machine speaks again, is
  // expected to end the job.
  current.setSwitches({ silent: true });
  await cancel.click();
  // While the machine has not answered, the button stays enabled for a second tap.
  expect(await cancel.isEnabled()).toBe(true);
  current.setSwitches({ silent: false });
  await cancel.click();
  await expect.poll(() => current.job.phase).toBe('idle');
  expect(errors).toEqual([]);
});
