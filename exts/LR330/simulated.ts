/*
 * Provides one simulated LR330 on the new protocol, with the shared laser ways and both lid
 * sensors.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { laserWays } from '../laser/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'LR330',
    deviceCode: 'LR330',
    sn: 'LR330SIM0003',
    cloudId: '880003',
    firmware: '40.53.010.00.ht0',
    protocol: 'new',
    lidSensors: ['H3', 'MCU'],
    createWays: laserWays,
  },
];
