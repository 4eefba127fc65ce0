/*
 * Joins the areas, process and templates of one model. Its programs open and close as
 * 'calder-pro', while their bitmap and vector parts say 'calder'.
 */
import type { CalderGcodeConfig } from '../../../../series/calder/config';
import { area } from './area';
import { calderProcess } from './process';
import { calderTemplates } from './templates';

export const config: CalderGcodeConfig = {
  area,
  process: calderProcess({
    time: {
      cylinder: { vectorAccel: 330, bitmapAccel: 400, thresholdAngle: 91 },
      lowPower: { vectorAccel: 150, bitmapAccel: 150, thresholdAngle: 91 },
      other: { vectorAccel: 330, bitmapAccel: 3000, thresholdAngle: 91 },
    },
    crossX: 16,
    // A set power of 50 gives 9, and 100 gives 18.
    lowLight: (power) => (power * 9) / 50,
  }),
  templates: calderTemplates('calder', 'calder-pro'),
};
