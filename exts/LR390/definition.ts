/*
 * Describes the LR390 as data on top of the family's base definition: identity, protocols,
 * reports, work area, calibration, cameras and help pages. Later fields replace earlier ones, so
 * the calibration record overrides what stands above it and is itself overridden by what follows.
 * The LR390-CLASS-4 definition spreads this record in turn, so a change here also reaches that
 * edition unless it sets the field itself.
 */
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { config as gcodeConfig } from '@/gcode/devices/lr-series/lr390/config';
import { network } from '../laser/api/network';
import { networkNew } from '../laser/api/network-new';
import { lr390Calibration } from '../laser/calibration/calibration-records';
import { sabloMaxBaseDefinition } from '../laser/definition/base-definition';
import type { LaserDefinition } from '../laser/definition/laser-definition';
import { withReports } from '../laser/definition/sablo-max-definition';
import { helpLink } from '../laser/installation';
import { takeKeyedLidReport } from '../laser/reports/lid-sensors';
import { lr390Network, lr390NetworkNew } from './api';
import { pictures } from './pictures';
import { lr390Reports } from './reports';

/**
 * The photo size stands here twice, as strings in `PHOTO_RATIO_NORMAL` and as numbers in
 * `cameraGeometry`, both 4000 by 3000, so change them together. The base's cloud topics stay, but
 * "/gap/status" gets the reader for keyed lid reports.
 */
export const lr390Definition: LaserDefinition = {
  ...sabloMaxBaseDefinition,
  id: 'LR390',
  name: 'LR390',
  deviceCode: 'LR390-CLASS-1',
  productID: 'LR390-CLASS-1',
  versionId: '59',
  extContentId: contentIdPair('lr390-class-1-ext'),
  firmwareContentId: contentIdPair('lr390-class-1-firmware'),
  defaultPower: 5,
  laserType: ['UV'],
  laserTypeAlias: { UV: '355' },
  hasUvLaser: true,
  cover: pictures.cover,
  protocols: {
    // A function, as the entries for the lid sensors need the device to read their answers.
    network: (ext) => [...network(ext), ...lr390Network(ext)],
    // The LR390-CLASS-4 definition calls this too and appends its own request to the result.
    networkNew: (ext) => [...networkNew(ext), ...lr390NetworkNew(ext)],
  },
  socketInfo: withReports(lr390Reports),
  cloudTopics: { ...sabloMaxBaseDefinition.cloudTopics, '/gap/status': takeKeyedLidReport },

  processingArea: gcodeConfig.area,
  templates: gcodeConfig.templates,
  PLANE_LOW_LIMIT: gcodeConfig.PLANE_LOW_LIMIT,

  ...lr390Calibration,
  fillLightNumber: 2,
  cameraNumber: 2,
  PHOTO_RATIO_NORMAL: { width: '4000', height: '3000' },
  halvesPhotos: false,
  turnsReducedPhotos: false,
  supportThicknessCalibration: true,
  cameraGeometry: {
    image_src_w: 4000,
    image_src_h: 3000,
    image_dst_w: 2000,
    image_dst_h: 2000,
    rotate: true,
  },
  canSetFlameLevel: false,
  hasFrameButton: false,
  safetyKeySkus: [],

  supportUrls: {
    fire: helpLink('/TarvoMaxUV/support/fire-detected'),
    moveStop: helpLink('/TarvoMaxUV/support/device-moved'),
    usb: helpLink('/TarvoMaxUV/support/access-control-key'),
    firmware: helpLink('/TarvoMaxUV/support/firmware'),
    autoFocusTip: helpLink('/TarvoMaxUV/support/auto-focusing'),
    guide: helpLink('/doc/TarvoMaxUV/book'),
    laserFaq: '',
    faqUrl: '',
    material: '',
    updateLog: helpLink('/doc/TarvoMaxUV/ext-notes'),
    calibration: helpLink('/TarvoMaxUV/support/laser-calibration'),
  },
};
