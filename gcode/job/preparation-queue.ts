import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

/**
 * Runs a preparation once all earlier ones have ended: they write the same files below "task/". A preparation
 * that waits for another one queued from inside it never ends.
 */
export function prepareExclusively<T>(prepare: () => Promise<T>): Promise<T> {
  return pageState('job-preparation', () => new AsyncQueue()).pushAsync(prepare);
}

/** When this page became the only one whose preparations write below "task/". */
const soleSince = () => pageState('job-preparation-since', () => ({ time: performance.timeOrigin }));

/** A program that the phone's kit has written for an earlier page. */
export const isOfEarlierPage = (writtenAt: number) => writtenAt < soleSince().time;

/**
 * Belongs to the start. When a page ends in the middle of a preparation, the kit goes on: its program would come in the
 * middle of the next job, and pass for one that the native side has written.
 */
export function endLeftPreparation(endKit: () => Promise<unknown>): Promise<void> {
  return prepareExclusively(async () => {
    await endKit().catch(() => undefined);
    soleSince().time = Date.now();
  });
}
