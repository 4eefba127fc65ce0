import { failureText } from '@/common/failure-text';
import { askTwice, withTimeout } from '@/common/timing';
import type { DeviceInfo } from '../../contract/device-info';
import type { DeviceExtBase } from '../base/device-ext-base';
import { askTogether } from './ask-together';

/** How long a job waits to hear of them. */
const ANSWER_MS = 2000;

type RenewedExt = Pick<DeviceExtBase, 'device' | 'logError' | 'off' | 'on' | 'updateDeviceInfo'>;

/** Jobs are made and judged by the settings. Another phone may have changed them, of which a machine need not tell. */
export async function renewSettings(
  ext: RenewedExt,
  ask: () => Promise<DeviceInfo | undefined>,
): Promise<void> {
  try {
    const renewed = askTogether(ext, async () => {
      // That of its job comes with the reports.
      const { taskId: _, ...settings } = (await askTwice(ask)) ?? {};
      return settings;
    });
    // A late answer still counts: without it an alarm that is off may be shown as on.
    await withTimeout(renewed, ANSWER_MS);
  } catch (error) {
    ext.logError('renewSettings', failureText(error));
  }
}
