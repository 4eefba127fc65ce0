/*
 * Checks that a search leaves alone a cross moved while `findMarks` is pending: red keeps the
 * drawn 3/3, blue takes the found 2/2.
 */
import { expect, test } from 'vitest';
import { SabloMaxExt } from '../../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../../fake-laser';
import { useCrosses } from './crosses';

useFakePage();

test('a cross that the user draws while the marks are looked for stays where he has put it', async () => {
  const found = { red: { x: 1, y: 1 }, blue: { x: 2, y: 2 } };
  const drawn = { x: 3, y: 3 };
  const crosses = useCrosses(createFakeLaser(SabloMaxExt), {
    lights: ['red', 'blue'],
    findMarks: async () => {
      // Runs after the search has cleared its set of moved crosses, so red counts as moved.
      crosses.moveCross('red', drawn);
      crosses.release('red');
      return found;
    },
  });
  await crosses.search();
  expect(crosses.lightPositions).toEqual({ red: drawn, blue: found.blue });
});
