/*
 * Offers one simulated PV210 that speaks the new protocol.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { pv210Boards } from '../film/definition/boards';
import { filmWays } from '../film/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'Velmora',
    deviceCode: 'PV210',
    sn: 'PV210SIM0030',
    cloudId: '880210',
    firmware: '40.100.024.00.ht0',
    protocol: 'new',
    takesAccessoryFirmwareByHttp: true,
    // Uses the same boards as the real definition, so both know the same parts.
    createWays: (machine) => filmWays(machine, pv210Boards),
  },
];
