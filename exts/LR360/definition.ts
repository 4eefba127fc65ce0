/*
 * Describes the LR360 by laying its own values over the shared base definition. Requests are built
 * for each device from the shared entries plus those for the camera and the lid, once for the old
 * protocol and once for the new. Lid reports from the socket and from the cloud both end in
 * `takeLidReport`. The working area, the templates and the lower plane limit come from the gcode
 * config, so that the definition and the gcode agree.
 */
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { config as gcodeConfig, SAFETY_KEY_BLUE_LIGHT } from '@/gcode/devices/lr-series/lr360/config';
import { readLidSensors } from '../laser/api/answers';
import { network } from '../laser/api/network';
import { networkNew } from '../laser/api/network-new';
import type { LaserEntry } from '../laser/api/requests';
import { lr360Calibration } from '../laser/calibration/calibration-records';
import { sabloMaxBaseDefinition } from '../laser/definition/base-definition';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import { withReports } from '../laser/definition/sablo-max-definition';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';
import { helpLink, safetyKeySkus } from '../laser/installation';
import { machinePictures } from '../laser/pictures/pictures';
import { lr360Reports, takeLidReport } from './reports';

export const pictures = machinePictures('#2f9e8f');

/**
 * A function and not a constant, as `readLidSensors` needs the device whose lid it reads.
 */
const oldEntries = (ext: SabloMaxDevice): LaserEntry[] => [
  { name: 'exposure', url: '/camera', port: 8329, timeout: 60_000 },
  { name: 'gapStatus', url: '/peripheral/gap', transformResult: readLidSensors(ext) },
];

/**
 * The same two names as for the old protocol, so callers need not know which one is in use. Here
 * the exposure is a post without a port of its own, and the lid is asked for by a parameter. The
 * temperature query exists only in this list.
 */
const newEntries = (ext: SabloMaxDevice): LaserEntry[] => [
  { name: 'exposure', type: 'post', url: '/camera', timeout: 60_000 },
  {
    name: 'gapStatus',
    url: '/peripheral/param',
    params: { type: 'gap' },
    transformResult: readLidSensors(ext),
  },
  {
    name: 'getBlueLaserNTC',
    url: '/v1/peripheral/param',
    params: { type: 'ntc' },
    // Unpacks the one value that callers want: an answer of { blue: 41 } becomes 41, and an answer
    // without that field becomes undefined.
    transformResult: ({ blue }) => blue,
  },
];

/**
 * The order of the spreads matters, as later fields win: the base comes first, and
 * `lr360Calibration` overrides what stands above it but yields to what follows. `cloudTopics`
 * spreads the topics of the base again, because a bare object would drop them all.
 */
export const lr360Definition: LaserDefinition = {
  ...sabloMaxBaseDefinition,
  id: 'LR360',
  name: 'Tarvo',
  deviceCode: 'LR360',
  versionId: '56',
  extContentId: contentIdPair('lr360-ext'),
  firmwareContentId: contentIdPair('lr360-firmware'),
  productID: 'LR360',
  defaultPower: 5,
  laserTypeAlias: { BLUE: '455', RED: '1064' },
  cover: pictures.cover,
  protocols: {
    network: (ext) => [...network(ext), ...oldEntries(ext)],
    networkNew: (ext) => [...networkNew(ext), ...newEntries(ext)],
  },
  socketInfo: withReports(lr360Reports),
  cloudTopics: { ...sabloMaxBaseDefinition.cloudTopics, '/gap/status': takeLidReport },
  buttonTypeMap: { 3: '1', 0: '2', 5: '5' },

  processingArea: gcodeConfig.area,
  templates: gcodeConfig.templates,
  PLANE_LOW_LIMIT: gcodeConfig.PLANE_LOW_LIMIT,

  ...lr360Calibration,
  fillLightNumber: 2,
  fillLightPercentMapping: 'linear',
  PHOTO_RATIO_NORMAL: { width: '4000', height: '3000' },
  halvesPhotos: false,
  turnsReducedPhotos: false,
  exposesByStream: true,
  calibrationLight: { fillLightBrightFront: 50, fillLightBrightBack: 0 },
  supportThicknessCalibration: true,
  cameraGeometry: {
    image_src_w: 4000,
    image_src_h: 3000,
    rotate: true,
    image_dst_w: 2000,
    image_dst_h: 2000,
    crop_rect: { x: 0, y: 0, width: 1150, height: 1150 },
  },
  hasLocalInfrared: true,
  canSetFlameLevel: false,
  canPreheat: true,
  hasFrameButton: false,
  isSecondLaserFirst: true,
  safetyKeySkus: safetyKeySkus.LR360,
  safetyKeyBlueLight: SAFETY_KEY_BLUE_LIGHT,

  supportUrls: {
    fire: helpLink('/Tarvo/support/fire-detected'),
    moveStop: helpLink('/Tarvo/support/device-moved'),
    usb: helpLink('/Tarvo/support/access-control-key'),
    firmware: helpLink('/Tarvo/support/firmware'),
    autoFocusTip: helpLink('/Tarvo/support/auto-focusing'),
    guide: helpLink('/doc/Tarvo/book'),
    laserFaq: '',
    faqUrl: '',
    material: '',
    updateLog: helpLink('/doc/Tarvo/ext-notes'),
    calibration: helpLink('/Tarvo/support/laser-calibration'),
  },
};
