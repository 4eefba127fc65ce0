import { failureText } from '@/common/failure-text';
import { askTwice, withTimeout } from '@/common/timing';
import type { DeviceInfo } from '../../contract/device-info';
import type { DeviceExtBase } from '../base/device-ext-base';
import { askTogether } from './ask-together';

/** How long a job or a failed change waits for the settings. */
export const RENEWAL_MS = 2000;

type RenewedExt = Pick<DeviceExtBase, 'device' | 'logError' | 'off' | 'on' | 'updateDeviceInfo'>;

/**
 * Reads the machine's settings, on which the programs and checks of a job depend. Another phone may have changed them, and
 * the machine may not report that.
 */
export async function renewSettings(
  ext: RenewedExt,
  ask: () => Promise<DeviceInfo | undefined>,
): Promise<void> {
  try {
    const renewed = askTogether(ext, async () => {
      // The task id is left out, as the reports keep it up to date.
      const { taskId: _, ...settings } = (await askTwice(ask)) ?? {};
      return settings;
    });
    // A later answer is still stored. Otherwise an alarm that is off could be shown as on.
    await withTimeout(renewed, RENEWAL_MS);
  } catch (error) {
    ext.logError('renewSettings', failureText(error));
  }
}
