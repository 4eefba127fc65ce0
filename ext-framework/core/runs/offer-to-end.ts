import type { DeviceExtBase } from '../base/device-ext-base';
import { askForMachine } from '../checks/machine-question';
import { isProcessingState } from '../job/processing-state';

/**
 * A calibration or measurement keeps the machine from everything else, and its phone may be gone. Only the user can know
 * whether somebody is still at it. Belongs beside the refusal.
 */
export function offerToEnd(ext: DeviceExtBase, end: () => Promise<unknown>): void {
  // Its own run ends by itself.
  if (ext.runs.isUnderWay()) return;
  askForMachine(ext, {
    title: ext.deviceInfo.name,
    content: 'device.common.busy_by_other_phone',
    positiveText: 'device.common.end_it',
    negativeText: 'device.common.cancel',
    async act() {
      // The question may have stood there until a job was begun, which must keep its mode and height.
      if (!isProcessingState(ext)) await end();
    },
    failure: 'device.common.not_ended',
  });
}
