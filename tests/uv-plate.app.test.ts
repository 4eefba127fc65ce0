/*
 * Checks the picture of the plate that the app takes by scanning, and how such a scan ends early.
 * The helper capture starts a scan and answers with a code, which key spells out in full. The
 * tests share one connected printer: the first joins it, the next ones rely on that, and the last
 * joins again after it has cut the link.
 */
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { afterEach, expect, test } from 'vitest';
import { decodePng } from '@/sim/phone/kit/png';
import { startNativeScreens } from './harness/native-screens';

const { phone, errors, machineOf, ask, connect } = await startNativeScreens({ speed: 10 });

const SN = 'PV220SIM0022';

const printer = machineOf(SN);
printer.times.job = 20_000;
const turn = (switches: object) => printer.setSwitches(switches);

afterEach(() => expect(errors).toEqual([]));

const mode = async () => ((await ask('deviceInfo')).data as { currentDeviceMode?: string }).currentDeviceMode;

/** Connects the printer, and waits until it accepts orders. */
async function join(): Promise<void> {
  await connect(SN);
  await expect.poll(mode).toBe('Idle');
}

const capture = (processingMode = 'UV_PRINT') => ask('pv/setBackgroundImg', { processingMode });
const key = (name: string) => `device.pv220.${name}`;

test('the native screens get a picture of the plate', async () => {
  await join();
  const { code, data } = await capture();
  expect(code).toBe('SUCCESS');
  const { diskPath } = data as { diskPath: string };
  expect(diskPath).toMatch(/\/preview\/cis_board_bg_[\d.]+jpg$/);
  const { width, height } = await decodePng(await readFile(phone.files.onDisk(diskPath)));
  // The picture has two pixels per unit and a border of 20 in each direction: 2 * 350 = 700 wide
  // and 2 * 440 = 880 high.
  expect([width, height]).toEqual([2 * (330 + 20), 2 * (420 + 20)]);

  // Pictures from earlier days are deleted.
  const old = phone.files.onDisk(diskPath.replace(/\d+\.jpg$/, '1700000000000.jpg'));
  await writeFile(old, '');
  expect((await capture()).code).toBe('SUCCESS');
  // The planted old file must go, while the picture from the first capture stays.
  expect([existsSync(old), existsSync(phone.files.onDisk(diskPath))]).toEqual([false, true]);

  expect((await capture('ROLL_MATERIAL')).code).toBe(key('capture_background_not_supported'));
  expect((await capture('DTG_PRINT')).code).toBe(key('plate_validation_failed_tip'));
  // With no scan under way there is nothing to cancel, which is answered with false and not as an
  // error.
  expect((await ask('pv/cancelCisScan')).data).toEqual({ cancelled: false });
});

test.each([
  ['Motion', 'a cancel'],
  ['Scan', 'a cancel'],
  ['Scan', 'an opened lid'],
])('in %s, %s ends the scan, and the head stands still', async (stage, event) => {
  // Left pending, so that the event can strike in the middle of the scan.
  const answer = capture();
  await expect.poll(mode, { interval: 20 }).toBe(stage);
  if (event === 'a cancel') expect((await ask('pv/cancelCisScan')).data).toEqual({ cancelled: true });
  else turn({ lidOpen: true });
  expect((await answer).code).toBe(key(event === 'a cancel' ? 'cancel_success' : 'close_lid_before_scan'));
  // After a cancel a new picture works at once; with the lid still open it must fail.
  expect((await capture()).code === 'SUCCESS').toBe(event === 'a cancel');
  turn({ lidOpen: false });
  await expect.poll(mode).toBe('Idle');
});

test('a pulled cable ends the scan, and the printer is not left measuring', async () => {
  const answer = capture();
  await expect.poll(mode, { interval: 20 }).toBe('Scan');
  turn({ lan: false });
  expect((await answer).code).toBe(key('onboarding.link_lost'));
  turn({ lan: true });
  // This waits for Idle, so it would time out if the printer were still scanning.
  await join();
  expect((await capture()).code).toBe('SUCCESS');
});
