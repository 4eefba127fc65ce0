/** What tells one machine from another. A new one is a record in this list. */
export interface MachineModel {
  name: string;
  deviceCode: string;
  sn: string;
  /** The machine's id in the cloud. */
  cloudId: string;
  firmware: string;
  protocol: 'new' | 'old';
  laserPower: number[];
  laserType: string[];
  /** Where several sensors watch the lid, their names; each reports for itself. */
  lidSensors?: string[];
}

const RED_AND_BLUE = { laserPower: [20, 2], laserType: ['RED', 'BLUE'] };

/** In the order of their addresses: the first machine is the phone's next neighbour. */
export const machineModels: MachineModel[] = [
  {
    name: 'Sablo Max',
    deviceCode: 'LR320',
    sn: 'LR320SIM0001',
    cloudId: '880001',
    firmware: '40.52.020.00.ht0',
    protocol: 'new',
    ...RED_AND_BLUE,
  },
  {
    name: 'Sablo Max, old firmware',
    deviceCode: 'LR320',
    sn: 'LR320SIM0002',
    cloudId: '880002',
    firmware: '40.52.012.00.ht0',
    protocol: 'old',
    ...RED_AND_BLUE,
  },
  {
    name: 'LR330',
    deviceCode: 'LR330',
    sn: 'LR330SIM0003',
    cloudId: '880003',
    firmware: '40.53.010.00.ht0',
    protocol: 'new',
    lidSensors: ['H3', 'MCU'],
    ...RED_AND_BLUE,
  },
  {
    name: 'LR360',
    deviceCode: 'LR360',
    sn: 'LR360SIM0004',
    cloudId: '880004',
    firmware: '40.56.022.00.ht0',
    protocol: 'new',
    lidSensors: ['MCU', 'RK3562'],
    ...RED_AND_BLUE,
  },
  {
    name: 'LR380',
    deviceCode: 'LR380',
    sn: 'LR380SIM0005',
    cloudId: '880005',
    firmware: '40.58.005.00.ht0',
    protocol: 'new',
    lidSensors: ['H3', 'MCU'],
    ...RED_AND_BLUE,
  },
];
