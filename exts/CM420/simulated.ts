/*
 * Offers one simulated machine with the device code CM420, which takes `gavroWays` as its
 * `createWays`.
 */
import { gavroWays } from '@/sim/machines/gavro/gavro';
import type { SimulatedModel } from '@/sim/machines/simulated-model';

export const simulated: SimulatedModel[] = [
  {
    name: 'Gavro',
    deviceCode: 'CM420',
    sn: 'CM420SIM0042',
    cloudId: '880042',
    firmware: '1.0.0',
    protocol: 'new',
    createWays: gavroWays,
  },
];
