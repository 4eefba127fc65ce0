/*
 * Prepares what the pages and the preview viewer show of a job, and updates it as the job is
 * created, estimated and finished. The process list and task list in the page state are shared by
 * these steps: creating a task copies the preview files, an estimate writes the times and an
 * ending marks entries as done. Before the base class creates a task, the preview programs and the
 * snapshot are copied into place. After one has ended, the processing page is opened again if the
 * mode needs a change of tool before the next.
 */
import { failureText } from '@/common/failure-text';
import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import { rectInsideArea } from '@/ext-framework/core/checks/area-collision';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { processGuards } from '../checks/guards';
import { taskFilesOf } from '../job/task-package';
import { FennowSettings } from './fennow-settings';

/** In these the user changes the tool between two tasks, and the page tells him to. */
const severalToolModes: readonly ProcessMode[] = [
  'FREE_COMBINATION',
  'KNIFE_COMBINE',
  'BRUSH_PAINTING',
  'PRESS_PRINT',
];

/**
 * Joins parts and folds repeated slashes, so it does not matter whether a part brings its own:
 * 'a/' and '/b' give 'a/b'. It suits file paths only, as it would also shorten the double slash of
 * a web address.
 */
const joinPath = (...parts: string[]) => parts.join('/').replace(/\/+/g, '/');

/** What pages show of a job: its tasks, its files, and how long it takes. */
export abstract class FennowJobs extends FennowSettings {
  get processWorkspaceData() {
    return taskFilesOf(this);
  }

  // The programs for a viewer, which the job's page may show.

  /** Of the last task: copies of its programs. */
  taskFolderData: string[] = [];

  getCurrentManifestPath(): string {
    return 'task/originalData/manifest.json';
  }
  /**
   * Answers one list for each process, with a single path in it; the preview file goes before the
   * program itself. With no processes the whole job's program stands in.
   */
  postOriginGcode2GcodeViewer(): string[][] {
    const { gcodeRootPath, gcodePath } = this.processWorkspaceData;
    const { processList } = this.page.processing;
    if (processList.length === 0) return [[gcodePath]];
    return processList.map(({ previewPath, gcode }) => [gcodeRootPath + (previewPath || gcode)]);
  }
  updatePreviewData(): void {
    const { currentTask, data, page } = this;
    const news = {
      updateState: { onlyShowCurTask: data.onlyShowCurTask ?? false },
      updateCurrentTask: [...currentTask],
      updateShowOnly: page.processing.taskList.length > 1,
    };
    // Each entry goes out as its own message, with the key as its type. Where there is no window,
    // as in a worker, nothing is posted.
    for (const [type, value] of Object.entries(news)) globalThis.window?.postMessage({ type, data: value });
  }
  onGcodePreviewShow(): void {
    this.updatePreviewData();
  }
  /**
   * A missing source is no error and gives false, while a copy that fails rejects.
   */
  async copyFileIfExists(from: string, to: string): Promise<boolean> {
    const isThere = await this.fileHelper.exists(from);
    if (isThere) await this.fileHelper.copy(from, to);
    return isThere;
  }
  async beforeGenTaskId(root: string): Promise<void> {
    // Emptied first, so that the list does not mix files of two tasks. After a failure partway it
    // holds the copies made so far.
    this.taskFolderData = [];
    for (const { previewPath } of this.page.processing.processList) {
      const target = joinPath(root, previewPath);
      const source = joinPath(this.appDataPath, 'task', previewPath);
      if (await this.copyFileIfExists(source, target)) this.taskFolderData.push(target);
    }
  }
  async beforeCreateTaskHook(): Promise<void> {
    const { gcodeRootPath, currentTaskPreviewPath, processingSnapshotPath } = this.processWorkspaceData;
    await this.beforeGenTaskId(gcodeRootPath);
    await this.copyFileIfExists(currentTaskPreviewPath, processingSnapshotPath);
  }
  /** A job runs without its pictures, too. */
  override async genTaskIdApp(taskId?: string): Promise<void> {
    // Awaited before the base class creates the task, so the copies are finished by then. If
    // copying the previews fails, the snapshot is skipped as well, but the task is still created.
    await this.beforeCreateTaskHook().catch((error) =>
      this.logError('beforeCreateTaskHook', failureText(error)),
    );
    await super.genTaskIdApp(taskId);
  }

  // Its end.

  updateTaskFinish(): void {
    const { processList, taskList, processTaskId } = this.page.processing;
    const { currentTask } = this;
    const done = <T extends object>(entry: T, isDone: boolean) => (isDone ? { ...entry, isDone } : entry);
    this.updateReactiveData([
      ['processing.processList', processList.map((entry, at) => done(entry, currentTask.includes(at)))],
      ['processing.taskList', taskList.map((entry, at) => done(entry, at === processTaskId))],
    ]);
    this.checkVisibleProcessingPage();
  }
  private checkVisibleProcessingPage(): void {
    // With a single task there is no next tool to fit, so the page stays as it is.
    if (this.page.processing.taskList.length < 2 || !severalToolModes.includes(this.processingMode)) return;
    this.updateReactiveData('processing.visible', true);
  }
  async setProcessingVisible(options: { visible?: boolean; enableDataSource?: boolean } = {}): Promise<void> {
    const { visible, enableDataSource } = options;
    const show = () => {
      if (typeof visible === 'boolean') this.updateReactiveData('processing.visible', visible);
    };
    // Hiding the page, or a call with enableDataSource false, skips the guards of processing.
    // Otherwise they run first, even when visible is not given and show then changes nothing.
    if (visible === false || enableDataSource === false) show();
    else await processGuards.process.run(this, show);
  }
  checkNeedPreviewStep(step: string): boolean {
    return step === 'PREVIEW' || step === 'CUSTOM_CONFIRM';
  }
  /**
   * Keeps each element, but answers a new array, so that a caller may change it without touching
   * the list it passed.
   */
  filterByMode<T>(elements: readonly T[]): T[] {
    return [...elements];
  }
  checkCollision(parser: Pick<JobDataParser, 'boundingRect'> | undefined = this.dataParser): boolean {
    return (
      Boolean(parser) &&
      rectInsideArea(parser!.boundingRect, this.getCurrentArea(this.processingMode).current)
    );
  }

  // How long it takes.

  override async estimatedTime(): Promise<number> {
    this.updatePreviewData();
    const seconds = await this.estimatedTimeByGcodePath();
    const { processList, taskList } = this.page.processing;
    // The total belongs to a single process only; with several it could not be divided among them,
    // so nothing is stored. An estimate of 0 leaves the shown time alone.
    if (seconds > 0 && processList.length === 1) {
      // Rounded up for the pages, so 12.2 seconds show as 13, while the caller gets the exact
      // number.
      const estimatedTime = Math.ceil(seconds);
      this.updateReactiveData([
        ['processing.processList', [{ ...processList[0], totalTime: estimatedTime }]],
        ['processing.taskList', taskList.map((task) => ({ ...task, estimatedTime }))],
      ]);
    }
    return seconds;
  }
  estimatedTimeByGcodePath(gcodePath?: string): Promise<number> {
    const id = EstimatedTimeId[this.id];
    return this.calCulateEstimatedTime({ id, useNewMotionVersion: true, gcodePath });
  }
  correctionProcessingTime(): Promise<unknown> {
    return this.apis!.processing!();
  }
}
