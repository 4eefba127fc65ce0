/*
 * Builds the settings page of a printer as one computed list with three cards: name and serial
 * number, firmware, and status rows. The temperature unit is the only state held here. It is read
 * from the printer's storage and handed to the status rows together with `choose`, so a choice
 * made there comes back through `unit` and the list is computed anew.
 */
import { computed, ref } from 'vue';
import { SettingPageKey } from '@/ext-framework/contract/setting-page';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { card } from '@/ext-framework/widgets/settings-page/card';
import { nameRow } from '@/ext-framework/widgets/settings-page/name-row';
import type {
  DeviceSettingProps,
  SettingList,
} from '@/ext-framework/widgets/settings-page/setting-page-props';
import { firmwareButton, serialRow } from '../../printer-core/setting-rows';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import type { TempUnit } from './head-texts';
import { statusRows } from './status-rows';

type Page = DeviceSettingProps<UvPrinterExt>;

const TEMP_UNIT = 'tempUnit';

const firmwareRows = ({ ext, showFirmwareRedDot, checkUpdateFirmware }: Page): WidgetRecord[] => [
  WidgetBuilder.Label({
    id: 'firmwareVersionGroup',
    title: 'device.setting.firmware_version',
    value: ext.deviceInfo.version,
    showRedDot: showFirmwareRedDot,
  }),
  firmwareButton(ext, {
    id: 'checkFirmwareUpgrade',
    labelProps: {},
    // Asked anew at each call, so the answer follows the connection as it is then and not as it
    // was when the row was built.
    canCheck: () => !ext.isDeviceDisconnected(),
    check: checkUpdateFirmware,
  }),
];

/** The rows of the settings page, which follow the printer. */
export function useDeviceSettings(props: Page) {
  const { ext } = props;
  const unit = ref<TempUnit>(ext.storage.get<TempUnit>(TEMP_UNIT, 'C'));

  /** The phone uses the unit even if the printer doesn't take it, as that is only for the printer's own screen. */
  async function choose(chosen: TempUnit) {
    // Shown and stored before the request goes out, so the page changes at once and the choice
    // outlasts a failed request, which is only logged.
    unit.value = chosen;
    ext.storage.set(TEMP_UNIT, chosen);
    try {
      await ext.setDeviceConfig({ [TEMP_UNIT]: chosen });
    } catch (error) {
      ext.logError('setDeviceConfig', error);
    }
  }

  const listData = computed(
    (): SettingList => ({
      [SettingPageKey.BASE]: [
        card([nameRow(ext), serialRow(ext)]),
        card(firmwareRows(props)),
        card(statusRows(ext, { unit: unit.value, choose })),
      ],
    }),
  );
  return { listData };
}
