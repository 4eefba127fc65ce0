import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { StoppedByItself } from '@/ext-framework/core/runs/machine-run';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** The machine has stopped by itself. What the app still sends or leads step by step ends, too, or would begin behind that. */
export function endWithMachine({ delivery, runs }: Pick<SabloMaxDevice, 'delivery' | 'runs'>): void {
  delivery.endWithMachine();
  runs.cancel(new StoppedByItself('the machine has stopped by itself'));
}

/**
 * What to report of a fault of the light that burns. It ends a job on its way, which the checks have let through: without
 * light it would pass for burnt. Else the check of the next job tells.
 */
export function lightFault(ext: SabloMaxDevice, alarm: DeviceException): DeviceException | undefined {
  // Ahead of the job the machine may still frame.
  if (ext.delivery.abandonUpload()) {
    // Also of a fault that it has had before the connection, and that is no news.
    ext.onReceiveError({ ...alarm, isRefusal: true });
    return undefined;
  }
  // It may have the job, and not have told of it yet.
  return ext.isInProcessing || ext.orders.isSending('job') ? alarm : undefined;
}
