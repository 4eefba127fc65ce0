import { askUser } from '@/ext-framework/core/checks/ask-user';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { createWaker } from '../../printer-core/wake';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { attempt } from './attempt';

type Sleeper = Pick<
  FilmPrinter,
  'apis' | 'deviceInfo' | 'isDeviceAvailable' | 'createLogger' | 'formatMsg' | 'logError'
>;

/** Sends a film printer to sleep, and wakes it. */
export class Standby {
  /** Answers whether the printer is awake in the end. */
  readonly wake: (timeoutMs?: number) => Promise<boolean>;

  constructor(private readonly ext: Sleeper) {
    this.wake = createWaker({
      isAsleep: () => ext.deviceInfo.curStatus === FilmDeviceStatus.P_SLEEP,
      requestWakeup: () => ext.apis!.deviceWakeup(),
      logger: ext.createLogger('[wake]'),
    });
  }

  async toggoleSleepOrWake(status: 'P_IDLE' | 'P_SLEEP'): Promise<void> {
    const { ext } = this;
    if (status === 'P_IDLE') {
      await attempt(ext, 'deviceWakeup', () => ext.apis!.deviceWakeup());
      return;
    }
    if (!ext.isDeviceAvailable({ action: 'standby' })) return;
    const answer = await askUser(ext, {
      title: 'common.dialog.tips',
      message: 'device.pv210.device_put_standby',
      confirm: 'device.common.confirm',
      cancel: 'device.common.cancel',
    });
    // A print may have begun while the user was asked.
    if (answer !== 'confirm' || !ext.isDeviceAvailable({ action: 'standby' })) return;
    await attempt(ext, 'deviceSleep', () => ext.apis!.deviceSleep());
  }
}

/** Answers the text for the user if the printer stays asleep, else null. */
export async function wakeFromSleep(
  ext: Pick<FilmPrinter, 'wake'>,
  timeoutMs?: number,
): Promise<string | null> {
  return (await ext.wake(timeoutMs)) ? null : 'device.pv210.head_sleeping_wake';
}
export { wakeFromSleep as ensureDeviceAwake };

/** For requests of the native screens. */
export async function assertAwake(ext: Pick<FilmPrinter, 'wake'>): Promise<void> {
  if (!(await ext.wake())) raiseCommonError(CommonError.DEVICE_SLEEPING);
}
