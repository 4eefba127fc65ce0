/*
 * Describes the LR390 as plain data: its ids and names, its picture and its entry in the set-up
 * list.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

/**
 * The simulated firmware 40.59.012 speaks the new protocol and 40.59.007 the old one, in line with
 * newProtocolFrom 8.
 */
export const lr390: MachineModel = {
  name: 'LR390',
  extId: 'LR390',
  versionId: '59',
  workspaceId: 'vyx-ext-lr390',
  tagName: 'Tarvo Max UV',
  alias: ['LR390'],
  otherNames: ['TarvoMaxUV'],
  hostCode: 'LR390',
  picture: {
    machine: 'laser',
    tint: '#c2559d',
    guides: [
      'ready',
      'focusTipsImage',
      'calibrationStepResult',
      'smartPaperPlaceGuide',
      'smartPaperConfirmGuide',
    ],
  },
  firmware: { newProtocolFrom: 8 },
  setUp: {
    type: 'TarvoMaxUV',
    place: 3,
    name: 'Tarvo Max UV',
    bluetoothName: 'TarvoMaxUV',
    tip: 't7k_app.bluetooth_icon_appears',
    isCurrentDialectOnly: true,
  },
};
