import { failureText } from '@/common/failure-text';
import { operationOf } from '../../contract/device-api';
import { workingStages } from '../../contract/job-stages';
import type { ProcessingTaskRecord } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';
import type { DeliveringExt } from '../delivery/delivering-ext';
import { isRefusal } from '../delivery/job-requests';
import { dropCancel, isStillCancelled, keepCancel } from './kept-cancel';
import { BaseProcessManager } from './process-manager';
import { tellUnseenEnd } from './unseen-end';

/** The jobs of a machine that has one at a time, and gets it by its `delivery`. */
export class DeliveryProcessManager<E extends DeliveringExt> extends BaseProcessManager<E> {
  /** Fails when the machine has the job already and does not give it up; the page then goes on showing it. */
  override async cancelUpload(): Promise<void> {
    await super.cancelUpload();
    this.setIsLocalTask(false, 'cancelUploadGCode');
    this.updateState({ uploadProgress: 0, lastError: null });
  }

  override doPauseProcess(): Promise<unknown> {
    return this.ext.delivery.pause();
  }
  override doCancelProcess(): Promise<unknown> {
    return this.ext.delivery.cancel();
  }
  override async doCancelUpload(): Promise<void> {
    const { delivery } = this.ext;
    // A machine that still gets its program has no job of before.
    if (!delivery.mayHaveUpload && !this.uploadInFlight) await this.ownJobFound;
    await delivery.cancelUpload();
  }

  /** The jobs before this one are over: the machine takes none while it has another. */
  override async startUploadingTask(
    task: Parameters<BaseProcessManager['startUploadingTask']>[0],
  ): Promise<void> {
    await super.startUploadingTask(task);
    const store = BaseProcessManager.getTaskStore();
    changeTasksQuietly(async () => {
      for (const { snCode, taskId } of await store.getAll()) {
        if (snCode === task.snCode && taskId !== task.taskId) await store.delete(taskId);
      }
    });
  }

  protected override takeUpJob(job: ProcessingTaskRecord): void {
    const { delivery } = this.ext;
    delivery.takeUp(job.taskId);
    isStillCancelled(job, () => this.readWorkedMs()).then(
      (isCancelled) => isCancelled && delivery.refuse(job.taskId),
      (error) => this.logger.warn('nobody knows whether the cancelled run goes on', failureText(error)),
    );
  }
  /** How long the job has run, without its pauses. NaN when the machine does not tell. */
  protected async readWorkedMs(): Promise<number> {
    const progress = await operationOf(this.ext.apis, 'processing')?.<{ time?: unknown } | undefined>();
    return Number(progress?.time ?? Number.NaN) * 1000;
  }

  override async cancel(taskId?: string): Promise<unknown> {
    const { activeTaskId, clock, state } = this;
    const store = BaseProcessManager.getTaskStore();
    const isKept = activeTaskId !== undefined && state.isLocalTask && workingStages.includes(state.stage);
    if (isKept) keepCancel(store, activeTaskId, clock.elapsedMs);
    try {
      return await super.cancel(taskId);
    } catch (error) {
      // The user knows that it goes on.
      if (isKept && isRefusal(error)) dropCancel(store, activeTaskId);
      throw error;
    }
  }

  protected override checkUnseenEnd(job: ProcessingTaskRecord): void {
    const store = BaseProcessManager.getTaskStore();
    tellUnseenEnd(this.ext, job, store, () => this.canJobGoOn()).catch((error) =>
      this.logger.error('tellUnseenEnd', error),
    );
  }
  /** The machine keeps the job that it does not work on, and the user is asked what becomes of it. */
  protected canJobGoOn(): boolean {
    return false;
  }

  override forget(): void {
    this.ext.delivery.forget();
    this.ext.programs.forget();
  }

  protected override get reportedTaskId(): string {
    return this.ext.delivery.taskAtWork || super.reportedTaskId;
  }
}
