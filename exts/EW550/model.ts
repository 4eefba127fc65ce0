/*
 * Plain data that describes the EW550 to the extension framework: its identifiers, its picture,
 * its link and its entry for setting up.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const ew550: MachineModel = {
  name: 'EW550',
  extId: 'EW550',
  versionId: '101',
  workspaceId: 'vyx-ext-ew550',
  tagName: 'EW550',
  picture: { machine: 'press', tint: '#2b8fc4', guides: ['processHint'] },
  link: { isCloudOnly: true },
  setUp: {
    type: 'EW550',
    place: 6,
    name: 'EW550',
    bluetoothName: 'Pimo',
    tip: 't7k_app.bluetooth_icon_appears',
  },
  isManaged: true,
};
