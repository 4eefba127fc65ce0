import { computed } from 'vue';
import { SettingPageKey } from '@/ext-framework/contract/setting-page';
import { card } from '@/ext-framework/widgets/settings-page/card';
import type {
  DeviceSettingProps,
  SettingList,
} from '@/ext-framework/widgets/settings-page/setting-page-props';
import { calibrationRow, connectionCard, identityCard, type SetUpPrinter } from './setting-rows';

const { BASE, CALIBRATION_PV210, CALIBRATION_PV230 } = SettingPageKey;

/** The menu names the calibration of each model by a key of its own. */
const calibrationKeys: Readonly<Record<string, SettingPageKey>> = { PV230: CALIBRATION_PV230 };

/** The rows of a film printer's settings page, which follow the printer. */
export function useFilmPrinterDeviceSettings(props: DeviceSettingProps<SetUpPrinter>) {
  const listData = computed((): SettingList => {
    const calibration = calibrationKeys[props.ext.id] ?? CALIBRATION_PV210;
    return {
      [BASE]: [identityCard(props), connectionCard(props)],
      [calibration]: [card([calibrationRow(props)])],
    };
  });
  return { listData };
}
export { useFilmPrinterDeviceSettings as usePv210SettingList };
