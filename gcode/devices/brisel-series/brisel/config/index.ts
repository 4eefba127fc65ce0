/*
 * Assembles the configuration of one model from the areas and job settings built here and from the
 * backlash, head position and template tables beside it. The laser's power in watts ties the parts
 * together: it begins the area keys as text, selects the backlash list and marks the head
 * positions. `HEIGHTS` feeds two groups of areas, so a new power is entered there once and gets
 * both.
 */
import type { ProcessingAreaTable } from '../../../../device-config';
import type { BriselGcodeConfig } from '../../../../series/brisel/config';
import { BACKLASH } from './backlash';
import { POSITION_IN_LASER_HEAD } from './laser-head';
import { templates } from './templates';

/** The height that the laser modules reach, by their power in watts. */
const HEIGHTS = [
  [2, 319],
  [3, 319],
  [10, 330],
  [20, 330],
  [40, 319],
] as const;

/**
 * A key is a power alone, a mode alone, or a power followed by a mode. For 10 W the rows are '10'
 * with a height of 330 and '10LASER_CYLINDER' with 330 + 377 = 707. The `as const` on `scaleMode`
 * keeps the literal type, which the callback of `map` would otherwise widen to `string`.
 */
const area: ProcessingAreaTable = {
  base: { width: 498, height: 330, angle: 0 },
  data: [
    ...HEIGHTS.map(([power, height]) => ({ key: String(power), width: 498, height })),
    { key: 'LASER_CONVEYOR_FEEDER', width: 480, height: 3229, startY: 229, scaleMode: 'width' },
    ...HEIGHTS.map(([power, height]) => ({
      key: `${power}LASER_CYLINDER`,
      width: 498,
      height: height + 377,
      scaleMode: 'width' as const,
    })),
  ],
};

/**
 * Has no type annotation, so its shape is checked where `config` takes it. The limits 1 to 10 for
 * the framing power stand both in `default` and in the slider's attributes; a change to one does
 * not reach the other.
 */
const process = {
  canStopWalkBorder: true,
  showTotalTime: true,
  walkBorder: {
    default: {
      power: { min: 1, max: 10, default: 10, enable: false },
      speed: { min: 80, max: 180, default: 160, enable: true },
      enable: true,
    },
    formConfig: [
      {
        name: 'power',
        label: 'device.common.power',
        widget: 'slider',
        widgetAttrs: { size: 'small', min: 1, max: 10 },
      },
      { name: 'speed', label: 'device.common.speed', widget: 'slider', widgetAttrs: { size: 'small' } },
      {
        name: 'redCross',
        label: 'device.setting.position_mode',
        widget: 'radio',
        widgetAttrs: {
          size: 'small',
          options: [
            { label: 'device.setting.red_cross', value: 0 },
            { label: 'device.setting.laser_spot', value: 1 },
          ],
        },
      },
    ],
  },
  buildParams: {
    delta: 0.1,
    neg_sign: 0,
    swap_xy: 0,
    enableRelative: false,
    accel: 3200,
    overScanRequired: true,
    rollerMultiple: 0.59917,
  },
  // Takes no arguments, so the figures are the same for every mode and power.
  timeConfig: () => ({ vectorAccel: 500, bitmapAccel: 700, thresholdAngle: 1 }),
  // The cast exists only for the compiler. At run time the power becomes a property key, so 10 and
  // '10' find the same entry, and a power without an entry gives an empty list instead of
  // undefined.
  backlash: (power: unknown) => BACKLASH[power as number] ?? [],
  enableRepeatProcess: { LASER_CONVEYOR_FEEDER: false },
  extendDirection: { LASER_CYLINDER: 'bottom' },
};

/**
 * `X_ACCELERATION.OFF` repeats the 3200 of `buildParams.accel`, and `ON` is twice that.
 */
export const config: BriselGcodeConfig = {
  area,
  process,
  templates,
  CUT_AIR_ASSIST: 4,
  CUT_AIR_ASSIST_MAX: 3900,
  CUT_AIR_ASSIST_V2: 100,
  SCORE_AIR_ASSIST_V2: 500,
  LOW_POWER_LASER_LIST: [2, 3],
  Z_MAX: 55,
  SAFE_DISTANT: 1,
  X_ACCELERATION: { OFF: 3200, ON: 6400 },
  POSITION_IN_LASER_HEAD,
};
