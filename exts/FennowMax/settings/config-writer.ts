import { failureText } from '@/common/failure-text';
import type { FennowInfo } from '../device/fennow-info';
import type { FennowState } from '../device/fennow-state';

export interface ConfigWriteOptions {
  /** Names the setting to the machine. */
  key?: string;
  /** What pages show of the values, where that is something else. */
  deviceInfo?: FennowInfo;
}

/**
 * Tells the machine new settings. When it refuses, the user is told, whoever has shown them ahead gets the machine's
 * own back, and the change fails.
 */
export async function updateDeviceConfig(
  ext: FennowState,
  kv: FennowInfo,
  { key, deviceInfo = kv }: ConfigWriteOptions = {},
): Promise<void> {
  try {
    await ext.apis!.setConfigs({ ...(key && { key }), data: { alias: 'config', type: 'user', kv } });
  } catch (error) {
    ext.logError('updateDeviceConfig', kv, failureText(error));
    ext.emitError('device.fennowmax.set_config_fail', 'error');
    ext.deviceInfo = {};
    throw error;
  }
  ext.deviceInfo = deviceInfo;
}
