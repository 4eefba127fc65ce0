import { beforeAll, expect, test } from 'vitest';
import { canvasReady } from '../index';
import { runRandomUserInPage } from './random-user';

beforeAll(() => canvasReady);

// Masks work on pictures, which there are only in a page.
test.each([1, 2, 3])(
  'with pictures, too, each undo and redo leads to the state that was there (%i)',
  async (seed) => {
    await expect(runRandomUserInPage({ seed, steps: 150 })).resolves.toBeUndefined();
  },
);
