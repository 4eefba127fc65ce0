/*
 * Replaces just the curve function and the start dwell; process is spread again to keep its other
 * base settings.
 */
import { GcodeFuncName } from '../../../../job/program';
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { config as base } from '../../base/config';

export const config = {
  ...base,
  process: { ...base.process, curveFunction: GcodeFuncName.SABLO_MAX_CURVE_GCODE },
  startDwell: 'G4M1',
} satisfies LrGcodeConfig;
