import { withTimeout } from '@/common/timing';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import type { LaserWith } from '../device/laser-with';

const STOP_MS = 5000;

/**
 * Stops the machine after the user has left. He can't see any more whether it stops, so he is told if that takes too long.
 */
export async function stopBehindPage(
  ext: LaserWith<'control'>,
  stop: () => Promise<unknown>,
  goesOn: () => boolean,
): Promise<void> {
  try {
    await withTimeout(stop, STOP_MS);
  } catch (error) {
    ext.logError('calibration: leave', error);
    if (goesOn() || ext.control.isMoving) warnNotStopped(ext);
  }
}
