import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

/**
 * Runs a preparation once all earlier ones have ended: they write the same files below "task/". A preparation
 * that waits for another one queued from inside it never ends.
 */
export function prepareExclusively<T>(prepare: () => Promise<T>): Promise<T> {
  return pageState('job-preparation', () => new AsyncQueue()).pushAsync(prepare);
}
