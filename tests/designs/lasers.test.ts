import { afterAll, expect, test } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { useFakePage } from '@/exts/laser/fake-laser';
import { loadFonts } from './draw-design';
import { LaserBench } from './laser-bench';
import { randomLaserDesign } from './laser-design';
import { differences } from './laser-differences';
import { seeds } from './seeds';

useFakePage();
await loadPathGeometryKit();
await loadFonts();
const bench = await LaserBench.start();
afterAll(() => bench.close());

test.each(seeds(24))('design %i is burnt as it is drawn', async (seed) => {
  const design = randomLaserDesign(seed);
  const job = await bench.burn(design);
  const { laser, mode, mask } = design;
  expect(differences(design, job), `${laser}, ${mode}${mask ? ', with a mask' : ''}`).toEqual([]);
});
