/*
 * Checks how a FennowMax frames and rebuilds a job by running its G-code builder on a simulated
 * phone. The tests open the same project through openOnFennow, parse it for a frame (true) or for
 * a job (false), and then look at the border file, the heights of the parsed elements or the
 * refusal.
 */
import { expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { parseOpenProject } from '@/exts/FennowMax/debug/open-project';
import { useFakePage } from '@/exts/laser/fake-laser';
import { startTestPlatform } from '@/sim/phone/kit/test-platform';
import { connectFennow } from './connect-laser';
import { loadFonts } from './draw-design';
import { randomLaserDesign } from './laser-design';
import { openProject, PROJECT } from './project-file';

useFakePage();
await loadPathGeometryKit();
await loadFonts();

async function openOnFennow() {
  const phone = await startTestPlatform();
  // The first FennowMax among seeds 0 to 98 is taken. It is generated afresh for each call, as its
  // focal length is overwritten below.
  const designs = Array.from({ length: 99 }, (_, seed) => randomLaserDesign(seed));
  const design = designs.find(({ laser }) => laser === 'FennowMax')!;
  const laser = connectFennow(phone, design);
  const valuesFor = ({ params }: (typeof design)['shapes'][0]['pen']) => ({
    materialType: 'customize',
    parameter: { customize: params },
  });
  design.settings.focalLen = 12;
  await openProject(phone.files, design, valuesFor, PROJECT.canvasId);
  return { phone, laser };
}

test('a frame is the same whether it is made after its job or alone', async () => {
  const { phone, laser } = await openOnFennow();
  const frame = async () => {
    await laser.gcodeBuilder.walkBorderGcode();
    return phone.readText('task/border.txt');
  };
  await parseOpenProject(laser, true);
  const alone = await frame();
  // Now the same laser makes its job first, and the border must still match the earlier text
  // exactly.
  await parseOpenProject(laser, false);
  await laser.gcodeBuilder.processGcode();
  expect(await frame()).toBe(alone);
  await phone.close();
});

test('a job is made again for each height that is measured, also on the bare bed', async () => {
  const { phone, laser } = await openOnFennow();
  await parseOpenProject(laser, false);
  const heightsFor = async (height?: number) => {
    await laser.gcodeBuilder.rebuildGcode(undefined, height);
    return new Set(laser.dataParser!.source.elements.map(({ z }) => z));
  };
  // Without an argument the project's own focal length of 12 holds. The 0 must not be taken for a
  // missing height, which would give 12 again.
  expect([await heightsFor(), await heightsFor(3), await heightsFor(0)]).toEqual(
    [12, 3, 0].map((height) => new Set([height])),
  );
  await phone.close();
});

test('no frame moves the head beyond the bed', async () => {
  vi.stubGlobal('__PAD_CUSTOM_BUILD__', true);
  const { phone, laser } = await openOnFennow();
  await parseOpenProject(laser, true);
  // A bound of 330 exceeds the side of 300 that BEDS gives this laser.
  laser.dataParser!.bounds = [0, 0, 330, 20];
  await expect(laser.gcodeBuilder.walkBorderGcode()).rejects.toMatchObject({ key: 'boundary' });
  await phone.close();
});
