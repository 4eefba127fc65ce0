import type { DeviceExtBase } from '../base/device-ext-base';
import { askForMachine } from '../checks/machine-question';
import { isProcessingState } from '../job/processing-state';

/** What another phone has begun holds the machine up. Only the user can know whether somebody is still at it. */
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
 * A calibration or measurement keeps the machine from everything else, and its phone may be gone. Belongs beside the
 * refusal. `isDue` says whether the machine is still at it.
 */
export function offerToEnd(ext: DeviceExtBase, end: () => Promise<unknown>, isDue: () => boolean): void {
  // Its own run ends by itself.
  if (ext.runs.isUnderWay()) return;
  const endIfFree = async () => {
    // The question may have stood there until a job was begun, which must keep its mode and height, or a run of this app.
    if (!isProcessingState(ext) && !ext.runs.isUnderWay()) await end();
  };
  askToEnd(ext, 'device.common.busy_by_other_phone', endIfFree, isDue);
}
