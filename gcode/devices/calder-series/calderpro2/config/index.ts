/*
 * Reuses the calder-pro process with a red cross distance of 16.8 mm, beside its own areas and
 * label.
 */
import type { CalderGcodeConfig } from '../../../../series/calder/config';
import { calderTemplates } from '../../calder/config/templates';
import { calderProProcess } from '../../calderpro/config/process';
import { area } from './area';

export const config: CalderGcodeConfig = {
  area,
  process: calderProProcess(16.8),
  templates: calderTemplates('calder-pro2'),
};
