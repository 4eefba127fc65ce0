import { withTimeout } from '@/common/timing';
import type { LaserWith } from '../device/laser-with';

export const NOT_STOPPED = 'device.lr320.calibration_not_stopped';

const LONG_ENOUGH = 20_000;

/** It outlasts the page, which leaves with the machine. */
export function warnOfLostMachine(ext: LaserWith, text: string): void {
  ext.showMessage({ key: text, contentI18nKey: text, type: 'warning', options: { duration: LONG_ENOUGH } });
}

const STOP_MS = 5000;

/** Who has left sees no more whether the machine stops, and is told when it has not done so in time. */
export async function stopBehindPage(
  ext: LaserWith,
  stop: () => Promise<unknown>,
  goesOn: () => boolean,
): Promise<void> {
  try {
    await withTimeout(stop, STOP_MS);
  } catch (error) {
    ext.logError('calibration: leave', error);
    if (goesOn()) warnOfLostMachine(ext, NOT_STOPPED);
  }
}
