import { singleFlight } from '@/common/timing';
import { endStages } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { watchForUnseenEnd } from '@/ext-framework/processing/process-manager/unseen-end';
import { type Command, PrintJob } from '../../printer-core/print-job';
import { JobControl } from '../job/job-control';
import type { PrintingPrinter } from '../queue/printing-parts';
import { askPrintingTaskId } from '../queue/queue-calls';
import { terminalTaskStatuses } from '../queue/task-status';
import type { UvInfo } from '../uv-info';
import { endHeadProtectPending } from './head-protect-pending';
import { claimPreparedJob, disownPreparedJob } from './prepared-for';
import { estimateOf, PrintStart, readStartRequest } from './print-start';
import type { StartTaskResult } from './start-refusal';
import { TaskLedger } from './task-ledger';

const ESTIMATE = '[PV220 estimate debug]';

/** This app's print as the native screens start, follow and command it, beside those of other phones. */
export class ProcessManager extends PrintJob<PrintingPrinter> {
  readonly ledger: TaskLedger;
  readonly tasks: JobControl;
  protected readonly noTask = {
    start: 'continueProcess: no processing task',
    pause: 'pauseProcessing: no processing task',
    cancel: 'cancelProcessing: no processing task',
  };
  private readonly print: PrintStart;
  private readonly stopWatching: () => void;

  constructor(ext: PrintingPrinter) {
    super(ext, '[PV220 加工状态机]');
    this.ledger = new TaskLedger(ext, this.logger);
    this.tasks = new JobControl(ext, this.logger, this.lastWord);
    this.print = new PrintStart(ext, this.logger);
    this.stopWatching = watchForUnseenEnd(ext, () => this.shouldApplyDeviceStatus(ext.deviceInfo), {
      isToldOtherwise: () => ext.taskQueue.isResumeOffered(),
      reportsEnds: true,
      isAtOthers: () => ext.isMoving,
    });
    this.onStepChange((stage, { taskId }) => {
      if (!terminalTaskStatuses.includes(stage)) return;
      this.ledger.remove(this.activeTaskId ?? taskId);
      endHeadProtectPending(ext, 'taskTerminal');
    });
  }

  override destroy(): void {
    this.stopWatching();
    super.destroy();
  }

  override forget(): void {
    super.forget();
    disownPreparedJob();
  }

  // Whose task it is.

  registerLocalTaskId(taskId: string): void {
    this.ledger.add(taskId);
  }

  hasTask(taskId: string): boolean {
    const { taskQueue } = this.ext;
    // The printer tells what it prints, also while it doesn't tell its queue.
    const isPrinted = taskQueue.reportedTask?.id === taskId;
    return isPrinted || this.isOwnTask(taskId) || Boolean(taskQueue.findKnownTask(taskId));
  }

  isOwnTask(taskId: string): boolean {
    return taskId === this.activeTaskId || this.ledger.has(taskId);
  }

  /** Reports about the tasks of other phones leave the stage as it is. */
  override shouldApplyDeviceStatus({ currentStatus, taskId }: UvInfo): boolean {
    if (currentStatus === 'IDLE' || currentStatus === 'DISCONNECT') return true;
    const { taskQueue, endedTaskId } = this.ext;
    const processing = taskQueue.getProcessingTask()?.id;
    // A task that has ended stays in the queue until that is read again.
    const isOver = processing === endedTaskId;
    const next = taskQueue.deviceProTasks.find(({ id }) => id !== endedTaskId)?.id;
    let ids = isOver ? [taskId, next] : [processing, taskId];
    // When the printer reports the end of a task, it may already work on the next one. This app may have cleared
    // the id of the ended one already (`updateDeviceInfo`).
    if (terminalTaskStatuses.includes(currentStatus ?? '')) ids = [taskId || endedTaskId, processing];
    const reported = String(ids.find(Boolean) ?? this.ext.deviceInfo.taskId ?? '');
    if (!reported) return Boolean(this.activeTaskId) && this.isLocalTask;
    if (this.isOwnTask(reported)) return true;
    this.ledger.logForeign(reported, { currentStatus, activeTaskId: this.activeTaskId });
    return false;
  }

  /**
   * Adds the task that the report is about. The printer begins with the next print before the app follows that one, and a
   * cancel names the task that is shown.
   */
  override applyProcessingStatus(stage: MachineState, report?: Partial<ProcessingStateSnapshot>): void {
    const { taskId } = this.ext.deviceInfo;
    // Not when idle: between two prints the printer rests for a moment, and the next one would pass for ended.
    const isNamed = stage !== 'IDLE' && taskId && this.isOwnTask(taskId);
    const named = { ...(isNamed && { taskId }), ...report };
    const { activeTaskId: followed } = this;
    // A print that was cancelled during a rest may end when the app already follows the next one, which must not pass for
    // ended.
    const isFormer =
      followed && named.taskId && named.taskId !== followed && terminalTaskStatuses.includes(stage);
    if (isFormer) this.activeTaskId = named.taskId;
    super.applyProcessingStatus(stage, named);
    if (isFormer) this.activeTaskId = followed;
  }

