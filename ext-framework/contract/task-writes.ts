import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

const writes = () => pageState('task-writes', () => new AsyncQueue());

/**
 * Runs a change of the task store once all earlier ones have ended. Most read a record and write it back: side
 * by side, one would bring back what the other has just deleted.
 */
export function changeTasks<T>(change: () => Promise<T>): Promise<T> {
  return writes().pushAsync(change);
}

/** A database that fails loses the record, not the job. */
export function changeTasksQuietly(change: () => Promise<unknown>): void {
  changeTasks(change).catch(() => undefined);
}
