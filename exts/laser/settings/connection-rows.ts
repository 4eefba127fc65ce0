/*
 * Builds the rows for the firmware and the Wi-Fi, both as a title with a line of text and a small
 * button. The firmware row chooses itself what a click does, depending on whether the machine is
 * working or being updated. The Wi-Fi row leaves that to its caller, whose button options are
 * merged over the default label.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { ButtonOption, LabelProps, WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import type { DeviceSettingProps } from '@/ext-framework/widgets/settings-page/setting-page-props';
import { ipLine } from './shown-info';

/**
 * Asks for no more than the base extension and a firmware service, so these rows don't depend on
 * one model's device class.
 */
type Page = DeviceSettingProps<DeviceExtBase & { firmware: FirmwareService }>;

/** A title with a line below it and a button beside it. */
const actionRow = (labelProps: LabelProps, button: ButtonOption): WidgetRecord =>
  WidgetBuilder.Group({ showLabelContent: true, labelProps }, [
    WidgetBuilder.ButtonGroup({ options: [{ id: String(labelProps.title), size: 'small', ...button }] }),
  ]);

export function firmwareRow({ ext, showFirmwareRedDot, checkUpdateFirmware }: Page): WidgetRecord {
  const { deviceInfo, appContext, firmware } = ext;
  // Read once while the row is built, so that the label and the click agree. The row has to be
  // built again to follow a change.
  const isUpdating = firmware.isUpdatingFirmware;
  return actionRow(
    {
      title: 'device.setting.firmware_version',
      labelTips: deviceInfo.version,
      showRedDot: showFirmwareRedDot,
      testid: 'setting-firmware-version',
    },
    {
      value: appContext.t(isUpdating ? 'app_v2_1_x.updating' : 'device.setting.check_firmware'),
      testid: 'setting-update-firmware-btn',
      // A running job is looked up at the click and goes first: the user then gets a message only,
      // even if an update is running too.
      click() {
        if (ext.isInProcessing) ext.message.info('device.process.device_is_working');
        else if (!isUpdating) return checkUpdateFirmware();
        else {
          // The update may be running with its dialog hidden, or without one.
          firmware.isShowFirmwareUpdate = true;
          ext.showNewFirmwareDialog();
        }
      },
    },
  );
}

/** The address of the machine, and the way to another Wi-Fi. */
export const wifiRow = (
  { appContext, deviceInfo }: Pick<DeviceExtBase, 'appContext'> & { deviceInfo: LaserInfo },
  button: Partial<ButtonOption>,
): WidgetRecord =>
  actionRow(
    { title: 't7k_app.wifi_configuration', labelTips: ipLine(deviceInfo), testid: 'setting-wifi-config-ip' },
    { value: appContext.t('device.connect.wifi_config_button_label'), ...button },
  );
