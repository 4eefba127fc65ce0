/*
 * Describes the Halvik with its own areas, process settings and templates. Nothing is spread in
 * from the Marrel base, so a change there doesn't reach this model.
 */
import type { HalvikGcodeConfig } from '../../../../series/marrel/config';
import { templates } from './templates';

const process = {
  showTotalTime: false,
  walkBorder: {
    default: {
      power: { min: 1, max: 100, default: 10, enable: true },
      speed: { min: 1, max: 1, default: 2000, enable: true },
      enableOutline: false,
      enable: false,
    },
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 1,
    swap_xy: 0,
    enableRelative: false,
    accel: 2000,
    overScanRequired: true,
    rollerMultiple: 0.6,
  },
  // LASER_CYLINDER gets 380 for both accelerations, LASER_PLANE gets 800 and 3600. A mode that the
  // list lacks falls to the second set too.
  timeConfig: (mode: string) =>
    ['CURVE_PROCESS', 'LASER_CYLINDER'].includes(mode)
      ? { vectorAccel: 380, bitmapAccel: 380, thresholdAngle: 175 }
      : { vectorAccel: 800, bitmapAccel: 3600, thresholdAngle: 175 },
  preview: { extendDirection: { LASER_CYLINDER: 'right' } },
  importGcodeTransform: true,
};

export const config: HalvikGcodeConfig = {
  area: {
    base: { width: 490, height: 290, angle: 0 },
    data: [
      { key: 'LASER_PLANE', width: 490, height: 290, angle: 180 },
      { key: 'LASER_CYLINDER', width: 290, height: 490, angle: 270 },
    ],
  },
  process,
  templates,
  Z_MAX: 21,
};
