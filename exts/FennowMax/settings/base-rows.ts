import { copyText } from '@/ext-framework/widgets/copy-text';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { ButtonOption, LabelProps, WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { nameRow } from '@/ext-framework/widgets/settings-page/name-row';
import type { DeviceSettingProps } from '@/ext-framework/widgets/settings-page/setting-page-props';
import { ipLine } from '../../laser/settings/shown-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';

const models: Readonly<Partial<Record<number, string>>> = {
  10: 'device.fennowmax.laser_blue_10w',
  20: 'device.fennowmax.laser_blue_20w',
};

/** What the machine is. */
export function identityRows(ext: FennowMaxExt): WidgetRecord[] {
  const { deviceInfo, config, appContext } = ext;
  const { t } = appContext;
  const model = models[Number(deviceInfo.power)];
  return [
    nameRow(ext),
    WidgetBuilder.Label({
      title: 'device.fennowmax.online_status',
      value: t(`device.fennowmax.status_${deviceInfo.connected ? 'online' : 'offline'}`),
    }),
    WidgetBuilder.Label({
      title: 'device.setting.serial_num',
      value: deviceInfo.snCode || '--',
      icon: {
        name: 'copy',
        position: 'right',
        testid: 'setting-copy-sn-code-icon',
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

async function copySerial(ext: FennowMaxExt): Promise<void> {
  if (await copyText(String(ext.deviceInfo.snCode ?? ''))) ext.message.success('t7k_app.copy_successful');
  else ext.logError('the serial number could not be copied');
}

/** A title with a line below it and a button beside it. */
const actionRow = (labelProps: LabelProps, button: ButtonOption) =>
  WidgetBuilder.Group({ showLabelContent: true, labelProps }, [
    WidgetBuilder.ButtonGroup({ options: [{ id: String(labelProps.title), size: 'small', ...button }] }),
  ]);

/** What the machine runs and where it is reached. */
export function connectionRows(page: DeviceSettingProps<FennowMaxExt>): WidgetRecord[] {
  const { ext, showFirmwareRedDot, checkUpdateFirmware } = page;
  const { deviceInfo, appContext, firmware } = ext;
  const isUpdating = firmware.isUpdatingFirmware;
  return [
    actionRow(
      {
        title: 'device.setting.firmware_version',
        labelTips: deviceInfo.version,
        showRedDot: showFirmwareRedDot,
        testid: 'setting-firmware-version',
      },
      {
        value: appContext.t(isUpdating ? 'app_v2_1_x.updating' : 'device.setting.check_firmware'),
        testid: 'setting-update-firmware-btn',
        click() {
          if (ext.isInProcessing) ext.message.info('device.process.device_is_working');
          else if (!isUpdating) return checkUpdateFirmware();
          else {
            // The update goes on while its dialog is hidden.
            firmware.isShowFirmwareUpdate = true;
            ext.showNewFirmwareDialog();
          }
        },
      },
    ),
    actionRow(
      {
        title: 't7k_app.wifi_configuration',
        labelTips: ipLine(deviceInfo),
        testid: 'setting-wifi-config-ip',
      },
      { value: appContext.t('device.connect.wifi_config_button_label'), hidden: true, disabled: true },
    ),
  ];
}
