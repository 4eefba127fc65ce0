/*
 * Burns random laser designs on one bench, which all the tests share, and expects the job that
 * comes back to show no differences from the design.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { useFakePage } from '@/exts/laser/fake-laser';
import { loadFonts } from './draw-design';
import { LaserBench } from './laser-bench';
import { randomLaserDesign } from './laser-design';
import { differences } from './laser-differences';
import { seeds } from './seeds';

useFakePage();
beforeEach(() => {
  vi.stubGlobal('__PAD_CUSTOM_BUILD__', true);
});
await loadPathGeometryKit();
await loadFonts();
const bench = await LaserBench.start();
afterAll(() => bench.close());

test.each(seeds(24))('design %i is burnt as it is drawn', async (seed) => {
  const design = randomLaserDesign(seed);
  const job = await bench.burn(design);
  const { laser, mode, isOnPage, mask } = design;
  // The label names the laser, the mode and the extras, as the seed in the title does not tell
  // which kind of design failed.
  expect(
    differences(design, job),
    `${laser}, ${mode}${isOnPage ? ', on a page' : ''}${mask ? ', with a mask' : ''}`,
  ).toEqual([]);
});
