import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { isNotTaken, orderFailure } from '@/ext-framework/core/errors/order-failures';
import type { FilmPrinter } from '../film-printer';
import type { FilmTaskRecord } from './film-task';
import { askQueue } from './printer-queue';

export interface CreatedTask {
  task?: FilmTaskRecord;
  /** How many there are now. */
  total?: number;
}

/** An answer may get lost when the printer has made the task already: then it stands in the queue. */
export async function createTask(ext: FilmPrinter, request: DeviceRequest): Promise<CreatedTask | undefined> {
  try {
    return await ext.apis!.createTask<CreatedTask>(request);
  } catch (error) {
    if (isNotTaken(error)) throw error;
    const tasks = (await askQueue(ext))?.tasks ?? [];
    for (const task of tasks.filter(({ clientId }) => clientId === ext.clientId).reverse()) {
      if (!(await ext.taskController.getTaskDetail(task.id))) return { task, total: tasks.length };
    }
    throw orderFailure(error);
  }
}
