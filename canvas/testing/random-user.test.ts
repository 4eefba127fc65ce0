import { beforeAll, test } from 'vitest';
import { loadPathGeometryKit } from '../kit/path-kit';
import { runRandomUser } from './random-user';

beforeAll(() => loadPathGeometryKit());

test.each([1, 2, 3, 4, 5])(
  'whatever a user does, each undo and redo leads to the state that was there (%i)',
  (seed) => runRandomUser({ seed, steps: 300 }),
);
