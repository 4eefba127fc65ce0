import { sleep, startLimit } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';
import type { ReportingExt } from './lost-reports';

const RETRY_MS = 3000;

/**
 * Asks the machine for its state when a report doesn't fit the job, as no other report may follow. `ask` answers whether the
 * machine has told.
 */
export function watchForOddReports(
  ext: Pick<DeviceExtBase, 'config' | 'connected' | 'deviceInfo' | 'on'> & Pick<ReportingExt, 'delivery'>,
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
      // The machine has been idle for too long to go on with its job.
      if (delay >= LONGEST_REST_MS && currentProcessingState(ext) === 'IDLE') ext.delivery?.leaveJob?.();
    });
  });
}
