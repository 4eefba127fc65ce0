/*
 * Holds the working areas, process settings and limits of the Marrel base, and joins them with
 * text templates labelled "Marrel". The area table is plain data looked up by key, while
 * timeConfig picks its values by mode.
 */
import type { ProcessingAreaTable } from '../../../../device-config';
import type { MarrelGcodeConfig } from '../../../../series/marrel/config';
import { marrelTemplates } from './templates';

/**
 * Spread into four entries of the table below, so a change here reaches all of them. PASS_THROUGH
 * sets its height of 190 after the spread, which is why that wins over 250.
 */
const floor = { width: 500, height: 250, offsetX: -50 };

const area: ProcessingAreaTable = {
  base: { width: 610, height: 305, angle: 0 },
  data: [
    { key: 'LASER_PLANE', width: 600, height: 305, angle: 0 },
    { key: 'HONEYCOMB_PANEL', width: 600, height: 305, angle: 0 },
    { key: 'LASER_CYLINDER', width: 627, height: 500, angle: 90, offsetX: -55, offsetY: -50, startX: 125 },
    {
      key: 'LASER_CONVEYOR_FEEDER',
      ...{ width: 500, height: 3197, offsetX: -50, startY: 192 },
      scaleMode: 'width',
      bgMaskSize: { width: 500, height: 250 },
    },
    { key: 'FREE_PLANE', ...floor },
    { key: 'PASS_THROUGH', ...floor, height: 190, angle: 0 },
    { key: 'CURVE_PROCESS', ...floor, angle: 0 },
    { key: 'SCREEN_PRINT', ...floor },
  ],
};

const process = {
  showTotalTime: false,
  walkBorder: {
    default: {
      power: { min: 1, max: 10, default: 10, enable: true },
      speed: { min: 1, max: 200, default: 160, enable: true },
      enableOutline: false,
      enable: false,
    },
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 0,
    swap_xy: 0,
    accel: 3200,
    enableRelative: false,
    overScanRequired: true,
    vectorAccel: 800,
    bitmapAccel: 3600,
    thresholdAngle: 175,
    rollerMultiple: 0.59917,
  },
  // These values differ from the accelerations in buildParams: LASER_CYLINDER gets vectorAccel 100
  // and LASER_PLANE 420, both with bitmapAccel 3200. CURVE_PROCESS returns earlier with 380 for
  // both.
  timeConfig(mode: string) {
    if (mode === 'CURVE_PROCESS') return { vectorAccel: 380, bitmapAccel: 380, thresholdAngle: 175 };
    return { vectorAccel: mode === 'LASER_CYLINDER' ? 100 : 420, bitmapAccel: 3200, thresholdAngle: 174 };
  },
  preview: { extendDirection: { LASER_CYLINDER: 'right' } },
  enableRepeatProcess: { LASER_CONVEYOR_FEEDER: false },
  overScanRequiredRule: {},
};

/** Of the Marrel. */
export const config: MarrelGcodeConfig = {
  area,
  process,
  templates: marrelTemplates('Marrel'),
  Z_MAX: 25,
  MAX_THICKNESS_UP_FLOOR: 25,
  SAFE_DISTANT: 4,
};
