import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { lr310Definition, type SabloDefinition } from '../LR310/definition';
import { helpLink } from '../laser/installation';

/** The small model, which only has the blue laser. */
export const lr350Definition: SabloDefinition = {
  ...lr310Definition,
  id: 'LR350',
  deviceCode: 'LR350',
  name: 'Sablo Mini',
  versionId: '55',
  alias: ['LR350', 'Sablo Mini'],
  extContentId: contentIdPair('sablo-mini-ext'),
  productID: 'LR350',
  firmwareContentId: contentIdPair('lr350-firmware'),
  supportUrls: { guide: '', fire: helpLink('/SabloMini/support/fire-detected') },
  ignoresPings: true,
  hasIRLaser: false,
  hasHallSwitchCloudCheck: false,
};
