/*
 * Derives the LR390-CLASS-4 definition from that of the LR390, with its own ids, content,
 * calibration, G-code head and key SKUs, and with one more request in the new protocol.
 */
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { config as gcodeConfig } from '@/gcode/devices/lr-series/lr390-class-4/config';
import { lr390Definition } from '../LR390/definition';
import { lr390Class4Calibration } from '../laser/calibration/calibration-records';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import { safetyKeySkus } from '../laser/installation';

/**
 * Taken out because it is a function whose result is extended below, while the other protocols
 * pass through unchanged.
 */
const { networkNew, ...protocols } = lr390Definition.protocols;

export const lr390Class4Definition: LaserDefinition = {
  ...lr390Definition,
  id: 'LR390-CLASS-4',
  deviceCode: 'LR390-CLASS-4',
  productID: 'LR390-CLASS-4',
  versionId: '60',
  extContentId: contentIdPair('lr390-class-4-ext'),
  firmwareContentId: contentIdPair('lr390-class-4-firmware'),
  protocols: {
    ...protocols,
    // The LR390 list is built for the same device, then the temperature request is appended. A
    // temperature of 0 is kept, as `??` only skips null and undefined.
    networkNew: (ext) => [
      ...networkNew(ext),
      {
        name: 'getBlueLaserNTC',
        url: '/laser-head/parameter',
        data: { action: 'blue_laser', ctrl: 'get_temp' },
        // Some firmware answers without the outer record.
        transformResult: (answer) => answer.blue_laser_temp ?? answer.data?.blue_laser_temp,
      },
    ],
  },
  templates: { ...lr390Definition.templates, gCodeHead: gcodeConfig.templates.gCodeHead },
  ...lr390Class4Calibration,
  safetyKeySkus: safetyKeySkus['LR390-CLASS-4'],
  hostDecidesOnOpenLid: true,
};
