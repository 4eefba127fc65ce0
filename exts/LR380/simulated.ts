/*
 * Supplies one simulated LR380 that speaks the new protocol, with two lid sensors and the shared
 * laser ways.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { laserWays } from '../laser/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'LR380',
    deviceCode: 'LR380',
    sn: 'LR380SIM0005',
    cloudId: '880005',
    firmware: '40.58.005.00.ht0',
    protocol: 'new',
    lidSensors: ['H3', 'MCU'],
    createWays: laserWays,
  },
];
