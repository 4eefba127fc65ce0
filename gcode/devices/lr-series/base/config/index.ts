import type { LrGcodeConfig } from '../../../../series/lr/config';
import { lrArea } from './area';
import { LR_SERIES_CALIBRATION } from './calibration';
import { templates } from './templates';

/** How the lasers of the series run jobs; records are keyed by processing mode, speeds in mm/s. */
export const lrProcess = {
  canStopWalkBorder: true,
  showTotalTime: false,
  supportPedalButton: false,
  walkBorder: {
    /** What the user may set. */
    default: {
      power: { min: 1, max: 10, default: 4, enable: true },
      speed: { min: 1, max: 12_000, default: 12_000, enable: true },
      mode: {
        LASER_PLANE: ['rect', 'outline'],
        LASER_CYLINDER: ['scan'],
        CONVEYOR_EXTENSION: ['scan'],
        RELIEF_PROCESS: ['rect', 'outline'],
      },
      enableOutline: true,
      enable: true,
      disableInPreviewHeader: true,
      mutative: { LASER_PLANE: true, LASER_CYLINDER: true, CONVEYOR_EXTENSION: true, RELIEF_PROCESS: true },
    },
    defaultWalkBorderParams: {
      LASER_PLANE: { power: 4, speed: 24_000, mode: 'rect' },
      LASER_CYLINDER: { power: 4, speed: 10_000, mode: 'scan' },
      CONVEYOR_EXTENSION: { power: 4, speed: 24_000, mode: 'scan' },
      RELIEF_PROCESS: { power: 4, speed: 24_000, mode: 'rect' },
    },
    defaultSpeedByMode: { rect: 24_000, outline: 16_000, scan: 10_000 },
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 0,
    swap_xy: 0,
    enableRelative: false,
    accel: 5000,
    overScanRequired: false,
    rollerMultiple: 0.59917,
    rollerMultipleObject: { LASER_CYLINDER: 0.59917, CONVEYOR_EXTENSION: 0.74592 },
    speed: { CONVEYOR_EXTENSION: 9600 },
  },
  preview: { extendDirection: { LASER_CYLINDER: 'bottom' } },
  smartSupportType: ['FILL_VECTOR_ENGRAVING', 'RELIEF', 'INTAGLIO'],
  /** Converts the framing power that the user sets into the one that the laser needs, in percent. */
  convertLightPower: (power: number) => power * 0.6 + 4,
  breakPointDefault: {
    breakPointSize: 0.5,
    breakPointMode: 'count',
    breakPointCount: 2,
    breakPointDistance: 100,
    breakPointPower: 0,
  },
};

/** For models without a configuration of their own. Their programs name LR320 in the comments. */
export const config = {
  area: lrArea(220),
  process: lrProcess,
  calibration: LR_SERIES_CALIBRATION,
  templates,
  PLANE_LOW_LIMIT: 8,
  startDwell: 'G4P1',
} satisfies LrGcodeConfig;
