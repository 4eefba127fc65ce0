/*
 * Combines the model's own areas with the shared process and templates.
 */
import type { CalderGcodeConfig } from '../../../../series/calder/config';
import { calderTemplates } from '../../calder/config/templates';
import { area } from './area';
import { calderProProcess } from './process';

/**
 * The 16 becomes the X offset for powers 0, 5, 10 and 20; 40 W keeps its own offset.
 */
export const config: CalderGcodeConfig = {
  area,
  process: calderProProcess(16),
  templates: calderTemplates('calder-pro'),
};
