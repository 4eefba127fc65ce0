import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { pv230Boards } from '../film/definition/boards';
import { filmWays } from '../film/simulated';

export const simulated: SimulatedModel[] = [
  {
    name: 'Velmora Plus',
    deviceCode: 'PV230',
    sn: 'PV230SIM0031',
    cloudId: '880230',
    firmware: '40.102.001.00.ht0',
    protocol: 'new',
    takesAccessoryFirmwareByHttp: true,
    createWays: (machine) => filmWays(machine, pv230Boards),
  },
];
