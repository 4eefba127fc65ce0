import type { Logger } from '@/common/log';
import { singleFlight } from '@/common/timing';
import { waitUntil } from './wait-until';

export interface Sleeper {
  /** As the printer has reported it last. */
  isAsleep(): boolean;
  requestWakeup(): Promise<unknown>;
  readonly logger: Logger;
}

/**
 * Answers whether the printer is awake in the end. Only its own report counts, as the request may fail although the printer
 * wakes. Calls that come meanwhile share the result.
 */
export function createWaker({ isAsleep, requestWakeup, logger }: Sleeper): (ms?: number) => Promise<boolean> {
  return singleFlight(async (timeoutMs = 5000) => {
    if (!isAsleep()) return true;
    logger.info('device sleeping, trigger deviceWakeup', { timeoutMs });
    requestWakeup().catch((error) => logger.error('deviceWakeup api error', error));
    const isAwake = await waitUntil(() => !isAsleep(), timeoutMs);
    if (isAwake) logger.info('device exited sleep');
    else logger.error('timeout waiting for non-sleep', { timeoutMs });
    return isAwake;
  });
}
