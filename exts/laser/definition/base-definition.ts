/*
 * Gathers the settings that the lasers of one series share into a single constant, mostly by
 * wiring together tables from other modules. Area, process, templates, calibration and the low
 * limit come from the G-code config, so a change there also changes this definition. `ZAxis` reads
 * `PLANE_LOW_LIMIT` and `workModes` from the laser's config to place the head and to name its
 * state. The order of keys matters around the spread of `sabloMaxCalibration`: it replaces keys of
 * the same name above it and gives way to those below.
 */
import { accessoryExceptions } from '@/ext-framework/accessories/accessory-exceptions';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { config as gcodeConfig } from '@/gcode/devices/lr-series/sablomax/config';
import { network } from '../api/network';
import { networkNew } from '../api/network-new';
import { sabloMaxCalibration } from '../calibration/calibration-records';
import { laserCanvasPlugins } from '../canvas/canvas-plugins';
import { HELP_CENTRE, helpLink, safetyKeySkus } from '../installation';
import { machinePictures } from '../pictures/pictures';
import { cloudTopics } from '../reports/cloud-topics';
import { laserReports } from '../reports/laser-reports';
import { moduleReports } from '../reports/module-reports';
import { deviceModeStateMap, workEventStateMap } from '../series/states';
import type { LaserDefinition } from './laser-definition';
import { resourcePath } from './resource-path';
import { speed } from './speeds';
import { usePermissions } from './use-permissions';

/**
 * Built once when the module loads, and exported so that others can use the same set. It has to
 * stand above the definition, which reads `cover` from it while it is being built.
 */
export const sabloMaxPictures = machinePictures('#3394ff');

/**
 * Builds the hint for a processing mode. The path goes through `helpLink`, so callers pass it
 * without a host. Two of the three hints below leave out `linkText` and get the common "learn
 * more" key; the relief one brings its own.
 */
const tip = (content: string, path: string, linkText = 'device.common.learn_more') => ({
  content,
  link: helpLink(path),
  linkText,
  showLink: true,
});

/**
 * Handed over as `countTimeModes`. The annotation makes a misspelt mode an error at compile time.
 * `LASER_PLANE` is the one mode here without a hint in `modeMsgTip`. The definition holds this
 * very array, so a laser with other modes needs a list of its own: a push would change it for
 * every user of the base.
 */
const timedModes: ProcessMode[] = ['LASER_PLANE', 'RELIEF_PROCESS', 'LASER_CYLINDER', 'CONVEYOR_EXTENSION'];

/** What the lasers of the series have in common. */
export const sabloMaxBaseDefinition: LaserDefinition = {
  id: 'SabloMax',
  name: 'Sablo Max',
  version: '1.0.0',
  versionId: '52',
  extContentId: contentIdPair('sablo-max-ext'),
  firmwareContentId: contentIdPair('sablo-max-firmware'),
  productID: 'LR320',
  machineType: 'LASER',
  cover: sabloMaxPictures.cover,
  /** One number for each laser, in watts. */
  defaultPower: [20, 20],
  laserType: ['RED', 'BLUE'],
  laserTypeAlias: { RED: '455', BLUE: '1064' },

  protocols: { network, networkNew },
  canUseSocket: true,
  socketInfo: laserReports,
  moduleReports,
  cloudTopics,
  workEvents: workEventStateMap,
  workModes: deviceModeStateMap,
  buttonTypeMap: { 1: '1', 2: '2', 5: '5' },
  deviceExceptions: { ...accessoryExceptions },
  /** Firmware of accessories goes with the machine's own files. */
  useAccessoryFileTransferUpgrade: true,
  runsOwnUpdate: true,

  // The job.
  processingArea: gcodeConfig.area,
  process: gcodeConfig.process as LaserDefinition['process'],
  templates: gcodeConfig.templates,
  calibration: gcodeConfig.calibration,
  PLANE_LOW_LIMIT: gcodeConfig.PLANE_LOW_LIMIT,
  ignoreDirectionInCollision: { LASER_CYLINDER: ['bottom'] },
  deviceMetaData: { thicknessRange: [0, 145], dotDurationRange: [40, 3000], speed },
  usePermissions,
  showEstimateTime: true,
  countTime: true,
  countTimeModes: timedModes,

  // Lights, cameras and sensors.
  fillLightNumber: 1,
  cameraNumber: 1,
  PHOTO_RATIO_NORMAL: { width: '4656', height: '3496' },
  PHOTO_RATIO_REDUCTION: { width: '2592', height: '1944' },
  halvesPhotos: true,
  turnsReducedPhotos: true,
  calibrationLight: { fillLightBrightFront: 0, fillLightBrightBack: 50 },
  ...sabloMaxCalibration,
  canSetFlameLevel: true,
  hasFrameButton: true,
  safetyKeySkus: safetyKeySkus.SabloMax,

  resourcePath,
  canvasPluginMap: laserCanvasPlugins as LaserDefinition['canvasPluginMap'],
  supportUrls: {
    fire: helpLink('/SabloMax/support/fire-detected'),
    moveStop: helpLink('/SabloMax/support/device-moved'),
    usb: helpLink('/SabloMax/support/acess-control-key'),
    firmware: helpLink('/SabloMax/support/firmware'),
    autoFocusTip: helpLink('/SabloMax/support/auto-focusing'),
    guide: helpLink('/doc/SabloMax/book'),
    laserFaq: '',
    irPreheatingFaq: helpLink('/sablo/infrared-laser-preheating-method'),
    faqUrl: '',
    material: '',
    updateLog: `${HELP_CENTRE}/article/1096`,
    calibration: helpLink('/vyx/Sablomaxplug/Howtocalibrate'),
  },
  modeMsgTip: {
    CONVEYOR_EXTENSION: tip('device.lr320.conveyor_extension_tip', '/SabloMax/support/user-conveyor-large'),
    LASER_CYLINDER: tip('device.lr320.laser_cylinder_tip', '/SabloMax/support/rotary-attachment'),
    RELIEF_PROCESS: tip(
      'device.lr320.relief_tip',
      '/SabloMax/support/relief',
      'device.lr320.relief_tip_link',
    ),
  },
};
