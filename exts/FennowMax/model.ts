/*
 * A constant record that describes the machine to the framework: its names, ids, host code,
 * firmware family and job stages.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const fennowMax: MachineModel = {
  name: 'Fennow Max',
  extId: 'FennowMax',
  versionId: '103',
  workspaceId: 'vyx-ext-fennow-mini',
  tagName: 'Fennow Max',
  alias: ['HN690'],
  hostCode: 'HN690',
  firmware: { family: '40.41', newProtocolFrom: 0 },
  jobStages: ['START_PROCESS', 'PAUSE_PROCESS'],
};
