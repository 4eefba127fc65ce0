/*
 * Supplies one simulated open edition that speaks the new protocol. It reuses the ways of the
 * LR390 and hands them the SKU of an edition with a key.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { lr390Ways } from '../LR390/simulated';

/** An edition with a safety key, one of `safetyKeySkus`. */
const sku = 'P1039000401';

export const simulated: SimulatedModel[] = [
  {
    name: 'Tarvo Max UV, open',
    deviceCode: 'LR390-CLASS-4',
    sn: 'LR390SIM0094',
    cloudId: '880094',
    firmware: '40.60.022.00.ht0',
    protocol: 'new',
    lidSensors: ['MCU', 'RK3562'],
    createWays: (machine) => lr390Ways(machine, { sku }),
  },
];
