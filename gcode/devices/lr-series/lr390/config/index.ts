import type { ParameterRecord } from '../../../../job/types';
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByLength } from '../../../../series/lr/frame-power';
import { isCostDownHardwareVersion } from '../../../../series/lr/pass-through';
import { config as base } from '../../base/config';
import { lrArea } from '../../base/config/area';
import { FRAMING_LENGTH, lr390Templates } from './templates';

const templates = lr390Templates('LR390-1');

/**
 * This machine burns everything with its ultraviolet laser. A project for other lasers may name none, or two lights, and
 * parts for the red one come first: a piece would be cut out before it is engraved.
 */
export const withBurningLight = (params: ParameterRecord): ParameterRecord => ({
  ...params,
  processingLightSource: 'uv',
});

export const config = {
  ...base,
  area: lrArea(200),
  templates: { ...templates, gCodeHead: templates.gCodeHead + FRAMING_LENGTH },
  PLANE_LOW_LIMIT: 6,
  framing: frameByLength,
  isPassThrough: ({ hardwareVersion }) => isCostDownHardwareVersion(hardwareVersion),
  withBurningLight,
} satisfies LrGcodeConfig;
