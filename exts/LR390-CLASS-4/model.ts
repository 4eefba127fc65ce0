/*
 * Registers the LR390-CLASS-4 as a machine model. Its `name` and `alias` both say LR390, so the
 * edition shows in `extId`, which equals the definition's `id`.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr390Class4: MachineModel = {
  name: 'LR390',
  extId: 'LR390-CLASS-4',
  versionId: '130',
  workspaceId: 'vyx-ext-lr390-class4',
  tagName: 'Tarvo Max UV',
  alias: ['LR390'],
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
  firmware: { newProtocolFrom: 20 },
};
