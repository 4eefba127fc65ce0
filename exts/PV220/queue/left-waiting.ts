import { offerToEndWaiting } from '../../printer-core/left-waiting';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

/** Offers to end a task whose data another phone has not sent: the printer begins no other print while it waits for them. */
export function offerToEndUnsent(ext: UvPrinter): void {
  const { taskQueue, processManager } = ext;
  // A task that the printer is preparing is also listed as not sent.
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
