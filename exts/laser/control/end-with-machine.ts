import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { StoppedByItself } from '@/ext-framework/core/runs/machine-run';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/**
 * For when the machine has stopped by itself. Whatever the app is still sending, or controls step by step, ends as well:
 * otherwise it would begin after that.
 */
export function endWithMachine({ delivery, runs }: Pick<SabloMaxDevice, 'delivery' | 'runs'>): void {
  delivery.endWithMachine();
  runs.cancel(new StoppedByItself('the machine has stopped by itself'));
}

/**
 * Answers the alarm for a fault of the light that burns, if it has to be raised now. A job that is on its way is ended: it
 * has passed the checks, and without light it would only seem to be burnt. Without a job, the next one's check raises the
 * alarm.
 */
export function lightFault(ext: SabloMaxDevice, alarm: DeviceException): DeviceException | undefined {
  // The machine may still be framing before the job.
  if (ext.delivery.abandonUpload()) {
    // Always shown, even if the machine had this fault before the connection and it is no news.
    ext.onReceiveError({ ...alarm, isRefusal: true });
    return undefined;
  }
  // The machine may have the job, but not have reported it yet.
  return ext.isInProcessing || ext.orders.isSending('job') ? alarm : undefined;
}
