import { withTimeout } from '@/common/timing';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { dataCheckConfigs, dataCheckRules } from './data-checks';
import { deviceCheckConfigs } from './device-checks';
import { deviceCheckRules } from './device-rules';

/** The longest time that a start waits for the phone's files, in ms. */
const RECALL_MS = 2000;

/** The checks of a model: its rules, and which of them guard what. */
export const sabloMaxChecker = {
  device: {
    rules: deviceCheckRules,
    configs: deviceCheckConfigs,
    /** Looks the job up first, as after a new start of the app nobody knows what it consists of. */
    async beforeCheck(ext: SabloMaxDevice, keys: readonly string[]): Promise<void> {
      const find = async () => {
        if (keys.includes('checkSize')) await ext.programs.find();
        // The machine already has a job, so the checks are for that one.
        if (ext.isInGrave) await withTimeout(ext.tasks.recall(ext.realtimeTaskId), RECALL_MS);
      };
      await find().catch((error) => ext.logError('the job was not found', error));
    },
  },
  data: { rules: dataCheckRules, configs: dataCheckConfigs },
};

export type LaserChecker = typeof sabloMaxChecker;
