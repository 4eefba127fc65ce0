import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr310: MachineModel = {
  name: 'Orvel Sablo',
  extId: 'LR310',
  versionId: '51',
  workspaceId: 'vyx-ext-lr310',
  tagName: 'Sablo',
  alias: ['Sablo', 'QB7'],
  picture: {
    machine: 'laser',
    tint: '#f0883e',
    guides: ['ready', 'focusTipsImage', 'calibrationStepResult'],
  },
  firmware: { family: '40.51', newProtocolFrom: 20, hasNewProtocolOnly: true },
  setUp: {
    type: 'Sablo',
    place: 10,
    name: 'Sablo',
    bluetoothName: 'Orvel_Sablo_',
    tip: 't7k_app.bluetooth_icon_appears',
  },
  jobStages: ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'],
};
