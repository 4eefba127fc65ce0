import type { ParameterRecord } from '../../../../job/types';
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByLength } from '../../../../series/lr/frame-power';
import { isCostDownHardwareVersion } from '../../../../series/lr/pass-through';
import { config as base } from '../../base/config';
import { lrArea } from '../../base/config/area';
import { FRAMING_LENGTH, lr390Templates } from './templates';

const templates = lr390Templates('LR390-1');

/** A project may name no light, or the blue one of another machine. On this machine, the blue light only frames. */
export function withBurningLight(params: ParameterRecord): ParameterRecord {
  const isBurning = ['red', 'uv'].includes(String(params.processingLightSource));
  return isBurning ? params : { ...params, processingLightSource: 'uv' };
}

export const config = {
  ...base,
  area: lrArea(200),
  templates: { ...templates, gCodeHead: templates.gCodeHead + FRAMING_LENGTH },
  PLANE_LOW_LIMIT: 6,
  framing: frameByLength,
  isPassThrough: ({ hardwareVersion }) => isCostDownHardwareVersion(hardwareVersion),
  withBurningLight,
} satisfies LrGcodeConfig;
