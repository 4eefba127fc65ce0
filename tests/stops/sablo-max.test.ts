/*
 * Tries the general laser works on both firmware versions.
 */
import { laserWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('sablo-max', ['Sablo Max', 'Sablo Max, old firmware'], laserWorks);
