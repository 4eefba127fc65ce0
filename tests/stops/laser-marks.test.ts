/*
 * Tries the stops after alignment marks on one laser.
 */
import { markWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('laser-marks', ['LR390'], markWorks);
