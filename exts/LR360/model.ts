/*
 * Lists the LR360, shown as Tarvo, with its picture, guides and Bluetooth set-up. The new protocol
 * starts from 20 here, and `versionId` is the same as in `lr360Definition`.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr360: MachineModel = {
  name: 'LR360',
  extId: 'LR360',
  versionId: '56',
  workspaceId: 'vyx-ext-lr360',
  tagName: 'Tarvo',
  alias: ['LR360'],
  otherNames: ['Tarvo'],
  picture: {
    machine: 'laser',
    tint: '#12a594',
    guides: [
      'ready',
      'focusTipsImage',
      'calibrationStepResult',
      'smartPaperPlaceGuide',
      'smartPaperConfirmGuide',
    ],
  },
  firmware: { newProtocolFrom: 20 },
  setUp: {
    type: 'Tarvo',
    place: 4,
    name: 'Tarvo',
    bluetoothName: 'Tarvo',
    tip: 't7k_app.bluetooth_icon_appears',
  },
  isManaged: true,
};
