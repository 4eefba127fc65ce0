import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const sabloMax: MachineModel = {
  name: 'Orvel Sablo Max',
  extId: 'SabloMax',
  versionId: '52',
  workspaceId: 'vyx-ext-sablo-max',
  tagName: 'Sablo Max',
  alias: ['LR320'],
  hostCode: 'LR320',
  picture: {
    machine: 'laser',
    tint: '#3b77f4',
    guides: [
      'ready',
      'focusTipsImage',
      'calibrationStepResult',
      'smartPaperPlaceGuide',
      'smartPaperConfirmGuide',
    ],
  },
  firmware: { family: '40.52', newProtocolFrom: 15, cloudFrom: '40.52.018.00.ht0' },
  setUp: {
    type: 'SabloMax',
    place: 1,
    name: 'Sablo Max',
    bluetoothName: 'SabloMax',
    tip: 't7k_app.bluetooth_icon_appears',
  },
};
