import { failureText } from '@/common/failure-text';
import { isSameData } from '@/common/plain-data';
import { hasPassed, singleFlight } from '@/common/timing';
import { isValueOf } from '@/common/value-set';
import type { DeviceInfo } from '../../contract/device-info';
import { endStages, unrelatedStages, waitingStages, workingStages } from '../../contract/job-stages';
import type { MachineJob } from '../../contract/machine-job';
import { MachineState } from '../../contract/machine-state';
import type { OrderKind } from '../../contract/orders';
import type { ProcessManager } from '../../contract/processing-services';
import type { ProcessingStateSnapshot } from '../../contract/processing-state';
import type { ProcessingTaskRecord } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { mapProcessingState } from '../../core/job/processing-state';
import { askState } from '../delivery/ask-state';
import { readMachineTask } from '../delivery/machine-task';
import { MachineSilence } from './machine-silence';
import { ProcessState } from './process-state';

const RESYNC_RETRY_MS = 5000;

/**
 * The jobs of one machine, an extension's `job`: it follows them by what the machine reports, finds them again
 * after a lost connection or a new start of the app, and carries out the user's commands. A model derives its own
 * and fills the hooks.
 */
export class BaseProcessManager<E extends DeviceExtBase = DeviceExtBase>
  extends ProcessState<E>
  implements ProcessManager
{
  private resyncArmed = false;
  private resyncFailedAt = 0;
  private readonly silence: MachineSilence;
  /**
   * Settles when it is known whether the machine works on a job that this app has started earlier. Undefined before the
   * machine is asked.
   */
  protected ownJobFound?: Promise<unknown>;
  /** The machine has not told which task it works on, or the phone not which tasks are this app's. */
  protected isTaskUntold = false;

  constructor(ext: E, tag = '[加工状态机]') {
    super(ext, tag);
    this.silence = new MachineSilence(ext, () => this.askState());
    ext.on('UPDATE_DEVICE_INFO', this.handleDeviceInfoUpdate, this);
    ext.on('connected', this.findOwnJob, this);
    this.handleDeviceInfoUpdate(ext.deviceInfo);
  }

  override destroy(): void {
    super.destroy();
    this.ext.off('UPDATE_DEVICE_INFO', this.handleDeviceInfoUpdate, this);
    this.ext.off('connected', this.findOwnJob, this);
  }

  // What a model fills.

  async doStartProcess(_taskId?: string): Promise<unknown> {
    return this.doContinueProcess();
  }
  async doPauseProcess(_taskId?: string): Promise<unknown> {
    return this.refuse('doPauseProcess');
  }
  async doContinueProcess(): Promise<unknown> {
    return this.logger.log('doContinueProcess not implemented, skip');
  }
  async doCancelProcess(_taskId?: string): Promise<unknown> {
    return this.refuse('doCancelProcess');
  }
  async doCancelUpload(): Promise<unknown> {
    return this.refuse('doCancelUpload');
  }
  /** The orders that a cancel withdraws. With a queue, the task that is being sent may be another one than the cancelled. */
  protected ordersOf(_taskId?: string): OrderKind[] {
    return ['job', 'frame'];
  }
  /** A command that the model doesn't have must fail, not report success. */
  private refuse(command: string): never {
    throw new Error(`${command}: the machine brings no such command`);
  }
  /** Seconds. */
  async doEstimatedTime(_gcodePath?: string): Promise<number> {
    return this.state.estimatedTimeSec ?? 0;
  }
  /** Called when the last job of this app may have ended while the machine was not connected. */
  protected checkUnseenEnd(_job: ProcessingTaskRecord): void {}
  /** Called when the machine has a job that this app has sent, perhaps before its last start. */
  protected takeUpJob(_job: ProcessingTaskRecord): void {}
  /** Asks the machine itself for its state, or fails: the cloud's record of it may be old. */
  protected askState(): Promise<unknown> {
    return askState(this.ext);
  }
  /** Whether what the device reports belongs to the job of this app. */
  shouldApplyDeviceStatus(_info: DeviceInfo): boolean {
    return true;
  }

  // What the machine reports.

  handleDeviceInfoUpdate(info: DeviceInfo): void {
    const { connected = this.ext.deviceInfo.connected, currentStatus } = info;
    const { stage } = this.state;
    const told = mapProcessingState(this.ext, currentStatus);
    if (connected === false) this.armResync();
    const isStuck = connected && stage === 'DISCONNECT' && this.resyncArmed;
    if (isStuck && hasPassed(RESYNC_RETRY_MS, this.resyncFailedAt)) void this.resyncStateAfterReconnect();

    const report = { isConnected: Boolean(connected), rawStatus: currentStatus ?? '' };
    if (told !== undefined && told === stage) {
      const { isConnected, rawStatus, taskId } = this.state;
      const news = { ...report, taskId: this.taskToShow(stage) };
      if (!isSameData(news, { isConnected, rawStatus, taskId })) this.updateState(news);
      // Another phone has replaced the job that waits. The machine's button would start that one, so the user has to be told.
      if (stage === 'BEFORE_START' && this.isLocalTask && this.isAtAnotherTask && !this.isUploading) {
        this.applyProcessingStatus('CANCEL_PROCESS', report);
        this.applyProcessingStatus(stage, report);
        this.findOwnJob();
      }
      return;
    }
    const isStage = isValueOf(MachineState, told);
    if (isStage && this.shouldApplyDeviceStatus(info)) this.applyProcessingStatus(told, report);
    // The machine is connected again, and works on the job of another phone.
    else if (isStage && connected && stage === 'DISCONNECT') this.applyProcessingStatus('IDLE', report);
    else this.updateState(report);
  }

  /** Another phone's waiting job must not be shown by the name of the job before, which may be this app's. */
  private taskToShow(stage: MachineState): string {
    const isOthers = !this.hasQueue && !this.isLocalTask && !this.isUploading;
    return (isOthers && waitingStages.includes(stage) && this.reportedTaskId) || this.known.taskId;
  }

  applyProcessingStatus(stage: MachineState, report: Partial<ProcessingStateSnapshot> = {}): void {
    const taskId = this.taskToShow(stage);
    const patch: Partial<ProcessingStateSnapshot> = { rawStatus: stage, taskId, ...report, stage };
    const isNewWork =
      (workingStages.includes(stage) && !workingStages.includes(this.state.stage)) ||
      // The printer has come to the next print of its queue. On other machines this may be a frame, which has no task.
      (this.hasQueue && stage === 'BEFORE_START');
    if (workingStages.includes(stage)) {
      this.startElapsedTimer();
      patch.uploadProgress = 100;
    } else if (!unrelatedStages.includes(stage)) this.stopElapsedTimer();

    if (endStages.includes(stage)) this.isJobOver = true;
    else if (waitingStages.includes(stage) && this.isJobOver) {
      this.isJobOver = false;
      this.clock.reset();
      patch.elapsedTimeMs = 0;
    }
    switch (stage) {
      case 'FINISH_PROCESS':
        this.setIsLocalTask(false, stage);
        this.ext.minimizedProcessManager?.restore();
        break;
      case 'CANCEL_PROCESS':
        patch.uploadProgress = 0;
        if (this.isUploading) this.logger.log('CANCEL_PROCESS during upload: keep _isLocalTask');
        else this.setIsLocalTask(false, stage);
        break;
      case 'DISCONNECT':
        patch.isConnected = false;
        this.armResync();
        this.setIsLocalTask(false, stage);
        break;
      case 'IDLE':
        patch.uploadProgress = 0;
        // Until the machine told its state after it was connected again, it was assumed to work on this app's job.
        if (this.state.stage === 'DISCONNECT' && !this.isUploading) this.setIsLocalTask(false, stage);
        break;
    }
    this.updateState(patch);
    // Looks for the job here because the machine may not have told its state yet when it connected.
    if (isNewWork && !this.isUploading && (!this.isLocalTask || this.isAtAnotherTask)) this.findOwnJob();
  }

  private armResync(): void {
    this.resyncArmed = true;
    this.resyncFailedAt = 0;
  }

  /** For a machine that is connected again but has not told its state. */
  private readonly resyncStateAfterReconnect = singleFlight(async () => {
    const reason = 'connected but stage stuck at DISCONNECT';
    this.logger.log('resyncStateAfterReconnect', { reason });
    try {
      await this.ext.initDeviceInfo();
      this.resyncArmed = false;
    } catch (error) {
      this.resyncFailedAt = Date.now();
      this.logger.warn('resyncStateAfterReconnect failed', error, { retryAfterMs: RESYNC_RETRY_MS });
    }
  });

  // A job that this app has started earlier.

  /** The task that the machine works on. If it doesn't answer, that is the last one that it has reported. */
  async fetchDeviceTaskId(): Promise<string> {
    const { activeTaskId, ext } = this;
    const told = await readMachineTask(ext, this.logger);
    this.isTaskUntold = told === undefined;
    const taskId = told ?? this.reportedTaskId;
    // If an upload has begun meanwhile, the answer is older than the new task.
    if (taskId && !this.isUploading && this.activeTaskId === activeTaskId) this.known.taskId = taskId;
    return taskId;
  }

  protected get reportedTaskId(): string {
    return String(this.ext.deviceInfo.taskId ?? '');
  }

  /** Looks for a job of this app on the machine, which has to be connected to tell whether it still works on it. */
  private findOwnJob(): void {
    const { snCode } = this.ext.deviceInfo;
    if (!snCode) return;
    this.ownJobFound = this.resumeLocalTask(snCode).catch((error) =>
      this.logger.error('resumeLocalTask', error),
    );
  }

  /** Takes a task of the machine up again when the machine still works on it. */
  async resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | undefined> {
    const { activeTaskId } = this;
    const known = await changeTasks(() => BaseProcessManager.getTaskStore().getAll()).catch(() => undefined);
    const deviceTaskId = await this.fetchDeviceTaskId();
    if (!known && deviceTaskId) this.isTaskUntold = true;
    const records = known ?? [];
    const own = records.filter((record) => record.snCode === snCode);
    // A machine with a queue works on an older task than the newest.
    const latest =
      own.find(({ taskId }) => taskId === deviceTaskId) ??
      own.sort((one, other) => other.createdAt - one.createdAt)[0];
    this.logger.log('resumeLocalTask', { snCode, deviceTaskId, latest });
    // The machine doesn't know a job yet that is still being sent, and the records may be older than that job.
    const isOutdated = () => this.isUploading || this.activeTaskId !== activeTaskId;
    if (!isOutdated() && this.state.stage === 'DISCONNECT') await this.resyncStateAfterReconnect();
    // Meanwhile a printer may have reported the next print of its queue.
    if (isOutdated()) return this.getProcessingState();

    const { stage } = this.state;
    const refuse = (reason: string) => {
      this.setIsLocalTask(false, `resumeLocalTask:${reason}`);
      this.updateState({});
      return undefined;
    };
    if (!latest) return refuse('no db task matched by snCode');
    if (latest.stage === 'CANCEL_PROCESS' || latest.stage === 'FINISH_PROCESS') {
      return refuse('latest db task is terminal');
    }
    this.checkUnseenEnd(latest);
    if (!deviceTaskId || deviceTaskId !== latest.taskId) return refuse('deviceTaskId mismatch');
    if (stage === 'IDLE' || stage === 'CANCEL_PROCESS') return refuse('device stage is idle or canceled');

    const { taskId, elapsedTimeMs, estimatedTimeSec, updatedAt } = latest;
    this.setIsLocalTask(true, 'resumeLocalTask:matched latest db task');
    this.activeTaskId = taskId;
    this.takeUpJob(latest);
    this.isJobOver = false;
    // If the machine worked at the time of the record and works now, it has also worked in between.
    this.clock.takeUp(elapsedTimeMs, workingStages.includes(latest.stage) ? updatedAt : undefined);
    this.updateState({ taskId, elapsedTimeMs: this.clock.elapsedMs, estimatedTimeSec });
    return this.getProcessingState();
  }

  get isMachineSilent(): MachineJob['isMachineSilent'] {
    return this.silence.isSilent;
  }

  // Commands. Each first withdraws the orders that it contradicts, so that callers need not do it.

  /** Starts the task that waits, or goes on with a paused one. */
  start(taskId?: string): Promise<unknown> {
    return this.runCommand('startProcess', () => this.doStartProcess(taskId));
  }

  pause(taskId?: string): Promise<unknown> {
    return this.runCommand('pauseProcessing', () =>
      this.silence.listenToHalt(() => this.doPauseProcess(taskId)),
    );
  }

  cancel(taskId?: string): Promise<unknown> {
    this.ext.orders.withdraw(...this.ordersOf(taskId));
    return this.runCommand('cancelProcessing', () =>
      this.silence.listenToHalt(() => this.doCancelProcess(taskId)),
    );
  }

  /** Ends the last upload of this app alone. */
  cancelUpload(): Promise<unknown> {
    this.ext.orders.withdraw('job');
    return this.runCommand('cancelUploadGCode', () => this.doCancelUpload());
  }

  // The same as the native screens call them.

  pauseProcessing(taskId?: string): Promise<unknown> {
    return this.pause(taskId);
  }
  continueProcess(): Promise<unknown> {
    return this.runCommand('continueProcess', () => this.doContinueProcess());
  }
  cancelProcessing(taskId?: string): Promise<unknown> {
    return this.cancel(taskId);
  }
  cancelUploadGCode(): Promise<unknown> {
    return this.cancelUpload();
  }

  abandon(): void {
    this.ext.orders.withdraw('job');
  }

  forget(): void {
    this.ext.orders.withdraw('job', 'frame');
  }

  /** Fails as the command does, and leaves the failure's text in the state until the next command. */
  protected async runCommand<T>(name: string, command: () => Promise<T>): Promise<T> {
    // The machine may report what it does before it answers. The native screens would then show the old failure with it.
    this.clearError();
    try {
      const result = await this.silence.listen(command);
      // Meanwhile another command may have failed, such as a pause that this cancel has ended.
      this.clearError();
      return result;
    } catch (error) {
      this.updateState({ lastError: `[ProcessManager] ${name} failed: ${failureText(error)}` });
      throw error;
    }
  }

  protected clearError(): void {
    if (this.state.lastError) this.updateState({ lastError: null });
  }

  async getEstimatedTime(gcodePath?: string): Promise<number> {
    const estimatedTimeSec = await this.doEstimatedTime(gcodePath);
    this.updateState({ estimatedTimeSec, lastError: null });
    return estimatedTimeSec;
  }
}
