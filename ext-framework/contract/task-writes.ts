import { pageState } from '@/common/page-state';
import { AsyncQueue } from '@/common/queue';

const writes = () => pageState('task-writes', () => new AsyncQueue());

/**
 * Runs a change of the task store when all earlier ones have ended. Most of them read a record and write it back: at the
 * same time, one could restore what the other has just deleted.
 */
export function changeTasks<T>(change: () => Promise<T>): Promise<T> {
  return writes().pushAsync(change);
}

/** If the database fails, only the record is lost, not the job. */
export function changeTasksQuietly(change: () => Promise<unknown>): void {
  changeTasks(change).catch(() => undefined);
}
