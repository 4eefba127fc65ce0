import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { FilmPrinter } from '../film-printer';

type Sleeper = Pick<FilmPrinter, 'wake'>;

/** Answers what to tell the user when the printer stays asleep. */
export async function wakeFromSleep(ext: Sleeper, timeoutMs?: number): Promise<string | null> {
  return (await ext.wake(timeoutMs)) ? null : 'device.pv210.head_sleeping_wake';
}
export { wakeFromSleep as ensureDeviceAwake };

/** For what the native screens ask. */
export async function assertAwake(ext: Sleeper): Promise<void> {
  if (!(await ext.wake())) raiseCommonError(CommonError.DEVICE_SLEEPING);
}
