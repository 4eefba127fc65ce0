import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { laserWays } from '../laser/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'Sablo Max',
    deviceCode: 'LR320',
    sn: 'LR320SIM0001',
    cloudId: '880001',
    firmware: '40.52.020.00.ht0',
    protocol: 'new',
    createWays: laserWays,
  },
  {
    name: 'Sablo Max, old firmware',
    deviceCode: 'LR320',
    sn: 'LR320SIM0002',
    cloudId: '880002',
    firmware: '40.52.012.00.ht0',
    protocol: 'old',
    createWays: laserWays,
  },
];
