/*
 * Registers the LR380 as a machine model with its picture, firmware and set-up data. Its `extId`
 * and `versionId` carry the same values as `id` and `versionId` in the LR380 definition.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr380: MachineModel = {
  name: 'LR380',
  extId: 'LR380',
  versionId: '58',
  workspaceId: 'vyx-ext-lr380',
  tagName: 'Quintel',
  otherNames: ['Quintel'],
  picture: {
    machine: 'laser',
    tint: '#7c5cff',
    guides: [
      'ready',
      'focusTipsImage',
      'calibrationStepResult',
      'smartPaperPlaceGuide',
      'smartPaperConfirmGuide',
    ],
  },
  firmware: { newProtocolFrom: 3 },
  setUp: {
    type: 'Quintel',
    place: 2,
    name: 'Quintel',
    bluetoothName: 'Quintel',
    tip: 't7k_app.bluetooth_icon_appears',
  },
};
