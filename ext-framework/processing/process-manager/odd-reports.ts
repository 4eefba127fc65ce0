import { sleep, startLimit } from '@/common/timing';
import { begunStages, LONGEST_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { currentProcessingState } from '../../core/job/processing-state';
import type { ReportingExt } from './lost-reports';

const RETRY_MS = 3000;

/** A report that explains the odd one may follow right away. */
const EXPLAINED_MS = 1000;

/**
 * A job that has begun doesn't wait for its start again, one that was told as ended doesn't go on, and a second pause may be
 * the first one once more. A late or repeated report may hide that the machine burns.
 */
const isOddStep = (now: string, last: string, former: string) =>
  (now === 'BEFORE_START' && begunStages.includes(last)) ||
  (begunStages.includes(now) && ['FINISH_PROCESS', 'CANCEL_PROCESS'].includes(last)) ||
  (now === 'PAUSE_PROCESS' && last === 'START_PROCESS' && former === now);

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
  const doubt = (delay: number) => {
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
  };
  ext.on('STATE_DOUBTED', doubt);

  let last = '';
  let former = '';
  ext.on('UPDATE_DEVICE_INFO', (_info, news) => {
    const now = currentProcessingState(ext) ?? '';
    if (!news?.currentStatus || now === last) return;
    if (isOddStep(now, last, former)) doubt(EXPLAINED_MS);
    former = last;
    last = now;
  });
}
