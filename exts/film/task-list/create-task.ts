import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { isNotTaken, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { FilmPrinter } from '../film-printer';
import type { FilmTaskRecord } from './film-task';
import { askQueue } from './printer-queue';

export interface CreatedTask {
  task?: FilmTaskRecord;
  /** The number of tasks in the queue now. */
  total?: number;
}

/** If the answer gets lost, the printer may have made the task all the same: then it is in the queue. */
export async function createTask(
  ext: FilmPrinter,
  request: DeviceRequest,
  signal?: AbortSignal,
): Promise<CreatedTask | undefined> {
  const { clientId, taskController } = ext;
  try {
    return await ext.apis!.createTask<CreatedTask>(request);
  } catch (error) {
    if (isNotTaken(error)) throw error;
    const tasks = (await askQueue(ext))?.tasks ?? [];
    const made: FilmTaskRecord[] = [];
    for (const task of tasks.filter((one) => one.clientId === clientId)) {
      if (!(await taskController.getTaskDetail(task.id))) made.push(task);
    }
    // Some of them may belong to earlier orders without an answer.
    if (made.length > taskController.unlisted.lostCount) return { task: made.at(-1), total: tasks.length };
    // The order is reported as failed. If the printer has made the task all the same, it must not be printed instead of the
    // next one.
    taskController.unlisted.lose(signal?.aborted === true);
    throw new UnansweredError(error);
  }
}
