import { failureText } from '@/common/failure-text';
import { type SettingsWrite, writeSettings } from '@/ext-framework/core/base/write-settings';
import type { FennowInfo } from '../device/fennow-info';
import type { FennowState } from '../device/fennow-state';

/**
 * Tells the machine new settings. When it refuses, the user is told, whoever has shown them ahead gets the machine's
 * own back, and the change fails.
 */
export async function updateDeviceConfig(
  ext: FennowState,
  kv: FennowInfo,
  options?: SettingsWrite<FennowInfo>,
): Promise<void> {
  try {
    await writeSettings(ext, kv, options);
  } catch (error) {
    ext.logError('updateDeviceConfig', kv, failureText(error));
    ext.emitError('device.fennowmax.set_config_fail', 'error');
    ext.updateDeviceInfo({});
    throw error;
  }
}
