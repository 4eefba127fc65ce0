/*
 * Builds the settings rows that identify the machine and those for its connection. identityRows
 * reads the present state of the ext once and returns plain widget records, so it has to be called
 * again to show a change. connectionRows reuses the shared laser rows and passes the wifi row in
 * as hidden and disabled.
 */
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { nameRow } from '@/ext-framework/widgets/settings-page/name-row';
import type { DeviceSettingProps } from '@/ext-framework/widgets/settings-page/setting-page-props';
import { copyText } from '@/ui/foundation/copy-text';
import { firmwareRow, wifiRow } from '../../laser/settings/connection-rows';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { laserHeadTable } from '../heads/head-table';

/**
 * Keyed by laser power. Partial makes a lookup possibly undefined, which identityRows uses as the
 * sign of an unrecognised model.
 */
const models: Readonly<Partial<Record<number, string>>> = {
  10: 'device.fennowmax.laser_blue_10w',
  20: 'device.fennowmax.laser_blue_20w',
};

/** What the machine is. */
export function identityRows(ext: FennowMaxExt): WidgetRecord[] {
  const { deviceInfo, config, appContext } = ext;
  const { t } = appContext;
  // May be undefined, and then the power in deviceInfo decides. A mounted head of 20 beats a
  // stored 10. A power that is not in models gives the text for an unrecognised model, together
  // with the link to its help page.
  const mounted = laserHeadTable[ext.page.driving];
  // Jobs use the last power that has parameters, while this row shows the mounted head.
  const model = models[mounted?.power ?? Number(deviceInfo.power)];
  return [
    nameRow(ext),
    WidgetBuilder.Label({
      title: 'device.fennowmax.online_status',
      value: t(deviceInfo.connected ? 'device.fennowmax.status_online' : 'device.fennowmax.status_offline'),
    }),
    WidgetBuilder.Label({
      title: 'device.setting.serial_num',
      value: deviceInfo.snCode || '--',
      icon: {
        name: 'copy',
        position: 'right',
        testid: 'setting-copy-sn-code-icon',
        // The serial number is read again on the click, not kept from when the row was built.
        click: () => copySerial(ext),
      },
    }),
    WidgetBuilder.Text({
      labelProps: { title: 'device.setting.model' },
      content: t(model ?? 'device.setting.unrecognized_laser_model'),
      direction: 'vertical',
      ...(!model && {
        link: t('device.setting.unrecognized_laser_faq'),
        url: config.supportUrls?.laserFaq,
      }),
    }),
  ];
}

/**
 * Success is shown only once copyText has confirmed it. Otherwise there is just a log entry.
 */
async function copySerial(ext: FennowMaxExt): Promise<void> {
  if (await copyText(String(ext.deviceInfo.snCode ?? ''))) ext.message.success('t7k_app.copy_successful');
  else ext.logError('the serial number could not be copied');
}

/** What the machine runs and where it is reached. */
export const connectionRows = (page: DeviceSettingProps<FennowMaxExt>): WidgetRecord[] => [
  firmwareRow(page),
  wifiRow(page.ext, { hidden: true, disabled: true }),
];
