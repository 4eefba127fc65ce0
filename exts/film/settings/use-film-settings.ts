import { computed } from 'vue';
import { SettingPageKey } from '@/ext-framework/contract/setting-page';
import { card } from '@/ext-framework/widgets/settings-page/card';
import type {
  DeviceSettingProps,
  SettingList,
} from '@/ext-framework/widgets/settings-page/setting-page-props';
import { calibrationRow, connectionCard, identityCard, type SetUpPrinter } from './setting-rows';

const { BASE, CALIBRATION_PV210, CALIBRATION_PV230 } = SettingPageKey;

/** The rows of a film printer's settings page, which follow the printer. */
export function useFilmPrinterDeviceSettings(props: DeviceSettingProps<SetUpPrinter>) {
  const listData = computed((): SettingList => {
    const calibration = [card([calibrationRow(props)])];
    return {
      [BASE]: [identityCard(props), connectionCard(props)],
      // Each model's page has one of them.
      [CALIBRATION_PV210]: calibration,
      [CALIBRATION_PV230]: calibration,
    };
  });
  return { listData };
}
export { useFilmPrinterDeviceSettings as usePv210SettingList };
