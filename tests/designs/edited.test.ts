/*
 * Edits a canvas at random for each seed, burns the displays read from it on one shared bench, and
 * compares the moves with what the canvas shows. A seed whose drawing cannot be brought onto the
 * bed passes without a comparison.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { useFakePage } from '@/exts/laser/fake-laser';
import { bringOntoBed, editAtRandom, loadEditor, readForJob, whatIsSeen } from './edited-canvas';
import { differencesFromScreen, settingsFor } from './edited-differences';
import { LaserBench } from './laser-bench';
import { seeds } from './seeds';

useFakePage();
beforeEach(() => {
  vi.stubGlobal('__PAD_CUSTOM_BUILD__', true);
});
await loadEditor();
const bench = await LaserBench.start();
afterAll(() => bench.close());

/** The side of a Sablo Max's bed, in mm. */
const BED = 220;

test.each(seeds(12))(
  'what is left after the edits of user %i is burnt as the screen shows it',
  async (seed) => {
    const { driver, done } = editAtRandom(seed);
    if (await bringOntoBed(driver, BED)) {
      const displays = await readForJob(driver);
      const burnt = await bench.burnDisplays(displays, settingsFor(displays));
      // The list of edits is the failure message, so a failing seed can be retraced.
      expect(differencesFromScreen(whatIsSeen(driver), burnt), done.join(', ')).toEqual([]);
    }
    driver.destroy();
  },
);
