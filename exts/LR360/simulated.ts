/*
 * Provides three simulated LR360 machines from one template. The two copies replace the name,
 * serial number and cloud id, which must differ to tell them apart, and add a Bluetooth name with
 * a current or an older dialect.
 */
import type { SimulatedModel } from '@/sim/machines/simulated-model';
import { laserWays } from '../laser/simulated';

const lr360: SimulatedModel = {
  name: 'LR360',
  deviceCode: 'LR360',
  sn: 'LR360SIM0004',
  cloudId: '880004',
  firmware: '40.56.022.00.ht0',
  protocol: 'new',
  lidSensors: ['MCU', 'RK3562'],
  createWays(machine) {
    const ways = laserWays(machine, { side: 115, camera: { x: 0, y: 0 }, plane: 12 });
    // `configs` is spread once more, so that the shared settings stay and just these three change.
    return {
      ...ways,
      configs: { ...ways.configs, fillLightBrightFront: 138, fillLightBrightBack: 138, needPreheat: false },
      files: { '3/local_ir.txt': '100 100 0.0\n' },
    };
  },
};

export const simulated: SimulatedModel[] = [
  lr360,
  {
    ...lr360,
    name: 'Tarvo 0006',
    sn: 'LR360SIM0006',
    cloudId: '880006',
    outOfTheBox: { bluetoothName: 'Tarvo-0006', rssi: -48, dialect: 'current' },
  },
  {
    ...lr360,
    name: 'Tarvo 0007',
    sn: 'LR360SIM0007',
    cloudId: '880007',
    outOfTheBox: { bluetoothName: 'Tarvo-0007', rssi: -66, dialect: 'older' },
  },
];
