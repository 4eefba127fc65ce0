import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import { WidgetBuilder } from '@/ext-framework/widgets/form/widget-builder';
import type { LabelProps, WidgetRecord } from '@/ext-framework/widgets/form/widget-props';
import { copyText } from '@/ui/foundation/copy-text';

export async function copyToClipboard(ext: Pick<DeviceExtBase, 'ui' | 'logError'>, text: string) {
  if (await copyText(text)) {
    ext.ui.showOvdToast({ icon: 'success', message: 't7k_app.copy_successful' });
  } else ext.logError('navigator.clipboard 复制失败:');
}

export function serialRow(ext: DeviceExtBase): WidgetRecord {
  const serial = String(ext.deviceInfo.snCode ?? '');
  return WidgetBuilder.Label({
    title: 'device.setting.serial_num',
    value: serial || 'null',
    icon: {
      name: 'copy',
      position: 'right',
      testid: 'setting-copy-sn-code-icon',
      click: () => copyToClipboard(ext, serial),
    },
  });
}

interface FirmwareButton {
  id: string;
  /** For a button with a row of its own. */
  labelProps?: LabelProps;
  /** Tells the user the reason when it answers false. */
  canCheck(): boolean;
  check(): Promise<void>;
}

/** A button that looks for an update. A running update goes on while its dialog is hidden, and the button shows it again. */
export function firmwareButton(
  ext: DeviceExtBase & { firmware: FirmwareService },
  { id, labelProps, canCheck, check }: FirmwareButton,
): WidgetRecord {
  const isUpdating = ext.firmware.isUpdatingFirmware;
  return WidgetBuilder.ButtonGroup({
    labelProps,
    spaceProps: { direction: 'horizontal', size: 8 },
    options: [
      {
        id,
        size: 'small',
        value: ext.appContext.t(isUpdating ? 'app_v2_1_x.updating' : 'device.setting.check_firmware'),
        testid: 'setting-update-firmware-btn',
        click() {
          if (!isUpdating) return canCheck() ? check() : undefined;
          ext.firmware.isShowFirmwareUpdate = true;
          ext.showNewFirmwareDialog();
        },
      },
    ],
  });
}
