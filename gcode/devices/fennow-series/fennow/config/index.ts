/*
 * Builds the configuration of one model that both burns and cuts with a knife. Modes with the same
 * reach share one size constant, which is spread into their entries under different keys.
 */
import type { FennowGcodeConfig } from '../../../../series/fennow/config';
import { templates } from './templates';

/**
 * The width is the 400 of the base area less the 35 of the offset.
 */
const knife = { width: 365, height: 300, offsetX: -35 };
/**
 * The height is likewise 300 less 30.
 */
const lowBed = { width: 385, height: 270, offsetY: -30 };

const process = {
  walkBorder: {
    default: {
      power: { min: 1, max: 10, default: 3, enable: true },
      speed: { min: 1, max: 200, default: 160, enable: true },
      enableOutline: false,
      enable: true,
    },
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 0,
    swap_xy: 0,
    accel: 2000,
    overScanRequired: true,
    vectorAccel: 1000,
    bitmapAccel: 1200,
    thresholdAngle: 91,
    rollerMultiple: 0.6,
  },
  // Only the exact mode 'LASER_CYLINDER' gets the first set; any other mode gets the second. These
  // figures are separate from the accelerations in `buildParams`.
  timeConfig: (mode: string) =>
    mode === 'LASER_CYLINDER'
      ? { vectorAccel: 300, bitmapAccel: 950, thresholdAngle: 175 }
      : { vectorAccel: 300, bitmapAccel: 700, thresholdAngle: 91 },
  extendDirection: { LASER_CYLINDER: 'right' },
};

/**
 * The cylinder's area is the one turned by 90 degrees, and its height of 385 equals the width of
 * LASER_PLANE.
 */
export const config: FennowGcodeConfig = {
  area: {
    base: { width: 400, height: 300 },
    data: [
      { key: 'LASER_PLANE', width: 385, height: 300, angle: 0 },
      {
        key: 'LASER_CYLINDER',
        ...{ width: 647, height: 385, angle: 90 },
        bgMaskSize: { width: 270, height: 385 },
      },
      { key: 'PASS_THROUGH', ...lowBed },
      { key: 'KNIFE_CUT', ...knife },
      { key: 'PRINTER_KNIFE_CUT', ...knife },
      { key: 'SCREEN_PRINT', ...lowBed },
    ],
  },
  process,
  templates,
  Z_MAX: 17,
  MAX_THICKNESS_UP_FLOOR: 16,
  KNIFE_OFFSET: { x: -21.5, y: -0.5 },
  ANGLE_OFFSET: 0.5,
  CLOSE_OFFSET: 1,
  ANGLE_THRESHOLD: 360,
};