  /**
   * Shows the end of the followed task. The printer already works on the next one, and reports nothing that would show it.
   */
  endTask(stage: MachineState): void {
    if (endStages.includes(this.state.stage)) return;
    this.applyProcessingStatus(stage, { taskId: this.resolveTaskId() });
  }

  override resolveTaskId(taskId?: string): string {
    return taskId || this.activeTaskId || this.state.taskId || '';
  }

  override async fetchDeviceTaskId(): Promise<string> {
    const known = this.ext.taskQueue.currentTask?.id || this.resolveTaskId();
    return known || this.probeProcessingTaskId();
  }

  private readonly probeProcessingTaskId = singleFlight(() => askPrintingTaskId(this.ext, this.logger));

  override async resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | undefined> {
    const found = await super.resumeLocalTask(snCode);
    if (found) void this.takeMachineTime();
    return found;
  }

  /** The printer answers with a report of what it does. */
  protected override askState(): Promise<unknown> {
    return answerByEveryRoad(this.ext, 'syncDeviceState');
  }

  // The print.

  async startTask(params?: unknown, options?: unknown): Promise<StartTaskResult> {
    const request = readStartRequest(params, options);
    this.logger.log('[PV220_PROCESS_PRECHECK]', 'startTask.enter', request);
    this.updateState({ lastError: null });
    return request.headTempAction === 'heat' ? this.print.heat() : this.noteSent(this.print.run(request));
  }

  /** If a start is refused while the print before it is still being sent, that one stays the last upload. */
  protected override async noteSent<R extends { taskId: string | null } | null>(sending: Promise<R>) {
    const { lastSent = '' } = this;
    const result = await super.noteSent(sending);
    if (!this.lastSent && this.ext.taskQueue.isRipSourceTransferring(lastSent)) this.lastSent = lastSent;
    return result;
  }

  /**
   * Goes on with an interrupted job, whose user has already decided about the heads. `prepare` runs while nobody else can
   * change the prepared job.
   */
  startPrepared(prepare: () => Promise<void>): Promise<StartTaskResult> {
    this.updateState({ lastError: null });
    return this.noteSent(this.print.run(readStartRequest({ headProtectAction: 'skip' }), prepare));
  }

  /** Goes on with a transfer that the end of the app has cut off. */
  takeUpTransfer(taskId: string): Promise<void> {
    return this.print.follow(taskId);
  }

  /** Notes a print of this phone whose record was lost. */
  noteAgain(taskId: string): Promise<void> {
    return this.print.note(taskId);
  }

  /** Answers as other machines do: the check that has refused the print, or undefined. */
  async uploadGCode(): Promise<{ code: -1; key: string; message: string } | undefined> {
    const result = await this.startTask();
    if (result.code === 0) return undefined;
    return { code: -1, key: 'checkKey' in result ? result.checkKey : '', message: result.msg };
  }

  /** A print is being started, from its first check on. */
  get isStarting(): boolean {
    return this.print.isUnderWay || this.ext.taskQueue.isResuming;
  }

  /** `percent` is a whole number. */
  forwardUploadProgress(percent: number): void {
    this.updateUploadProgress(percent, true);
  }

  /** Prepares the open project for a print and estimates it. Fails when the user cancels it meanwhile. */
  async generateGcodeFromVyx(
    vyxPath: string,
    canvasId: string,
    _isWalkBorder = false,
    displayIds: string[] = [],
  ): Promise<true> {
    const { ext, logger } = this;
    const log = (step: string) =>
      logger.log(ESTIMATE, `processManager.generateGcodeFromVyx.${step}`, ext.reactiveData.printInfo);
    log('start');
    const signal = ext.orders.begin('job');
    try {
      // Waits for its turn: a print that is being started is still made from the project before.
      const opened = ext.processing.runExclusive('project', async () => {
        ext.processing.resumePrnParamReady = false;
        claimPreparedJob(ext);
        ext.vyxFilePath = vyxPath;
        ext.canvasId = canvasId;
        await ext.updateCurrentModeData();
        log('afterUpdateCurrentModeData');
      });
      // Takes its turn at once, so that no print comes between the two.
      const request = { isWalkBorder: false, signal, ...(displayIds.length > 0 && { displayIds }) };
      const parsed = ext.parseData(request);
      await Promise.all([opened, parsed]);
    } catch (error) {
      log('failed');
      throw error;
    }
    log('done');
    return true;
  }

