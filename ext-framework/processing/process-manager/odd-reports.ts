import { sleep, startLimit } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';

const RETRY_MS = 3000;

/**
 * Has the machine asked what it is at where a report does not fit its job: no other need follow that settles it. `ask`
 * answers whether it has told.
 */
export function watchForOddReports(
  ext: Pick<DeviceExtBase, 'config' | 'connected' | 'deviceInfo' | 'on'>,
  ask: () => Promise<boolean>,
): void {
  let endWait = () => {};
  let pending = Number.POSITIVE_INFINITY;
  ext.on('STATE_DOUBTED', (delay) => {
    if (delay > pending) return;
    pending = delay;
    const doubted = currentProcessingState(ext);
    const isOpen = () => ext.connected && currentProcessingState(ext) === doubted;
    endWait();
    endWait = startLimit(delay, async () => {
      pending = Number.POSITIVE_INFINITY;
      while (isOpen() && !(await ask())) await sleep(RETRY_MS);
    });
  });
}
