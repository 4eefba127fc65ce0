/*
 * Varies the LR390 settings with its own label and framing.
 */
import type { LrGcodeConfig } from '../../../../series/lr/config';
import { frameByPowerAndTemperature } from '../../../../series/lr/frame-power';
import { config as lr390 } from '../../lr390/config';
import { lr390Templates } from '../../lr390/config/templates';

/**
 * Replacing `templates` whole also leaves out the `FRAMING_LENGTH` text.
 */
export const config = {
  ...lr390,
  templates: lr390Templates('LR390-4'),
  framing: frameByPowerAndTemperature,
} satisfies LrGcodeConfig;
