/*
 * Describes the printer to the app as one constant record of ids, picture, connection and set-up
 * data, without any logic of its own.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const pv220: MachineModel = {
  name: 'PV220',
  extId: 'PV220',
  versionId: '101',
  workspaceId: 'vyx-ext-pv220',
  tagName: 'PV220',
  picture: { machine: 'printer', tint: '#2b8fc4', guides: ['processHint'] },
  link: { plainReports: 'lan', isListedByClimate: true },
  setUp: { type: 'PV220', place: 8, name: 'PV220', bluetoothName: 'Yxo', tip: 't7k_please_turn_bluetooth' },
  isManaged: true,
};
