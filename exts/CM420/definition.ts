import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { drawMachine } from '../laser/pictures/draw-machine';
import { cm420ApiTable } from './api/table';
import type { Cm420Ext } from './device/cm420-ext';

export interface Cm420Definition extends ExtDefinition<Cm420Ext> {
  /** The machine's instance ids begin with it. */
  deviceCode: string;
  versionId: string;
}

export const BED = { width: 432, height: 339 } as const;
const area = { ...BED, angle: 0 };
const modes: ProcessMode[] = ['LASER_PLANE', 'LASER_CYLINDER', 'CURVE_PROCESS'];

export const cm420Definition: Cm420Definition = {
  id: 'CM420',
  name: 'Gavro',
  deviceCode: 'CM420',
  versionId: '141',
  extContentId: 'vyx-cm420-ext',
  productID: 'CM420',
  cover: drawMachine({ tint: '#2b8fc4' }),
  firmwareContentId: 'vyx-cm420-firmware',
  canUseSocket: true,
  runsOwnUpdate: true,
  // The type of a Gavro's laser already names its power.
  showUndetectedPower: false,
  processingArea: {
    base: { ...area, startX: 0, startY: 0 },
    data: modes.map((key) => ({ key, ...area })),
  },
  protocols: { network: cm420ApiTable, networkNew: cm420ApiTable },
  supportUrls: {},
};
