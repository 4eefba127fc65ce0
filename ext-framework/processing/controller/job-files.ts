import { isSafePathPart } from '@/common/ids';
import type { ProcessTaskFiles } from '../../contract/task-manager';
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

/** Copies what belongs to a job beside its program. The job runs without, so failures are only logged. */
export class SideFiles {
  constructor(
    private readonly ext: ProcessingExt,
    private readonly source: ProcessTaskFiles,
    private readonly target: ProcessTaskFiles,
  ) {}

  async copyWalkBorder(): Promise<void> {
    const { ext, target } = this;
    if (ext.config.takesWholeTask) return;
    await this.copy(['border.txt']);
    if (!ext.updateWalkBorderGcode || ext.walkBorderGcode) return;
    try {
      if (await ext.fileHelper.exists(target.border)) {
        ext.updateWalkBorderGcode(await ext.fileHelper.read2Str(target.border));
      }
    } catch (error) {
      ext.logError('the framing program could not be read', error);
    }
  }

  /** A repeated job has its picture in its task. */
  async copyReliefPreview(): Promise<void> {
    const { ext, source, target } = this;
    if (!ext.config.keepsReliefPreview) return;
    if (source.id) return this.copy(['preview.png']);
    try {
      const path = `${ext.appDataPath}/${ext.snResourcePath!.previewPath}`;
      if (await ext.fileHelper.exists(path)) await ext.fileHelper.copy(path, target.preview);
    } catch (error) {
      ext.logError('the relief preview could not be copied', error);
    }
  }

  async copyPackage(): Promise<void> {
    if (this.ext.config.keepsJobPackage) await this.copy(['orvel.xf', 'preview.png']);
  }

  private async copy(names: string[]): Promise<void> {
    const { ext, source, target } = this;
    try {
      await copyFilesIfPresent(ext.fileHelper, names, source.gcodeRootPath, target.gcodeRootPath);
    } catch (error) {
      ext.logError('files of the job could not be copied', names, error);
    }
  }
}

/**
 * Brings a task's files back as those of the prepared job, and deletes the task's folder. Without an id the
 * prepared job's files become a new task.
 */
export async function copyProcessSource(ext: ProcessingExt, taskId?: string): Promise<string | undefined> {
  try {
    const prepared = taskFilesOf(ext);
    const task = taskId
      ? taskFilesOf(ext, taskId)
      : ext.taskManager.createTask(ext.id, ext.deviceInfo.snCode ?? '');
    const [source, target] = taskId ? [task, prepared] : [prepared, task];
    await copyFilesIfPresent(ext.fileHelper, JOB_FILES, source.gcodeRootPath, target.gcodeRootPath);
    if (taskId) await ext.fileHelper.deleteDictory('temporary', task.gcodeRootPath);
    return task.id;
  } catch (error) {
    ext.logError('copyProcessSource', error);
    return undefined;
  }
}
