import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

/**
 * Runs a preparation once all earlier ones have ended, as they write the same files below "task/". A preparation must not
 * wait for one that it has queued itself: that would never end.
 */
export function prepareExclusively<T>(prepare: () => Promise<T>): Promise<T> {
  return pageState('job-preparation', () => new AsyncQueue()).pushAsync(prepare);
}

/** The time since which only this page's preparations write below "task/". */
const soleSince = () => pageState('job-preparation-since', () => ({ time: performance.timeOrigin }));

/** Whether the phone's kit has written a program for an earlier page. */
export const isOfEarlierPage = (writtenAt: number) => writtenAt < soleSince().time;

/**
 * To be called at the start. If a page is closed during a preparation, the kit goes on: its program would arrive in the
 * middle of the next job, and pass for one that the native side has written.
 */
export function endLeftPreparation(endKit: () => Promise<unknown>): Promise<void> {
  return prepareExclusively(async () => {
    await endKit().catch(() => undefined);
    soleSince().time = Date.now();
  });
}
