import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByTemperature } from '../../../../series/lr/frame-power';
import { config as base } from '../../base/config';
import { templates } from './templates';

/** Switches to the blue laser while the machine runs with its safety key. */
export const SAFETY_KEY_BLUE_LIGHT = 'G21\nG4 P5\nM3 S27\nG4 P50\n';

export const config = {
  ...base,
  area: {
    base: { width: 115, height: 115, angle: 0 },
    data: [{ key: 'LASER_PLANE', width: 115, height: 115, angle: 0, gridOption: { cellSize2: 115 } }],
  },
  templates,
  PLANE_LOW_LIMIT: 12,
  framing: frameByTemperature,
} satisfies LrGcodeConfig;
