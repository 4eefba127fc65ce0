import type { Logger } from '@/common/log';
import { AsyncQueue } from '@/common/queue';

/** One for all printers: they share the folder of the prepared job. */
const queue = new AsyncQueue();

/** Runs the task after every earlier one, whatever became of that. */
export function runExclusive<T>(label: string, task: () => Promise<T>, logger: Logger): Promise<T> {
  const asked = Date.now();
  return queue.pushAsync(() => {
    const waitedMs = Date.now() - asked;
    if (waitedMs > 0) logger.log('runExclusive.queued', { label, waitedMs });
    return task();
  });
}
