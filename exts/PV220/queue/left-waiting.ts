import { offerToEndWaiting } from '../../printer-core/left-waiting';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX } from './uv-task';

/** The printer begins with no other print while it waits for what another phone was to send. */
export function offerToEndUnsent(ext: UvPrinter): void {
  const { taskQueue, processManager } = ext;
  const next = taskQueue.deviceProTasks.find(({ id }) => !taskQueue.findTaskAhead(id));
  offerToEndWaiting(ext, next, {
    // One that it makes ready is told as unsent, too.
    isLeft: ({ id, index, status }) =>
      status === 'TRANSFERRING' && index !== PROCESSING_INDEX && !processManager.isOwnTask(id),
    async readTasks() {
      await taskQueue.readTasks();
      return taskQueue.deviceProTasks;
    },
    cancel: (taskId) => ext.cancelProcessing(taskId),
  });
}
