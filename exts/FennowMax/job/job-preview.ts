/*
 * Gives a viewer the program paths and task state of the prepared job, and copies its preview
 * files for a task about to be created. Paths are worked out anew on each access and the processes
 * come from the page's lists, so those must be filled beforehand.
 */
import type { PartExt } from '../device/fennow-max-ext';
import { type TaskFiles, taskFilesOf } from './task-package';

/** The programs and pictures of a job for a viewer, which the job's page may show. */
export class JobPreview {
  /** Copies of the last task's programs. */
  taskFolderData: string[] = [];

  constructor(
    private readonly ext: PartExt<'appDataPath' | 'data' | 'fileHelper' | 'steps' | 'taskManager'>,
  ) {}

  get processWorkspaceData(): TaskFiles {
    return taskFilesOf(this.ext);
  }

  postOriginGcode2GcodeViewer(): string[][] {
    const { gcodeRootPath, gcodePath } = this.processWorkspaceData;
    const { processList } = this.ext.page.processing;
    // Without a process list the whole program is the only entry; otherwise each process gets its
    // own inner array, in list order. No slash is inserted, so gcodeRootPath must end with one.
    if (processList.length === 0) return [[gcodePath]];
    return processList.map(({ previewPath, gcode }) => [gcodeRootPath + (previewPath || gcode)]);
  }

  getCurrentManifestPath(): string {
    return 'task/originalData/manifest.json';
  }

  onGcodePreviewShow(): void {
    this.updatePreviewData();
  }

  updatePreviewData(): void {
    const { steps, data, page } = this.ext;
    // Each key is the type of one message. The ids are spread into a plain array, as postMessage
    // can't clone a reactive proxy.
    const news = {
      updateState: { onlyShowCurTask: data.onlyShowCurTask ?? false },
      updateCurrentTask: [...steps.currentTask],
      updateShowOnly: page.processing.taskList.length > 1,
    };
    for (const [type, value] of Object.entries(news)) globalThis.window?.postMessage({ type, data: value });
  }

  /** To be called before a new task is created, which gets the files of the prepared job. */
  async beforeCreateTaskHook(): Promise<void> {
    const { gcodeRootPath, currentTaskPreviewPath, processingSnapshotPath } = this.processWorkspaceData;
    await this.beforeGenTaskId(gcodeRootPath);
    await this.copyFileIfExists(currentTaskPreviewPath, processingSnapshotPath);
  }

  async beforeGenTaskId(root: string): Promise<void> {
    // Emptied first, so that only copies of this run are listed. Missing sources are skipped, so
    // positions may differ from those in processList.
    this.taskFolderData = [];
    for (const { previewPath } of this.ext.page.processing.processList) {
      const target = root + previewPath;
      const source = `${this.ext.appDataPath}/task/${previewPath}`;
      if (await this.copyFileIfExists(source, target)) this.taskFolderData.push(target);
    }
  }

  private async copyFileIfExists(from: string, to: string): Promise<boolean> {
    const { fileHelper } = this.ext;
    // A missing file gives false, while a failing copy rejects and ends the caller's loop.
    const isThere = await fileHelper.exists(from);
    if (isThere) await fileHelper.copy(from, to);
    return isThere;
  }
}
