/*
 * Builds the settings page as one computed list from row builders that all get the same extension.
 * The base group holds two cards, the device group one card for safety, one for comfort and one
 * for each upkeep row.
 */
import { computed } from 'vue';
import { useAccessoryRows } from '@/ext-framework/accessories/settings/use-accessory-rows';
import { card } from '@/ext-framework/widgets/settings-page/card';
import type {
  DeviceSettingProps,
  SettingList,
} from '@/ext-framework/widgets/settings-page/setting-page-props';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { connectionRows, identityRows } from './base-rows';
import { comfortRows, safetyRows, upkeepRows } from './device-rows';

/** The rows of the settings page. They always show the machine's state, and store nothing themselves. */
export function useDeviceSettings(props: DeviceSettingProps<FennowMaxExt>) {
  const { ext } = props;
  // Called once, outside the computed, which just reads the current value.
  const accessoryRows = useAccessoryRows(ext);
  return computed(
    (): SettingList => ({
      base: [card(identityRows(ext)), card(connectionRows(props))],
      deviceSetting: [
        card(safetyRows(ext)),
        card(comfortRows(ext)),
        ...upkeepRows(ext).map((row) => card([row])),
      ],
      partInfo: accessoryRows.value,
    }),
  );
}
