import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const pv230: MachineModel = {
  name: 'PV230',
  extId: 'PV230',
  versionId: '102',
  workspaceId: 'vyx-ext-pv230',
  tagName: 'PV230',
  picture: { machine: 'printer', tint: '#2b8fc4', guides: ['processHint'] },
  firmware: { newProtocolFrom: 1 },
  setUp: {
    type: 'PV230',
    place: 7,
    name: 'PV230',
    bluetoothName: 'VelmoraP',
    tip: 't7k_please_turn_bluetooth',
    isCurrentDialectOnly: true,
  },
  isManaged: true,
};
