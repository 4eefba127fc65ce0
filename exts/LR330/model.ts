/*
 * Lists the LR330 with its names, picture, guides and firmware limits. Its `extId` and `versionId`
 * are the same as `id` and `versionId` in `lr330Definition`.
 */
import type { MachineModel } from '@/ext-framework/contract/machine-model';

export const lr330: MachineModel = {
  name: 'Orvel Sablo Max Safe',
  extId: 'LR330',
  versionId: '53',
  workspaceId: 'vyx-ext-lr330',
  tagName: 'Sablo Max',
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
  firmware: { family: '40.53', newProtocolFrom: 6, cloudFrom: '40.53.008.00.ht0' },
};
