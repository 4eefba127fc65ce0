import { failureRecord, failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import type { UvTaskList } from '../api/task-answers';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

// Calls of the native screens about the printer's queue.

const OWNERSHIP = '[PV220 任务归属]';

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
  task: TaskChoice = '',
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

/** Without a task, this cancels what this phone sends, as the printer may work on another phone's print. */
export async function cancelTransfer(
  { taskQueue, processManager }: QueuePrinter & Pick<UvPrinter, 'processManager'>,
  taskId?: string,
): Promise<void> {
  if (!taskId) {
    await processManager.cancelUpload();
    return;
  }
  const options = { notifyDevice: true, reason: 'cancelUploadRipSource(bridge)' };
  await taskQueue.cancelUploadRipSource(taskId, options);
  taskQueue.stopTaskRIP(taskId);
  void taskQueue.updateTaskData();
}

/** For callers that don't know the printer's queue yet. Empty when the printer has no print, or doesn't tell. */
export async function askPrintingTaskId({ apis }: Pick<UvPrinter, 'apis'>, logger: Logger): Promise<string> {
  try {
    const answer = await apis!.getDeviceTasks<UvTaskList | undefined>();
    const task = answer?.deviceProTasks?.find(({ index }) => index === PROCESSING_INDEX);
    logger.log(OWNERSHIP, 'fetchDeviceTaskId 本地队列为空，回退设备任务列表', task?.id, Boolean(answer));
    return task?.id ?? '';
  } catch (error) {
    logger.warn(OWNERSHIP, 'fetchDeviceTaskId 回退设备任务列表失败', failureRecord(error));
    return '';
  }
}

/** For how many seconds the printer has been working on its present task. */
export async function readPrintingTime({ apis }: Pick<UvPrinter, 'apis'>): Promise<unknown> {
  const { deviceProTasks } = await apis!.getDeviceTasks<UvTaskList>();
  return deviceProTasks?.find(({ index }) => index === PROCESSING_INDEX)?.processingTime;
}
