import { failureText } from '@/common/failure-text';
import { askUntilTold } from '@/common/timing';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { TaskListManager } from '@/ext-framework/contract/processing-services';
import { hearWhileAsking } from '@/ext-framework/core/reports/ask-together';
import type { ParseRequest } from '@/ext-framework/processing/controller/job-preparation';
import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { FennowInfo } from '../device/fennow-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import type { ProcessTaskEntry } from './process-tasks';

interface TaskValues {
  getValueByTaskId(taskId: string, key: string): unknown;
}

export class FennowMaxProcessing extends ProcessController<FennowMaxExt> {
  /** Reads where the head stands, as a frame ends there. */
  override async parseData(request: ParseRequest): Promise<void> {
    const { ext } = this;
    if (!request.isWalkBorder) ext.focus.noteDesign();
    // While the machine is at work, its reports still belong to what it was sent before.
    if (!ext.isInProcessing) ext.work.isWalkBorder = request.isWalkBorder;
    try {
      // Asked until it answers. With an old position the head would end elsewhere, and the material be measured there.
      const headPosition = await askUntilTold(() => ext.apis!.getHeadPosition!<FennowInfo['headPosition']>());
      ext.updateDeviceInfo({ headPosition });
    } catch (error) {
      this.logger.error('getHeadPosition', failureText(error));
    }
    await super.parseData(request);
  }

  /** The steps of the last design are dropped, as they would decide about the head for the repeated job. */
  override async copyProcessSource(taskId?: string): Promise<string | undefined> {
    const copied = await super.copyProcessSource(taskId);
    if (taskId && copied) this.ext.steps.initProcessTask();
    return copied;
  }

  /** Reads the machine's state. If it doesn't answer, the known state stays. */
  async onActive(): Promise<void> {
    await this.readState().catch((error) => this.logger.error('=> onActive error: ', failureText(error)));
  }

  /** Asks for the state separately, as the machine's own information doesn't contain it. */
  async readState(): Promise<void> {
    const { ext } = this;
    const { answer, renew } = await hearWhileAsking(ext, async () => ({
      ...(await ext.work.askState()),
      taskId: await answerByEveryRoad<string | undefined>(ext, 'getTaskId'),
    }));
    const { currentStatus: status } = answer;
    // If a job was sent meanwhile, its task stays.
    const { currentStatus, isFrame, taskId } = renew(answer);
    // A report has brought a newer state meanwhile, and the rest with it.
    if (currentStatus !== status) return;
    // While it is idle or frames, the machine still names its last task.
    const isJob = jobStages.includes(status ?? '') && !isFrame;
    if (!isJob) ext.work.formerTaskId = taskId;
    ext.work.noteTask(isJob ? taskId : '');
    // The state comes first: if only the task were gone, the job would pass for another one.
    ext.work.updateCurrentStatus(status);
    ext.updateDeviceInfo({ taskId });
  }

  /** The host's list of jobs. A host without one knows no jobs, and ignores changes. */
  override get taskListManager() {
    const host = super.taskListManager as Partial<TaskListManager & TaskValues>;
    return {
      getTaskById: async (taskId: string) => host.getTaskById?.(taskId),
      getValueByTaskId: async (taskId: string, key: string) => host.getValueByTaskId?.(taskId, key),
      moveTaskToHistory: async (taskId: string) => host.moveTaskToHistory?.(taskId),
      updateProcessInfo: (info: Parameters<TaskListManager['updateProcessInfo']>[0]) =>
        host.updateProcessInfo?.(info),
    };
  }

  get taskList(): ProcessTaskEntry[] {
    return this.ext.page.processing.taskList;
  }
  get taskIndex(): number {
    return this.ext.page.processing.processTaskId;
  }
  get isTaskAllDone(): boolean {
    return this.taskList.every(({ isDone }) => isDone);
  }
  updateTaskIndex(index: number): void {
    this.ext.againProcess = false;
    this.ext.updateReactiveData('processing.processTaskId', index);
  }
}
