import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { extUi } from '../ext-ui';
import { WidgetBuilder } from '../form/widget-builder';
import type { WidgetRecord } from '../form/widget-props';

const NAME_LENGTH = 32;

/** The name of a machine, which the user can change. */
export const nameRow = (ext: DeviceExtBase): WidgetRecord =>
  WidgetBuilder.Label({
    title: 'device.setting.name',
    value: ext.deviceInfo.name,
    icon: { name: 'edit', position: 'right', testid: 'setting-edit-name-icon', click: () => rename(ext) },
  });

function rename(ext: DeviceExtBase): void {
  extUi.showRenameModal({
    title: 'mobile.connect.device_name',
    name: ext.deviceInfo.name,
    confirmTxt: 'device.common.confirm',
    maxLength: NAME_LENGTH,
    teleport: '.device-setting-wrap',
    async onConfirm(name) {
      try {
        await ext.setDeviceName(name);
      } catch (error) {
        ext.logError('setDeviceName', error);
        // For an empty name the user has already got a message.
        if (name.trim()) ext.message.error('t7k_app.failed_please_try');
      }
    },
  });
}
