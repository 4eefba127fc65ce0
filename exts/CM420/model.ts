/*
 * Describes the machine as one constant record: its ids, picture, firmware and link settings, and
 * the names and tip used to set it up.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const cm420: MachineModel = {
  name: 'Gavro',
  extId: 'CM420',
  versionId: '141',
  workspaceId: 'vyx-ext-cm420',
  tagName: 'Gavro',
  picture: { machine: 'craft', tint: '#2b8fc4', guides: ['processHint'] },
  firmware: { newProtocolFrom: 0 },
  link: { plainReports: 'everywhere', sendsRecords: true },
  setUp: { type: 'CM420', place: 9, name: 'Gavro', bluetoothName: 'Gavro', tip: 't7k_please_turn_bluetooth' },
  isManaged: true,
};
