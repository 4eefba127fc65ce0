import { offerToEndWaiting } from '../../printer-core/left-waiting';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

/** The printer begins with no other print while it waits for what another phone was to send. */
export function offerToEndUnsent(ext: UvPrinter): void {
  const { taskQueue, processManager } = ext;
  // One that it makes ready is told as unsent, too.
  const isLeft = ({ id, index, status }: UvTask) =>
    status === 'TRANSFERRING' &&
    index !== PROCESSING_INDEX &&
    !processManager.isOwnTask(id) &&
    !taskQueue.findTaskAhead(id);
  offerToEndWaiting(ext, taskQueue.deviceProTasks.find(isLeft), {
    isLeft,
    async readTasks() {
      await taskQueue.readTasks();
      return taskQueue.deviceProTasks;
    },
    cancel: (taskId) => ext.cancelProcessing(taskId),
  });
}
