import { withTimeout } from '@/common/timing';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { dataCheckConfigs, dataCheckRules } from './data-checks';
import { deviceCheckConfigs } from './device-checks';
import { deviceCheckRules } from './device-rules';

/** A start waits no longer for the phone's files. */
const RECALL_MS = 2000;

/** The checks of a model: its rules, and which of them guard what. */
export const sabloMaxChecker = {
  device: {
    rules: deviceCheckRules,
    configs: deviceCheckConfigs,
    /** After a new start of the app nobody knows what the job consists of until it is looked for. */
    async beforeCheck(ext: SabloMaxDevice, keys: readonly string[]): Promise<void> {
      const find = async () => {
        if (keys.includes('checkSize')) await ext.programs.find();
        // The machine has one already, by which its start is judged.
        if (ext.isInGrave) await withTimeout(ext.tasks.recall(ext.realtimeTaskId), RECALL_MS);
      };
      await find().catch((error) => ext.logError('the job was not found', error));
    },
  },
  data: { rules: dataCheckRules, configs: dataCheckConfigs },
};

export type LaserChecker = typeof sabloMaxChecker;
