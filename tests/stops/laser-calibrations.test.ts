/*
 * Tries the stops of the calibration works on one laser.
 */
import { calibrationWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('laser-calibrations', ['Sablo Max, old firmware'], calibrationWorks);
