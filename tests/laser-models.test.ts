/*
 * Compares the lists that know the laser models, so that a model missing from one of them is
 * noticed. The ids come from the models whose picture shows a laser, and each id leads to its
 * extension class, its row in the simulator, its estimated time and its programs.
 */
import { expect, test } from 'vitest';
import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import machineModels from '@/exts';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { loadConfig } from '@/gcode/config-loader';
import type { LrGcodeConfig } from '@/gcode/series/lr/config';
import { laserLines } from '@/sim/machines/laser-lines';

// Each laser also has to be in some lists of other folders. Without them it would only seem to work.

useFakePage({ isNative: true });

/**
 * Not eager, so an extension is loaded only when a test asks for it.
 */
const modules = import.meta.glob<{ Ext: typeof SabloMaxDevice }>('/exts/*/index.ts');
const commandTests = Object.values(
  import.meta.glob<string>('/sim/machines/laser-commands-*.test.ts', {
    query: '?raw',
    import: 'default',
    eager: true,
  }),
).join();
const comparedPrograms = Object.keys(
  import.meta.glob('/gcode/series/lr/programs/*.gcode', { query: '?raw' }),
);

const lasers = machineModels.filter(({ picture }) => picture?.machine === 'laser').map(({ extId }) => extId);
const extensionOf = async (extId: string) => (await modules[`/exts/${extId}/index.ts`]!()).Ext;

test.each(lasers)('the cancels of a %s are tried, and the time of its jobs is known', async (extId) => {
  const Ext = await extensionOf(extId);
  // Found by the class itself, not by a name.
  const line = laserLines.find((entry) => entry.Ext === Ext);
  expect(line, 'a row in sim/machines/laser-lines.ts').toBeDefined();
  // The quotes belong to the search, so a name that is merely part of a longer one doesn't count.
  expect(commandTests, 'its name in a laser-commands-….test.ts').toContain(`'${line?.name}'`);
  expect(EstimatedTimeId, 'a row in ext-framework/contract/algorithm.ts').toHaveProperty([extId]);
});

/** The lasers for which the app makes the programs. Those of the others are made natively. */
const withPrograms = lasers.filter((extId) => !['LR310', 'LR350'].includes(extId));

test.each(withPrograms)('the canvas of a %s is the bed for which its programs are made', async (extId) => {
  const { processingArea, PLANE_LOW_LIMIT } = createFakeLaser(await extensionOf(extId)).config;
  const programs = loadConfig(extId) as LrGcodeConfig;
  // One comparison for both values, so a failure shows them together.
  expect({ processingArea, PLANE_LOW_LIMIT }).toEqual({
    processingArea: programs.area,
    PLANE_LOW_LIMIT: programs.PLANE_LOW_LIMIT,
  });
  const program = `/gcode/series/lr/programs/${extId}-LASER_PLANE.gcode`;
  // Only the path is looked up; the content of the program isn't loaded.
  expect(comparedPrograms, 'its id in gcode/series/lr/lr.test.ts').toContain(program);
});
