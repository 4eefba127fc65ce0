import { withTimeout } from '@/common/timing';
import {
  LONG_ENOUGH,
  pageTextOf,
  showNativeWarning,
  warnNotStopped,
} from '@/ext-framework/core/messages/native-warning';
import type { LaserWith } from '../device/laser-with';

/** It outlasts the page, which leaves with the machine. The native screens, which also lead calibrations, lie over it. */
export function warnOfLostMachine(ext: LaserWith, text: string): void {
  const contentI18nKey = pageTextOf(ext, text);
  ext.showMessage({ key: text, contentI18nKey, type: 'warning', options: { duration: LONG_ENOUGH } });
  showNativeWarning(ext, text);
}

const STOP_MS = 5000;

/** Who has left sees no more whether the machine stops, and is told when it has not done so in time. */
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
