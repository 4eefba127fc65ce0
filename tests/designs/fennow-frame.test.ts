import { expect, test } from 'vitest';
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

test('a frame that is made after its job is the one that is made alone', async () => {
  const phone = await startTestPlatform();
  const designs = Array.from({ length: 99 }, (_, seed) => randomLaserDesign(seed));
  const design = designs.find(({ laser }) => laser === 'FennowMax')!;
  const laser = connectFennow(phone, design);
  const valuesFor = ({ params }: (typeof design)['shapes'][0]['pen']) => ({
    materialType: 'customize',
    parameter: { customize: params },
  });
  await openProject(phone.files, design, valuesFor, PROJECT.canvasId);
  const frame = async () => {
    await laser.gcodeBuilder.walkBorderGcode();
    return phone.readText('task/border.txt');
  };
  await parseOpenProject(laser, true);
  const alone = await frame();
  await parseOpenProject(laser, false);
  await laser.gcodeBuilder.processGcode();
  expect(await frame()).toBe(alone);
  await phone.close();
});
