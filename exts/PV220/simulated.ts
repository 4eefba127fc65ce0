/*
 * Describes two simulated printers that share device code and firmware but differ in serial number
 * and cloud id. The second also hands a SKU to `uvWays`, which the first leaves out.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { uvWays } from '@/sim/machines/uv/uv-ways';
import { UvSku } from './model/hardware';

export const simulated: SimulatedModel[] = [
  {
    name: 'PV220',
    deviceCode: 'PV220',
    sn: 'PV220SIM0022',
    cloudId: '880220',
    firmware: '40.101.003.00.ht0',
    protocol: 'new',
    createWays: (machine) => uvWays(machine),
  },
  {
    name: 'PV220 for film',
    deviceCode: 'PV220',
    sn: 'PV220SIM0023',
    cloudId: '880223',
    firmware: '40.101.003.00.ht0',
    protocol: 'new',
    createWays: (machine) => uvWays(machine, UvSku.DOUBLE_UV_DTG),
  },
];
