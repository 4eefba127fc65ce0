import { failureText } from '@/common/failure-text';
import type { UvTaskList } from '../api/task-answers';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

// What the native screens ask of the printer's queue.

type QueuePrinter = Pick<UvPrinter, 'taskQueue'>;

export interface QueueAnswer {
  deviceProTasks: UvTask[];
  deviceHisTasks: UvTask[];
  processingTask: UvTask | null;
  processingTaskId: string;
}

export async function readQueue({ taskQueue }: QueuePrinter): Promise<QueueAnswer> {
  await taskQueue.updateTaskData();
  const { deviceProTasks, deviceHisTasks } = taskQueue;
  const processingTask = taskQueue.getProcessingTask() ?? null;
  return { deviceProTasks, deviceHisTasks, processingTask, processingTaskId: processingTask?.id ?? '' };
}

export type TaskChoice = string | { taskId?: string; id?: string };

export async function cancelQueued(
  ext: QueuePrinter & Pick<UvPrinter, 'cancelProcessing'>,
  task: TaskChoice,
): Promise<{ success: boolean; taskId: string; message?: string }> {
  const taskId = typeof task === 'string' ? task : task.taskId || task.id || '';
  if (!taskId) return { success: false, taskId, message: 'taskId is empty' };
  try {
    await ext.cancelProcessing(taskId);
  } catch (error) {
    return { success: false, taskId, message: failureText(error) };
  }
  await readQueue(ext);
  return { success: true, taskId };
}

export async function cancelTransfer(
  ext: QueuePrinter & Pick<UvPrinter, 'logInfo' | 'processManager'>,
  taskId?: string,
): Promise<void> {
  const { taskQueue, processManager } = ext;
  // Its task has no id yet.
  if (!taskId && processManager.isStarting) {
    await processManager.cancelUpload();
    return;
  }
  const id = taskId || taskQueue.getCommandedTaskId();
  if (!id) {
    ext.logInfo('cancelUploadRipSource: no task id');
    return;
  }
  const options = { notifyDevice: true, reason: 'cancelUploadRipSource(bridge)' };
  await taskQueue.cancelUploadRipSource(id, options);
  taskQueue.stopTaskRIP(id);
  void taskQueue.updateTaskData();
}

/** Of the task that the printer is at, in seconds. */
export async function readPrintingTime({ apis }: Pick<UvPrinter, 'apis'>): Promise<unknown> {
  const { deviceProTasks } = await apis!.getDeviceTasks<UvTaskList>();
  return deviceProTasks?.find(({ index }) => index === PROCESSING_INDEX)?.processingTime;
}
