import type { ExtDefinition } from '@/ext-framework/contract/definition';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { helpLink } from '../laser/installation';
import { deviceExceptions } from './alarms';
import type { Lr310Ext } from './device/lr310-ext';
import { networkNew } from './wire/api';

/** The definition of a Sablo. Its two models differ in nothing else. */
export interface SabloDefinition extends ExtDefinition<Lr310Ext> {
  /** The machine's instance ids begin with it. */
  deviceCode: string;
  versionId: string;
  alias: string[];
  connectType: string;
  /** The model has an infrared laser besides the blue one. */
  hasIRLaser: boolean;
  hasHallSwitchCloudCheck: boolean;
}

const AREA = { width: 115, height: 115, angle: 0 };

export const lr310Definition: SabloDefinition = {
  id: 'LR310',
  deviceCode: 'QB7',
  name: 'Sablo',
  versionId: '51',
  machineType: 'LASER',
  alias: ['Sablo', 'QB7'],
  extContentId: contentIdPair('sablo-ext'),
  productID: 'QB7',
  firmwareContentId: contentIdPair('lr310-firmware'),
  canUseSocket: true,
  connectType: 'wifi',
  deviceExceptions,
  protocols: { networkNew },
  processingArea: { base: AREA, data: [{ key: 'LASER_PLANE', ...AREA }] },
  supportUrls: { guide: '', fire: helpLink('/support/Sablo/Flame_false') },
  process: {},
  canvasPluginMap: {},
  runsOwnUpdate: true,
  hasIRLaser: true,
  hasHallSwitchCloudCheck: true,
};
