import type { DeviceInfo } from '../../contract/device-info';
import type { DeviceExtBase } from './device-ext-base';

/**
 * Tells the machine new settings and answers whether it has taken them: only then does what pages show change.
 * `toShown` brings them from the machine's form to that of the pages.
 */
export async function writeSettings<Info extends DeviceInfo>(
  ext: DeviceExtBase<Info>,
  kv: Info,
  toShown = (settings: Info) => settings,
): Promise<boolean> {
  try {
    await ext.apis!.setConfigs({ data: { alias: 'config', type: 'user', kv } });
  } catch (error) {
    ext.logError('updateDeviceConfigKV', kv, error);
    return false;
  }
  ext.deviceInfo = toShown({ ...kv });
  ext.emitDeviceInfoUpdate();
  return true;
}
