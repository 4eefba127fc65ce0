import { dataCheckConfigs, dataCheckRules } from './data-checks';
import { deviceCheckConfigs } from './device-checks';
import { deviceCheckRules } from './device-rules';

/** The checks of a model: its rules, and which of them guard what. */
export const sabloMaxChecker = {
  device: { rules: deviceCheckRules, configs: deviceCheckConfigs },
  data: { rules: dataCheckRules, configs: dataCheckConfigs },
};

export type LaserChecker = typeof sabloMaxChecker;
