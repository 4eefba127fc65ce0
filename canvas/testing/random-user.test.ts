/*
 * Runs five seeded random users of 300 steps each outside a page, once the path kit and the glyphs
 * for their texts are loaded.
 */
import { beforeAll, test } from 'vitest';
import { loadPathGeometryKit } from '../kit/path-kit';
import { createTestFonts } from './fonts';
import { runRandomUser } from './random-user';

beforeAll(async () => {
  const fonts = createTestFonts();
  fonts.install();
  await Promise.all([loadPathGeometryKit(), fonts.load('HELO ')]);
});

test.each([1, 2, 3, 4, 5])(
  'whatever a user does, each undo and redo leads to the state that was there (%i)',
  (seed) => runRandomUser({ seed, steps: 300 }),
);
