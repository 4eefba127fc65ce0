import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export interface SettingWriter {
  /** Runs the action if the machine is connected and at rest. Otherwise the user is told what it waits for. */
  updateByStatus(action: () => unknown): Promise<void>;
  /** Sends the values, and tells the user if the machine refuses them. Answers whether it has taken them. */
  write(config: LaserInfo): Promise<boolean>;
  /** The same for a change that fails when the machine refuses. */
  change(action: () => Promise<unknown>): Promise<void>;
}

/**
 * How the rows change the machine's settings. They show the machine's values, so a refused change leaves them as they are.
 */
export function createSettingWriter(ext: SabloMaxDevice): SettingWriter {
  async function updateByStatus(action: () => unknown) {
    await ext.checkDeviceIdle(
      async () => action(),
      (key: string) => {
        ext.logInfo('前置检测', 'checkDeviceIdle', key);
        ext.message.info(
          ext.connected ? 'device.process.device_is_working' : 'device.status.please_connect_device',
        );
      },
    );
  }

  async function change(action: () => Promise<unknown>) {
    await updateByStatus(async () => {
      try {
        await action();
      } catch (error) {
        ext.logError('DeviceSettings', error);
        ext.message.error('t7k_app.failed_please_try');
      }
    });
  }

  async function write(config: LaserInfo) {
    let isTaken = false;
    await updateByStatus(async () => {
      isTaken = await ext.deviceSettings.updateDeviceConfigKV(config);
      if (!isTaken) ext.message.error('t7k_app.failed_please_try');
    });
    return isTaken;
  }

  return { updateByStatus, write, change };
}
