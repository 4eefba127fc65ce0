/*
 * Describes the PV210 as plain data: ids, picture and set-up entry, with the new protocol from
 * firmware 24 on, as in the simulated 40.100.024.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const pv210: MachineModel = {
  name: 'PV210',
  extId: 'PV210',
  versionId: '100',
  workspaceId: 'vyx-ext-pv210',
  tagName: 'Velmora',
  picture: { machine: 'printer', tint: '#2b8fc4', guides: ['processHint'] },
  firmware: { newProtocolFrom: 24 },
  setUp: {
    type: 'PV210',
    place: 5,
    name: 'Velmora',
    bluetoothName: 'Velmora',
    tip: 't7k_please_turn_bluetooth',
    isCurrentDialectOnly: true,
  },
  isManaged: true,
};
