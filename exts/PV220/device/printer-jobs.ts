/*
 * Passes the commands of the screens on to the canvas helper, the process manager and the task
 * queue, and turns what comes back into plain answers. Cancel, pause and continue go to the named
 * task, or to the current job when no id is given. The queue is refreshed before its lists are
 * read. The open project is held in vyxFilePath and canvasId, which both the ink question and the
 * mock design set.
 */
import { failureText } from '@/common/failure-text';
import type { PlainRecord } from '@/common/records';
import { filesOf } from '../../printer-core/phone';
import type { UvTaskList } from '../api/task-answers';
import type { CanvasHelper, ProcessingData } from '../job/canvas-helper';
import { customizeOf, toDisplay } from '../job/element-context';
import { isFilmMode } from '../job/print-settings';
import type { Processing } from '../job/processing';
import { InkModeGroup } from '../model/print-parameters';
import type { ProcessManager } from '../process/process-manager';
import type { TaskQueue } from '../queue/task-queue';
import { PROCESSING_INDEX, type UvTask } from '../queue/uv-task';
import { PrinterChecks } from './printer-checks';

const MOCK_DESIGN = 'mock_vyx';
const MODE_TAG = '[PV220][updateCurrentModeData]';
const MOCK_TAG = '[PV220][setupMockData]';

type TaskChoice = string | { taskId?: string; id?: string };

/** The prints of a UV printer, as the native screens command them. */
export abstract class PrinterJobs extends PrinterChecks {
  declare processing: Processing;
  declare processManager: ProcessManager;
  abstract readonly canvasHelper: CanvasHelper;
  abstract readonly taskQueue: TaskQueue;

  // The open project.

  getProcessingData(): Promise<ProcessingData> {
    return this.canvasHelper.getProcessingData();
  }

  /**
   * A failed read is logged and answered with undefined, and the parameters from before stay in
   * force. The caller gets the data as read; the setter of currentModeData stores it with the mode
   * defaults applied.
   */
  async updateCurrentModeData(): Promise<PlainRecord | undefined> {
    try {
      const data = await this.canvasHelper.getCurrentModeData();
      this.currentModeData = data;
      return data;
    } catch (error) {
      this.logError(MODE_TAG, '读取 currentModeData 失败', error);
      return undefined;
    }
  }

  /** Of the named elements, or of all: one for all of them, "MIXED", or nothing. */
  async getInkModeFromVyx(request: {
    vyxPath: string;
    canvasId: string;
    elementIds?: string[];
  }): Promise<string> {
    const { vyxPath, canvasId, elementIds } = request;
    this.vyxFilePath = vyxPath;
    this.canvasId = canvasId;
    const { mode = '', data, displays } = await this.getProcessingData();
    // A film print has one ink for the whole mode, so the elements aren't looked at.
    if (isFilmMode(mode)) return String(data?.[mode]?.inkMode ?? '');
    const ids = elementIds?.length ? elementIds : [...displays.keys()];
    const inkModes = new Set(
      ids.flatMap((id) => {
        const display = displays.get(id);
        const { inkModeGroup, fluorInkMode, inkMode } = (display && customizeOf(toDisplay(display))) ?? {};
        // The fluorescent ink counts only in its group and when it is set, otherwise the ordinary
        // one does. The empty list makes flatMap drop an element without ink, so WC beside an
        // unset one still gives WC, not MIXED.
        return (inkModeGroup === InkModeGroup.FLUORESCENT && fluorInkMode) || inkMode || [];
      }),
    );
    return inkModes.size > 1 ? 'MIXED' : String([...inkModes][0] ?? '');
  }

  // The print.

  startPrintingCheck(type = 'RIP_DEVICE') {
    return this.processing.startPrintingCheck(type);
  }
  prepareResume() {
    return this.taskQueue.prepareResume();
  }
  startPowerDownResume() {
    return this.taskQueue.startPowerDownResume();
  }

  cancelProcessing(taskId?: string): Promise<unknown> {
    const { processManager: job } = this;
    return taskId ? job.tasks.cancel(taskId) : job.cancelCurrent();
  }
  pauseProcessing(taskId?: string): Promise<unknown> {
    const { processManager: job } = this;
    return taskId ? job.tasks.pause(taskId) : job.pauseCurrent();
  }
  continueProcess(taskId?: string): Promise<unknown> {
    const { processManager: job } = this;
    return taskId ? job.tasks.start(taskId) : job.continueCurrent();
  }

  /**
   * Without an id the task that the queue names as commanded is taken. The upload is cancelled
   * first; if that throws, neither the RIP is stopped nor the list refreshed. The refresh isn't
   * awaited, so the caller may go on before the new list is there.
   */
  async cancelUploadRipSource(taskId?: string): Promise<void> {
    const id = taskId || this.taskQueue.getCommandedTaskId();
    if (!id) {
      this.logInfo('cancelUploadRipSource: no task id');
      return;
    }
    const options = { notifyDevice: true, reason: 'cancelUploadRipSource(bridge)' };
    await this.taskQueue.cancelUploadRipSource(id, options);
    this.taskQueue.stopTaskRIP(id);
    void this.taskQueue.updateTaskData();
  }

  protected override async readPrintingTime(): Promise<unknown> {
    const { deviceProTasks } = await this.apis!.getDeviceTasks<UvTaskList>();
    // Undefined when the list is missing or nothing in it stands at the processing index.
    return deviceProTasks?.find(({ index }) => index === PROCESSING_INDEX)?.processingTime;
  }

  // The printer's queue.

  async fetchProcessingQueueTasks(): Promise<{
    deviceProTasks: UvTask[];
    deviceHisTasks: UvTask[];
    processingTask: UvTask | null;
    processingTaskId: string;
  }> {
    await this.taskQueue.updateTaskData();
    const { deviceProTasks, deviceHisTasks } = this.taskQueue;
    const processingTask = this.taskQueue.getProcessingTask() ?? null;
    return { deviceProTasks, deviceHisTasks, processingTask, processingTaskId: processingTask?.id ?? '' };
  }

  async fetchProcessingQueueTaskId(): Promise<string> {
    return (await this.fetchProcessingQueueTasks()).processingTaskId;
  }

  async cancelProcessingQueueTask(
    task: TaskChoice,
  ): Promise<{ success: boolean; taskId: string; message?: string }> {
    // taskId wins over id, and an empty one counts as none.
    const taskId = typeof task === 'string' ? task : task.taskId || task.id || '';
    if (!taskId) return { success: false, taskId, message: 'taskId is empty' };
    try {
      await this.cancelProcessing(taskId);
    } catch (error) {
      return { success: false, taskId, message: failureText(error) };
    }
    // This stays outside the try: a refresh that fails rejects, and isn't reported as a refused
    // cancel.
    await this.fetchProcessingQueueTasks();
    return { success: true, taskId };
  }

  // For developers: a design that lies in the app's folder.

  getMockVyxName(): string {
    return localStorage.getItem(MOCK_DESIGN) ?? '';
  }

  /**
   * The path is taken over even if the file can't be read or names no canvas; canvasId then keeps
   * its former value.
   */
  async setupMockData(name: string): Promise<void> {
    const path = `${this.basePath}/${name}`;
    try {
      const { canvasId } = await filesOf(this).read2JSON<{ canvasId?: string }>(path);
      if (canvasId) this.canvasId = canvasId;
      else this.logWarn(MOCK_TAG, 'vyx 缺少 canvasId 字段');
    } catch (error) {
      this.logError(MOCK_TAG, '读取 vyx canvasId 失败', error);
    }
    this.vyxFilePath = path;
    await this.updateCurrentModeData();
  }
}
