/*
 * Tries the stops of the general laser works on LR390 variants.
 */
import { laserWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('lr390', ['LR390', 'LR390, old firmware', 'LR390-CLASS-4'], laserWorks);
