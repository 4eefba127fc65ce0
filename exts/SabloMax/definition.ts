import type { ExtDefinition } from '@/ext-framework/contract/definition';
import { network, networkNew } from './device-api';

export const definition: ExtDefinition<never> = {
  id: 'SabloMax',
  name: 'Sablo Max',
  version: '1.3.0',
  machineType: 'LASER',
  shouldCheckFirmware: false,
  processingArea: { base: { width: 220, height: 220, angle: 0 }, data: [] },
  protocols: { network, networkNew: () => networkNew },
  process: {},
  canvasPluginMap: {},
};
