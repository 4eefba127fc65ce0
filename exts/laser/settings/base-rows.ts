import { hostPage } from '@/ext-framework/contract/host-page';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import { nameRow } from '@/ext-framework/widgets/settings-page/name-row';
import type { DeviceSettingProps } from '@/ext-framework/widgets/settings-page/setting-page-props';
import { userConfirmsAtRest } from '@/ext-framework/widgets/user-confirms';
import { copyText } from '@/ui/foundation/copy-text';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { firmwareRow, wifiRow } from './connection-rows';
import { isWired, modelLine } from './shown-info';

type Page = DeviceSettingProps<SabloMaxDevice>;

/** What the machine is. */
export function identityRows({ ext }: Page) {
  const { deviceInfo, config, appContext } = ext;
  const model = modelLine(ext);
  const serial = String(deviceInfo.snCode || 'null');
  return [
    nameRow(ext),
    WidgetBuilder.Text({
      labelProps: { title: 'device.setting.model' },
      content: model ?? appContext.t('device.setting.unrecognized_laser_model'),
      direction: 'vertical',
      ...(!model && {
        link: appContext.t('device.setting.unrecognized_laser_faq'),
        url: config.supportUrls.laserFaq,
      }),
    }),
    WidgetBuilder.Label({
      title: 'device.setting.serial_num',
      ...(hostPage.__PAD_CUSTOM_BUILD__
        ? {
            value: serial,
            icon: {
              name: 'copy',
              position: 'right',
              testid: 'setting-copy-sn-code-icon',
              click: () => copySerial(ext, serial),
            },
          }
        : { labelTips: deviceInfo.snCode }),
    }),
  ];
}

async function copySerial(ext: SabloMaxDevice, serial: string) {
  if (await copyText(serial)) ext.message.success('t7k_app.copy_successful');
  else ext.logError('复制snCode到剪贴板失败:');
}

/** What the machine runs and where it is reached. */
export function connectionRows(page: Page, leavePage: () => void) {
  const { ext } = page;
  return [
    firmwareRow(page),
    wifiRow(ext, {
      testid: 'setting-wifi-config-button',
      click() {
        if (!isWired(ext.deviceInfo)) return offerCable(ext, leavePage);
        ext.updateDeviceInfo({ configWifiShow: true });
      },
    }),
  ];
}

/** A machine can only get a new Wi-Fi over the cable, for which the list of machines has a row. */
async function offerCable(ext: SabloMaxDevice, leavePage: () => void) {
  const { appContext, message } = ext;
  const isUsbPlugged = await appContext.checkUSBDevice();
  ext.logInfo('isUsbPlugged', isUsbPlugged);
  if (!isUsbPlugged) {
    message.warning('t7k_connect_device_using');
    return;
  }
  const { t } = appContext;
  // Only at rest: the app doesn't connect the machine again by itself, so a running job could not be stopped here.
  const isWanted = await userConfirmsAtRest(ext, {
    title: t('t7k_switch_wired_connection'),
    message: t('t7k_wired_connection_available'),
    confirmButtonText: t('t7k_switch_to_wired'),
    cancelButtonText: t('t7k_keep_wifi'),
    buttonDirection: 'vertical',
    icon: 'information',
  });
  if (!isWanted) return;
  ext.device?.closeConnect();
  // Through the cloud the machine stays connected, so the page would stay open.
  leavePage();
}
