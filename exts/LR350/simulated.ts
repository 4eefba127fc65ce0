/*
 * Provides one simulated LR350, which takes its ways from the LR310 and its firmware from family
 * 40.55.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { sabloWays } from '../LR310/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'Sablo Mini',
    deviceCode: 'LR350',
    sn: 'LR350SIM0009',
    cloudId: '880009',
    firmware: '40.55.021.00.ht1',
    protocol: 'new',
    createWays: sabloWays,
  },
];
