import { failureText } from '@/common/failure-text';
import { hearWhatWaits } from '@/common/sleep-watch';
import { begunStages, endStages, jobStages, workingStages } from '../../contract/job-stages';
import type { MachineState } from '../../contract/machine-state';
import type { ProcessingStateSnapshot } from '../../contract/processing-state';
import type { ProcessingTaskRecord } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { UnansweredError } from '../../core/errors/order-failures';
import type { DeliveringExt } from '../delivery/delivering-ext';
import { isSameJob, type JobMark } from '../job/prepared-job';
import { JOB_FILES } from '../job/prepared-jobs';
import { isStillCancelled, keepCancel, readWorkedMs } from './kept-cancel';
import { OwnPause } from './own-pause';
import { BaseProcessManager } from './process-manager';
import { dropOthers } from './task-journal';
import { tellUnseenEnd } from './unseen-end';

/** The jobs of a machine that has one at a time, and gets it by its `delivery`. */
export class DeliveryProcessManager<E extends DeliveringExt> extends BaseProcessManager<E> {
  protected readonly ownPause = new OwnPause(this.ext);
  /** The user has cancelled the job since the machine last worked. */
  private isCancelled = false;
  /** The estimate of a job that was prepared while another one was running. */
  private nextEstimate?: { job: JobMark; seconds: number };
  /** When the design was made whose estimate the state has. */
  private timedDesign?: number;

  /** The names of a job's files, the program first. */
  protected get jobFiles(): readonly string[] {
    return JOB_FILES;
  }

  /** Fails when the machine already has the job and doesn't give it up. The page then still shows the job. */
  override async cancelUpload(): Promise<void> {
    const { activeTaskId: cancelled } = this;
    await super.cancelUpload();
    // Meanwhile the user may have sent the next job.
    if (cancelled && this.activeTaskId && this.activeTaskId !== cancelled) return;
    this.setIsLocalTask(false, 'cancelUploadGCode');
    this.updateState({ uploadProgress: 0, lastError: null });
  }

