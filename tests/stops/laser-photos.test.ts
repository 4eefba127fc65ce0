/*
 * Tries the stops of the photo works on one laser.
 */
import { photoWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('laser-photos', ['LR390'], photoWorks);
