import type { CheckRule } from '@/ext-framework/core/checks/check-chain';
import { preProcessChecks } from '@/ext-framework/core/checks/pre-process-checks';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { DataCheckGroup } from './check-keys';

const tell = (key: string) => (ext: SabloMaxDevice) => {
  ext.showMessage({ key, contentI18nKey: key, type: 'info' });
};

export const dataCheckRules: Readonly<Record<string, CheckRule<SabloMaxDevice>>> = {
  ...preProcessChecks,
  elementCountIsEqualOne: {
    check: ({ dataParser }) => (dataParser?.elementsTotal ?? 0) !== 1,
    handler: tell('device.lr320.element_count_over_limit'),
  },
  /** A clamped piece is turned by its own perimeter, which has to be known. */
  uMultiple: {
    check: ({ dataParser }) => (dataParser?.source.params.uMultiple ?? null) === null,
    handler: tell('device.process.catch_data_empty'),
  },
};

type DataCheckConfig = { keys(ext: SabloMaxDevice): string[] };

function ownKeys({ processingMode, isRoller }: SabloMaxDevice): string[] {
  return processingMode === 'LASER_CYLINDER' && !isRoller ? ['uMultiple'] : [];
}

/** Skipped, as the common check of the perimeter needs a field that these machines compute from others. */
const EXCLUDED = ['rotateMultiple'];

export const dataCheckConfigs: Readonly<Record<DataCheckGroup, DataCheckConfig>> = {
  process: { keys: (ext) => ext.util.addCommonToProcessCheckKeys(ownKeys(ext), EXCLUDED) },
  walkBorder: { keys: (ext) => ext.util.addCommonToWalkBorderCheckKeys(ownKeys(ext), EXCLUDED) },
  exportGcode: { keys: (ext) => ext.util.addCommonToExportCheckKeys(ownKeys(ext), EXCLUDED) },
};
