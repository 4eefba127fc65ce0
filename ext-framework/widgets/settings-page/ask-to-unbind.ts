/*
 * Shows a warning with two buttons and emits "unbindDevice" on the extension once the dialog's
 * promise is fulfilled.
 */
import { showDialog } from '@ovd/ui';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { translate } from '../translate';

/** After a yes, the host's page around the settings removes the machine from the account. */
export async function askToUnbind(ext: DeviceExtBase): Promise<void> {
  try {
    await showDialog({
      title: translate('t7k_app.unbind_device_1'),
      message: translate('t7k_app.unbind_device_device'),
      confirmButtonText: translate('t7k_app.unbind'),
      cancelButtonText: translate('ipad.dialog.cancel'),
      showCancelButton: true,
      gauss: true,
      confirmButtonColor: '#fff',
      icon: 'msg-warning-colorful',
      iconColor: '#FF7C23',
      buttonTheme: 'round-button',
      buttonDirection: 'horizontal',
    });
    // A rejected dialog skips this line and ends in the log, as does an error thrown by a
    // listener, so the caller needs no handling of its own.
    ext.emit('unbindDevice');
  } catch (error) {
    ext.logError('unbindDevice', error);
  }
}
