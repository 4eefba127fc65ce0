/*
 * Tries the stops of the general laser works on three models.
 */
import { laserWorks } from './laser-works';
import { testLasers } from './test-laser';

await testLasers('lr360', ['LR330', 'LR360', 'LR380'], laserWorks);