  getPrintInfo(): Record<string, unknown> {
    const info = {
      ...(this.ext.reactiveData.printInfo as object | undefined),
      processingMode: this.ext.currentModeData.mode ?? '',
    };
    this.logger.log(ESTIMATE, 'getPrintInfo', info);
    return info;
  }

  override async doEstimatedTime(): Promise<number> {
    const taskId = this.resolveTaskId();
    const task = this.ext.taskQueue.deviceProTasks.find(({ id }) => id === taskId);
    return estimateOf(task) ?? this.state.estimatedTimeSec ?? 0;
  }

  // Commands.

  /** The task for a command that names none. It is one of this app, as the printer may work on the print of another phone. */
  private findOwnTask(only?: string): string | undefined {
    const { taskQueue } = this.ext;
    const current = taskQueue.currentTask?.id;
    const listed = taskQueue.deviceProTasks.map(({ id }) => id);
    const candidates = only === undefined ? [current, this.activeTaskId, ...listed] : [only];
    const isThere = (id: string) =>
      id === current || listed.includes(id) || taskQueue.isRipSourceTransferring(id);
    const own = candidates.find((id) => id && this.isOwnTask(id) && isThere(id));
    if (own || only !== undefined) return own;
    // Between two steps the printer may report no print, and then go on.
    const mayGoOn = !current && this.mayGoOn(this.activeTaskId);
    return endStages.includes(this.state.stage) && !mayGoOn ? undefined : this.activeTaskId;
  }

  private mayGoOn(taskId = ''): boolean {
    return this.ledger.has(taskId) || this.ext.taskQueue.isEndUnseen(taskId);
  }

  private async find(look: () => string | undefined): Promise<string | undefined> {
    const known = look();
    if (known || this.print.isUnderWay) return known;
    await this.ledger.isRead;
    const own = look();
    if (own) return own;
    // Only a queue that was read can tell that there is no task.
    await this.ext.taskQueue.readTasks();
    const found = look();
    if (!found && this.ledger.isIncomplete && this.ext.taskQueue.deviceProTasks.length > 0) {
      raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: 'nobody can tell whose print this is' });
    }
    return found;
  }

  /**
   * Fails when the printer works on another phone's print: a user who was told that his print is paused or cancelled might
   * reach into the working printer.
   */
  protected override async findMeantTask(): Promise<string | undefined> {
    const { isUnderWay } = this.print;
    const own = await this.find(() => this.findOwnTask());
    const { taskQueue } = this.ext;
    if (!own && !isUnderWay && taskQueue.currentTask) {
      raiseCommonError({ ...CommonError.BUSY, msg: 'the printer is at the print of another phone' });
    }
    return own;
  }

  private readonly findCurrentTask = () =>
    this.find(() => this.ext.taskQueue.getCommandedTaskId() ?? this.findOwnTask());

  /** A print that is still being started can't be paused, as it would begin afterwards. It can only be cancelled. */
  protected override onNoTask(name: Command): void {
    if (name === 'pause' && this.isStarting) raiseCommonError(CommonError.BUSY);
    super.onNoTask(name);
  }

  override doCancelProcess(taskId?: string): Promise<unknown> {
    return taskId ? this.tasks.cancel(taskId) : this.cancelUnnamed();
  }

  override doCancelUpload(): Promise<unknown> {
    const { ripSourceTransferringTasks: sent } = this.ext.taskQueue;
    // An older print may be under way, which goes on.
    const look = () =>
      this.print.isUnderWay ? undefined : ([...sent].at(-1) ?? this.findOwnTask(this.lastSent));
    return this.cancelUnnamed(() => this.find(look));
  }

  /** Also ends a start whose checks still run. */
  private async cancelUnnamed(find?: () => Promise<string | undefined>): Promise<unknown> {
    const ends = await Promise.allSettled([
      this.command('cancel', undefined, find),
      this.print.settleCancel(),
    ]);
    const failed = ends.find((end) => end.status === 'rejected');
    if (failed) throw failed.reason;
    return undefined;
  }

  // The same for the print that the printer works on, whoever has started it.

  pauseCurrent(): Promise<unknown> {
    return this.runCommand('pauseProcessing', () => this.command('pause', undefined, this.findCurrentTask));
  }

  continueCurrent(): Promise<unknown> {
    return this.runCommand('continueProcess', () => this.command('start', undefined, this.findCurrentTask));
  }

  cancelCurrent(): Promise<unknown> {
    this.ext.orders.withdraw(...this.ordersOf());
    return this.runCommand('cancelProcessing', () => this.cancelUnnamed(this.findCurrentTask));
  }
}