  override doPauseProcess(): Promise<unknown> {
    return this.ownPause.hold(() => this.ext.delivery.pause());
  }
  override async doCancelProcess(): Promise<void> {
    await this.ext.delivery.cancel();
    this.isCancelled = true;
  }
  override async doCancelUpload(): Promise<void> {
    const { delivery, deviceInfo } = this.ext;
    // While the machine is still getting its program, it has no earlier job of this app.
    if (!delivery.jobs.mayBeThere && !this.uploadInFlight) {
      if (!this.ownJobFound && !this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
      await this.ownJobFound;
      const mayHaveOwn = () =>
        this.isTaskUntold && !delivery.jobs.mayBeThere && !endStages.includes(this.state.stage);
      if (mayHaveOwn()) await this.resumeLocalTask(deviceInfo.snCode ?? '');
      if (mayHaveOwn()) throw new UnansweredError('the question for its task');
    }
    await delivery.cancelUpload();
    this.isCancelled = true;
  }

  /** Nobody here knows how long another phone's job takes. The estimate is kept, as this phone's next job may be timed. */
  override getProcessingState(): ProcessingStateSnapshot {
    const state = super.getProcessingState();
    const isOthers = state.isProcessing && !state.isLocalTask;
    return isOthers ? { ...state, estimatedTimeSec: null } : state;
  }

  /** While a job is running the user may prepare the next one, whose estimate is not that of the running job. */
  override async getEstimatedTime(gcodePath?: string): Promise<number> {
    const { programs } = this.ext;
    const { prepared } = programs;
    const seconds = await this.doEstimatedTime(gcodePath);
    // After a new start of the app, `prepared` is only looked up by the estimate.
    const { design } = prepared ?? programs.prepared ?? {};
    const sent: JobMark = programs.sent ?? {};
    // The native side may have written the next program in the place of the one that runs.
    const written = sent.written && (await programs.stampOf(this.jobFiles[0]!));
    const job = { design, written };
    const { isProcessing, estimatedTimeSec } = this.state;
    const hasTimedJob =
      this.isLocalTask && (this.uploadInFlight || isProcessing) && Number(estimatedTimeSec) > 0;
    const isOfNext = hasTimedJob && !isSameJob(job, sent);
    this.nextEstimate = isOfNext ? { job, seconds } : undefined;
    if (!isOfNext) this.timedDesign = design?.madeAt;
    this.updateState({ lastError: null, ...(!isOfNext && { estimatedTimeSec: seconds }) });
    return seconds;
  }

  override resetLifecycleState(): void {
    super.resetLifecycleState();
    const { nextEstimate, timedDesign } = this;
    const sent: JobMark = this.ext.programs.sent ?? {};
    const { design } = sent;
    // The user may have repeated the last job instead of sending the prepared one.
    if (nextEstimate && isSameJob(nextEstimate.job, sent)) {
      this.known.estimatedTimeSec = nextEstimate.seconds;
      this.timedDesign = design?.madeAt;
    } else if (timedDesign && design?.madeAt && design.madeAt !== timedDesign) {
      // Nobody has asked yet how long this job takes. The time of the job before would be shown for it.
      this.known.estimatedTimeSec = null;
    }
  }

  override async startUploadingTask(
    task: Parameters<BaseProcessManager['startUploadingTask']>[0],
  ): Promise<void> {
    await super.startUploadingTask(task);
    dropOthers(BaseProcessManager.getTaskStore(), task);
  }

  protected override get isAtAnotherTask(): boolean {
    return !this.ext.delivery.jobs.mayBeThere;
  }
  /** Also between the file and its order: meanwhile the machine may begin and end a frame that it was sent before. */
  override get isUploading(): boolean {
    if (super.isUploading || !this.isLocalTask) return super.isUploading;
    const { delivery, orders } = this.ext;
    return orders.isOpen && delivery.jobs.taskId !== this.activeTaskId;
  }

  protected override takeUpJob(job: ProcessingTaskRecord): void {
    const { delivery } = this.ext;
    delivery.takeUp(job.taskId);
    isStillCancelled(job, () => this.readWorkedMs()).then(
      (isCancelled) => isCancelled && delivery.stopWhenSeen(job.taskId),
      (error) => this.logger.warn('nobody knows whether the cancelled run goes on', failureText(error)),
    );
  }
  protected override readWorkedMs(): Promise<number> {
    return readWorkedMs(this.ext.apis);
  }

  override async resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | undefined> {
    const found = await super.resumeLocalTask(snCode);
    if (begunStages.includes(this.state.stage)) await this.takeMachineTime();
    return found && this.getProcessingState();
  }

  override cancel(taskId?: string): Promise<unknown> {
    const cancel = () => super.cancel(taskId);
    return keepCancel(BaseProcessManager.getTaskStore(), this.activeTaskId, cancel, this.ext);
  }

  override applyProcessingStatus(stage: MachineState, report?: Partial<ProcessingStateSnapshot>): void {
    const wasAtOwnJob = this.isLocalTask && begunStages.includes(this.state.stage);
    super.applyProcessingStatus(stage, report);
    // The job may have been paused or continued at any time while the phone slept, so the machine is asked for its time. It
    // tells none for a job that has ended.
    void hearWhatWaits()?.then(() => {
      if (begunStages.includes(this.state.stage)) void this.takeMachineTime();
    });
    // The cancelled job may go on after all, unseen if the machine is disconnected.
    if (workingStages.includes(stage) || stage === 'DISCONNECT') this.isCancelled = false;
    if (wasAtOwnJob && stage === 'IDLE')
      this.checkUnreportedEnd().catch((error) => this.logger.error('checkUnreportedEnd', error));
  }

  /**
   * Called when a working machine is suddenly idle. The cloud may have lost the report of the end, or kept the link while
   * the machine was without power for a moment.
   */
  private async checkUnreportedEnd(): Promise<void> {
    const { activeTaskId = '' } = this;
    const job = await changeTasks(() => BaseProcessManager.getTaskStore().get(activeTaskId));
    if (job) this.checkUnseenEnd(job);
  }

  protected override checkUnseenEnd(job: ProcessingTaskRecord): void {
    const store = BaseProcessManager.getTaskStore();
    tellUnseenEnd(this.ext, job, store, {
      ask: () => this.askState(),
      isToldOtherwise: () => this.isCancelled || this.canJobGoOn(),
      isAtOthers: () => !this.isLocalTask && jobStages.includes(this.state.stage),
    }).catch((error) => this.logger.error('tellUnseenEnd', error));
  }
  /** Whether the machine keeps an interrupted job, and the user is asked what becomes of it. */
  protected canJobGoOn(): boolean {
    return false;
  }

  get isWaiting(): boolean {
    return this.ext.delivery.isJobWaiting;
  }
  get isWorking(): boolean {
    return this.ext.delivery.isJobWorking;
  }

  whenRestOver(): Promise<unknown> | undefined {
    return this.ext.delivery.whenRestOver();
  }

  override forget(): void {
    this.ext.delivery.forget();
    this.ext.programs.forget();
  }

  protected override get reportedTaskId(): string {
    return this.ext.delivery.taskAtWork || super.reportedTaskId;
  }
}
