/*
 * Follows one design from the editor to the burnt material. One page draws a rectangle and a
 * picture and hands them to the simulated phone, and a second page turns them into a program and
 * uploads it to a machine. The burns of that program are compared with the drawn sizes, and then a
 * photo taken through the app has to show the rectangle in its place. The steps build on each
 * other, so their order matters.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import type { KCanvas } from '@/canvas';
import { workpieceOf } from '@/sim/machines/workpiece';
import { decodePng } from '@/sim/phone/kit/png';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

declare global {
  /** The canvas of the editor's page. */
  var KCMG: { canvas: KCanvas };
}

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);

test('a design of the editor is burnt where it was drawn', async () => {
  const { page: editor } = await openPage(phone.address);
  await editor.goto(new URL('dev/editor/index.html?design=empty', editor.url()).href);
  await editor.waitForFunction(() => globalThis.KCMG);
  await editor.evaluate(() => {
    const picture = document.createElement('canvas');
    Object.assign(picture, { width: 200, height: 100 });
    // Only the right half is filled. At a scale of 0.2 the picture spans 30 to 70 across, so burns
    // are expected from 50 on.
    picture.getContext('2d')!.fillRect(100, 0, 100, 100);
    KCMG.canvas.addDisplayToContainerByJSON([
      { type: 'RECT', x: 20, y: 15, width: 50, height: 30 },
      { type: 'BITMAP', x: 30, y: 60, base64: picture.toDataURL(), scale: { x: 0.2, y: 0.2 } },
    ]);
  });
  await editor.getByRole('button', { name: 'job', exact: true }).click();
  await editor.getByRole('button', { name: 'Open in the app' }).click();
  await editor.getByText('2 displays are open in the app').waitFor();

  const machine = machines.machineOf('LR360SIM0004');
  const { page } = await openPage(phone.address, cloud.url, { speed: 5 });
  await page.waitForFunction(() => globalThis.KWS && globalThis.QO?.onlineDeviceManager);
  await page.evaluate(() => KWS.kwsExtService.scanDevice());
  const isFound = (ip: string) => QO.onlineDeviceManager.allDevices.some((device) => device.ip === ip);
  await page.waitForFunction(isFound, machine.address);
  await page.evaluate(async (ip) => {
    // Kept as a global of the page, because the later `evaluate` calls need the same connection.
    globalThis.laser = (await KWS.kwsExtService.connectExtSimple({ ip })) as unknown as typeof laser;
    const { processManager } = laser;
    await processManager.generateGcodeFromVyx('/AppData/vyxFile.vyx', '');
    await processManager.uploadGCode({ autoStart: 0 });
  }, machine.address);

  const { burns } = workpieceOf(machine.program!.motion);
  const boxOf = (lines: typeof burns) => {
    const xs = lines.flatMap(([x1, , x2]) => [x1, x2]);
    const ys = lines.flatMap(([, y1, , y2]) => [y1, y2]);
    // `reduce` takes any number of burns, where spreading them as arguments could exceed the
    // engine's limit. An empty list throws, so missing burns fail the test.
    const ends = (values: number[]) =>
      [Math.min, Math.max].map((end) => Math.round(values.reduce((a, b) => end(a, b))));
    return [...ends(xs), ...ends(ys)];
  };
  // 50 lies between the rectangle, which ends at 45, and the picture, which starts at 60.
  expect(boxOf(burns.filter(([, y]) => y < 50))).toEqual([20, 70, 15, 45]);
  // The left half of the picture is transparent.
  expect(boxOf(burns.filter(([, y]) => y > 50))).toEqual([50, 70, 60, 80]);

  machine.pressButton();
  machine.job.finish();
  machine.job.stop();
  // The page learns of the end of the job later than the machine does.
  await page.waitForFunction(() => !globalThis.laser.isInProcessing);
  const path = await page.evaluate(() =>
    globalThis.laser.setBackGroundImg(0, false).catch((error) => JSON.stringify(error)),
  );
  const photo = await decodePng(await readFile(phone.files.onDisk(path!)));
  const perMm = photo.width / 115;
  /** Where the photo shows the upper edge of the drawn rectangle, in mm. */
  const darkest = Array.from({ length: 200 }, (_, step) => {
    // Steps of 0.05 mm from 10 to 19.95, around the expected 15.
    const y = 10 + step / 20;
    // Follows the column at 45 mm, the middle of the edge from 20 to 70. In a photo 1150 pixels
    // wide, 15 mm is row 150 and column 450.
    const at = Math.round(y * perMm) * photo.width + Math.round(45 * perMm);
    return { y, level: photo.data[at * photo.channels]! };
  }).reduce((dark, point) => (point.level < dark.level ? point : dark));
  // Without a really dark point, the place of the darkest one would say nothing.
  expect(darkest.level).toBeLessThan(100);
  expect(Math.abs(darkest.y - 15)).toBeLessThan(0.5);
});
