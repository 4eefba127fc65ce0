import type { DeviceExtBase } from '../base/device-ext-base';
import { askForMachine } from '../checks/machine-question';
import { isProcessingState } from '../job/processing-state';

/** Something that another phone has begun keeps the machine busy. Only the user can know whether it is still wanted. */
export const askToEnd = (
  ext: DeviceExtBase,
  content: string,
  end: () => Promise<unknown>,
  isDue?: () => boolean,
): void =>
  askForMachine(ext, {
    title: ext.shownName,
    content,
    positiveText: 'device.common.end_it',
    negativeText: 'device.common.cancel',
    act: end,
    failure: 'device.common.not_ended',
    isDue,
  });

/**
 * A calibration or measurement blocks the machine, and the phone that has started it may be gone. To be called when an order
 * is refused for that reason. `isDue` tells whether it still goes on.
 */
export function offerToEnd(ext: DeviceExtBase, end: () => Promise<unknown>, isDue: () => boolean): void {
  // A run of this phone ends by itself.
  if (ext.runs.isUnderWay()) return;
  const endIfFree = async () => {
    // Before the user has answered, a job may have begun, which needs its mode and height, or a run of this app.
    if (!isProcessingState(ext) && !ext.runs.isUnderWay()) await end();
  };
  askToEnd(ext, 'device.common.busy_by_other_phone', endIfFree, isDue);
}
