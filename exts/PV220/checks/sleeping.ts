import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { createWaker } from '../../printer-core/wake';
import { UvDeviceState } from '../model/device-states';
import { watchForLapse } from '../queue/start-obstacles';
import type { UvPrinter } from '../uv-printer';
import { waitForSettledIdle } from './settle';

const WAKE_MS = 45_000;
const SLEEPING = 'device.pv220.head_sleeping_wake';

export const isAsleep = ({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): boolean =>
  deviceInfo.currentDeviceMode === UvDeviceState.SLEEP ||
  deviceInfo.currentDeviceMode === UvDeviceState.LOW_POWER;

/** Answers whether the printer is awake in the end. */
export const wakerOf = (
  ext: Pick<UvPrinter, 'deviceInfo' | 'apis' | 'isDeviceDisconnected' | 'createLogger'>,
): UvPrinter['wake'] =>
  createWaker({
    // A disconnected printer doesn't wake any more.
    isAsleep: () => !ext.isDeviceDisconnected() && isAsleep(ext),
    requestWakeup: () => ext.apis!.deviceWakeup(),
    logger: ext.createLogger('[pv220][wake]'),
  });

type Sleeper = Pick<UvPrinter, 'deviceInfo' | 'wake' | 'isDeviceDisconnected' | 'logWarn'>;

export interface WakeOptions {
  timeoutMs?: number;
  shouldAbort?(): boolean;
}

/** Answers what to tell the user when the printer stays asleep. */
export async function wakeDeviceIfSleeping(
  ext: Sleeper,
  { timeoutMs = WAKE_MS, shouldAbort }: WakeOptions = {},
): Promise<string | null> {
  if (!isAsleep(ext)) return null;
  if (!(await ext.wake(timeoutMs)) || ext.isDeviceDisconnected()) return SLEEPING;
  const { settled, aborted } = await waitForSettledIdle(ext, { shouldAbort });
  if (!settled && !aborted) {
    ext.logWarn('[pv220][wake] 等不到稳定 Idle（已到预算），放行给 isDeviceAvailable 分流');
  }
  return null;
}

/**
 * As `wakeDeviceIfSleeping`, for tasks that move the head. Waking takes so long that the phone may fall asleep, or somebody
 * may switch the printer off and on. By then he may have a hand in it.
 */
export async function wakeForMove(ext: Sleeper, options?: WakeOptions): Promise<string | null> {
  const watch = watchForLapse(ext);
  const sleeping = await wakeDeviceIfSleeping(ext, options).finally(watch.end);
  return watch.find() ? SLEEPING : sleeping;
}

/** For calls of the native screens: fails when the printer stays asleep. */
export async function assertAwake(ext: Sleeper): Promise<void> {
  if (await wakeDeviceIfSleeping(ext)) raiseCommonError(CommonError.DEVICE_SLEEPING);
}
