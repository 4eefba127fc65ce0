import { isSafePathPart } from '@/common/ids';
import { copyFilesIfPresent } from '../job/task-files';
import type { ProcessingExt } from './processing-ext';

const JOB_FILES = ['gcode.txt', 'border.txt', 'orvel.xf', 'preview.png'];

/** The files of the prepared job, or those of an earlier task. */
export function taskFilesOf({ taskManager }: Pick<ProcessingExt, 'taskManager'>, taskId = '') {
  if (!isSafePathPart(taskId)) throw new Error(`task id cannot name a folder: ${taskId}`);
  const task = taskManager.tempTask;
  task.id = taskId;
  return task;
}

/** A program for another model could move the head beyond the bed, or burn with the wrong power. */
function assertSameModel({ id }: Pick<ProcessingExt, 'id'>, taskId: string): void {
  // The app's own task ids contain the model and the time. Other ids may come from the machine.
  const isNamedByApp = /_\d{13}$/.test(taskId);
  if (isNamedByApp && !taskId.split('_').includes(id)) throw new Error(`${taskId} is not for ${id}`);
}

/**
 * Copies the files of a task back to the prepared job, and deletes the task's folder. Without an id, the files of the
 * prepared job become a new task.
 */
export async function copyProcessSource(ext: ProcessingExt, taskId?: string): Promise<string | undefined> {
  try {
    const prepared = taskFilesOf(ext);
    const task = taskId
      ? taskFilesOf(ext, taskId)
      : ext.taskManager.createTask(ext.id, ext.deviceInfo.snCode ?? '');
    const [source, target] = taskId ? [task, prepared] : [prepared, task];
    const copy = async () => {
      if (taskId) {
        assertSameModel(ext, taskId);
        await ext.assertSameParts?.(taskId);
      }
      const names = [...JOB_FILES, ...(ext.printFiles ?? [])];
      await copyFilesIfPresent(ext.fileHelper, names, source.gcodeRootPath, target.gcodeRootPath);
    };
    if (taskId) {
      await ext.programs.bringBack(task.gcodeRoot, copy, ext.printFiles);
      await ext.fileHelper.deleteDictory('temporary', task.gcodeRootPath);
    } else await copy();
    return task.id;
  } catch (error) {
    ext.logError('copyProcessSource', error);
    return undefined;
  }
}
