/*
 * Lists the LR350 with its names, picture, guides, Bluetooth set-up and job stages. Its firmware
 * is marked as having the new protocol only, and `versionId` is the same as in `lr350Definition`.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr350: MachineModel = {
  name: 'Orvel Sablo Mini',
  extId: 'LR350',
  versionId: '55',
  workspaceId: 'vyx-ext-lr350',
  tagName: 'Sablo Mini',
  alias: ['Sablo Mini'],
  picture: {
    machine: 'laser',
    tint: '#f0883e',
    guides: ['ready', 'focusTipsImage', 'calibrationStepResult'],
  },
  firmware: { family: '40.55', newProtocolFrom: 20, hasNewProtocolOnly: true },
  setUp: {
    type: 'LR350',
    place: 11,
    name: 'Sablo Mini',
    bluetoothName: 'Orvel_SabloMini',
    tip: 't7k_app.bluetooth_icon_appears',
  },
  jobStages: ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'],
};
