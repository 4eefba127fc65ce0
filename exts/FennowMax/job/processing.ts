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
  /** A frame ends where the head stands now. */
  override async parseData(request: ParseRequest): Promise<void> {
    const { ext } = this;
    if (!request.isWalkBorder) ext.focus.noteDesign();
    // While the machine is at work, its reports belong to what it was sent.
    if (!ext.isInProcessing) ext.work.isWalkBorder = request.isWalkBorder;
    try {
      // With one lost answer the head would end elsewhere, and the material be measured there.
      const headPosition = await askUntilTold(() => ext.apis!.getHeadPosition!<FennowInfo['headPosition']>());
      ext.updateDeviceInfo({ headPosition });
    } catch (error) {
      this.logger.error('getHeadPosition', failureText(error));
    }
    await super.parseData(request);
  }

  /** The head of an earlier job would be judged by the steps of the design that was read last. */
  override async copyProcessSource(taskId?: string): Promise<string | undefined> {
    const copied = await super.copyProcessSource(taskId);
    if (taskId && copied) this.ext.steps.initProcessTask();
    return copied;
  }

  /** What the machine is at. When it does not tell, what was known stays. */
  async onActive(): Promise<void> {
    await this.readState().catch((error) => this.logger.error('=> onActive error: ', failureText(error)));
  }

  /** The machine's record of itself does not say it. */
  async readState(): Promise<void> {
    const { ext } = this;
    const { answer, renew } = await hearWhileAsking(ext, async () => ({
      ...(await ext.work.askState()),
      taskId: await answerByEveryRoad<string | undefined>(ext, 'getTaskId'),
    }));
    const { currentStatus: status } = answer;
    // A job that was sent meanwhile keeps its task.
    const { currentStatus, isFrame, taskId } = renew(answer);
    // Its reports have told the rest as well.
    if (currentStatus !== status) return;
    // At rest and at a frame the machine still tells its last one.
    ext.work.noteTask(jobStages.includes(status ?? '') && !isFrame ? taskId : '');
    // The state first: a job whose task alone is gone would pass for another one.
    ext.work.updateCurrentStatus(status);
    ext.updateDeviceInfo({ taskId });
  }

  /** The host's list of jobs. Where it keeps none, nothing is known and nothing is done. */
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
