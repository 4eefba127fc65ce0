import { AsyncQueue } from '@/common/queue';

const KEY = Symbol.for('job-preparation');

/** The host and every extension are built with a copy of this module of their own, so the queue is the page's. */
const page = globalThis as { [KEY]?: AsyncQueue };

/**
 * Runs a preparation once all earlier ones have ended: they write the same files below "task/". A preparation
 * that waits for another one queued from inside it never ends.
 */
export function prepareExclusively<T>(prepare: () => Promise<T>): Promise<T> {
  page[KEY] ??= new AsyncQueue();
  return page[KEY].pushAsync(prepare);
}
