import { watch } from 'vue';
import type { Logger } from '@/common/log';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { endStages, workingStages } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { watchForUnseenEnd } from '@/ext-framework/processing/process-manager/unseen-end';
import { type Command, PrintJob, type TaskCommands } from '../../printer-core/print-job';
import type { UploadStatus } from '../../printer-core/rip-transfer';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded } from '../task-list/film-task';
import { findMeantTask } from '../task-list/printer-queue';
import { shownPrintOf } from '../task-list/shown-print';
import { assertFilmFits, assertLidsClosed, assertReady, warnOfRoaster } from './print-checks';
import { PrintOrders } from './print-orders';
import type { RipStartResult } from './rip-start';

/** In these stages the printer's own time belongs to the print that is shown. */
const timedStages: readonly string[] = [...workingStages, 'PAUSE_PROCESS', 'FINISH_PROCESS'];

/** A print as the native screens prepare, start, follow and cancel it. */
export class FilmProcessManager extends PrintJob<FilmPrinter> {
  private readonly ripLogger: Logger;
  private readonly prints: PrintOrders;
  private readonly stopWatching: (() => void)[];
  /** The order to pause that is under way. Until it ends, the print is shown as working. */
  private pausing?: Promise<unknown>;
  /** The ended print that was still shown when the next one was to start. */
  private leftTask?: string;

  constructor(ext: FilmPrinter) {
    super(ext, `[${ext.id}加工状态机]`);
    this.ripLogger = ext.createLogger(`[${ext.id}-下位机编排]`);
    this.prints = new PrintOrders(ext, this.ripLogger, {
      noteSent: (sending) => this.noteSent(sending),
      onPercent: (percent) => this.ingestUploadProgress(percent),
      onFailure: (reason) => this.updateState({ lastError: `[startRipProcessForKws] ${reason}` }),
    });
    this.stopWatching = [
      this.startTransformProgressWatch(),
      this.startTaskIdWatch(),
      // After a lost link the time arrives later than the stage.
      watch(
        () => this.shownTask.processingTime,
        () => this.takePrinterTime(this.state.stage),
        { flush: 'sync' },
      ),
      watch(
        () => ext.deviceInfo.connectedRoaster,
        (isThere, wasThere) => {
          if (isThere && wasThere === false)
            warnOfRoaster(ext).catch((error) => this.logger.error('warnOfRoaster', error));
        },
      ),
      watchForUnseenEnd(ext, () => this.shouldApplyDeviceStatus(ext.deviceInfo), {
        isAtOthers: () => ext.isMoving,
      }),
    ];
  }

  override destroy(): void {
    for (const stop of this.stopWatching) stop();
    super.destroy();
  }

  /** The task that the pages show. */
  private get shownTask(): Partial<FilmTaskRecord> {
    return shownPrintOf(this.ext);
  }

  startTransformProgressWatch(): () => void {
    const progress = () => this.shownTask.transformProgress ?? 0;
    return watch(progress, (percent) => this.updateUploadProgress(percent, true), {
      immediate: true,
      flush: 'sync',
    });
  }

  startTaskIdWatch(): () => void {
    const shown = () => ({ taskId: this.shownTask.id, estimatedTimeSec: estimateOf(this.shownTask) ?? null });
    const follow = ({ taskId, estimatedTimeSec }: ReturnType<typeof shown>) => {
      const isKnown = taskId === this.state.taskId && estimatedTimeSec === this.state.estimatedTimeSec;
      if (taskId && !isKnown) this.updateState({ taskId, estimatedTimeSec });
    };
    return watch(shown, follow, { immediate: true, flush: 'sync' });
  }

  // What the printer reports: only the tasks of this phone concern it.

  override shouldApplyDeviceStatus(_info: DeviceInfo): boolean {
    const { clientId } = this.shownTask;
    return Boolean(clientId) && clientId === this.ext.clientId;
  }

  override applyProcessingStatus(stage: MachineState, report?: Partial<ProcessingStateSnapshot>): void {
    if (!endStages.includes(stage) && stage !== 'DISCONNECT') this.isLocalTask = true;
    super.applyProcessingStatus(stage, report);
    this.takePrinterTime(stage);
  }

  /** After a new start of the app only the printer knows how long it has worked. */
  private takePrinterTime(stage: MachineState): void {
    const elapsedMs = Number(this.shownTask.processingTime) * 1000;
    if (timedStages.includes(stage) && elapsedMs > this.clock.elapsedMs) this.correctTime(elapsedMs);
  }

  /** The printer's queue tells which of this phone's tasks go on. */
  override async resumeLocalTask(_snCode: string): Promise<ProcessingStateSnapshot | undefined> {
    await this.ext.taskController.updateTaskData();
    if (!this.isLocalTask) return undefined;
    void this.takeMachineTime();
    return this.getProcessingState();
  }

  override async fetchDeviceTaskId(): Promise<string> {
    return this.ext.taskController.firstTaskId;
  }

  protected override askState(): Promise<unknown> {
    return this.ext.taskController.updateTaskData();
  }

  hasTask(taskId: string): boolean {
    const { deviceTasks, historyTasks } = this.ext.taskController;
    // The newest task may be waiting, and not be listed yet.
    return taskId === this.lastSent || [...deviceTasks, ...historyTasks].some(({ id }) => id === taskId);
  }

  override resolveTaskId(taskId?: string): string {
    return taskId || this.shownTask.id || this.ext.deviceInfo.taskId || '';
  }

  override async doEstimatedTime(): Promise<number> {
    const shown = estimateOf(this.shownTask);
    if (shown !== undefined) return shown;
    const taskId = this.shownTask.id || this.activeTaskId || this.state.taskId;
    const task = taskId ? await this.ext.taskController.getTaskDetail(taskId) : undefined;
    return estimateOf(task) ?? 0;
  }

  // A job that the printer makes itself.

  async generateGcodeFromVyx(
    vyxPath: string,
    canvasId: string,
    _isWalkBorder = false,
    displayIds: string[] = [],
  ): Promise<true> {
    await this.prints.prepare(vyxPath, canvasId, displayIds);
    return true;
  }

  async startRipProcessForKws({ reuseExistingZip = false } = {}): Promise<RipStartResult | null> {
    this.clearError();
    if (this.ext.isKwsService) return this.prints.send({ reuseExistingZip });
    this.ripLogger.warn('非 isKwsService，忽略');
    return null;
  }

  get isTransferring(): boolean {
    return this.prints.isUnderWay;
  }

  /** Also cancels a job that still waits for its turn. */
  cancelRipTransfer(): void {
    this.ripLogger.log('cancelRipTransfer 触发');
    if (this.isTransferring) void this.cancelUpload();
  }

  reportUploadStatusForKws(status: UploadStatus, percentage: number): void {
    this.prints.reports.report(status, percentage);
  }

  /** The value is a whole percentage, so 1 is not a fraction. */
  ingestUploadProgress(value: number | { progress?: number }): void {
    this.updateUploadProgress(typeof value === 'number' ? value : (value.progress ?? 0), true);
  }

  // A job whose print data the phone makes.

  createPVTask(hasPreWork = true): Promise<void> {
    return this.prints.order((signal) => this.makePVTask(hasPreWork, signal));
  }

  private async makePVTask(hasPreWork: boolean, signal: AbortSignal): Promise<void> {
    const { ext } = this;
    this.lastSent = '';
    if (!ext.isDeviceAvailable({ action: 'print' })) return;
    const isAtWork = !endStages.includes(this.state.stage);
    if (!isAtWork) this.resetLifecycleState();
    const created = await ext.processor.newPrint.print(hasPreWork, () => !signal.aborted, signal);
    if (!created) return;
    this.lastSent = created.id;
    if (!signal.aborted) await this.noteCreated(created, isAtWork);
    // The printer has made the task meanwhile.
    if (signal.aborted) await ext.processor.takeBack(created.id);
  }

  private async noteCreated(created: FilmTaskRecord, isAtWork: boolean): Promise<void> {
    const { ext, logger } = this;
    const { elapsedTimeMs, estimatedTimeSec } = this.state;
    const { id: taskId } = created;
    const { snCode = '', connected } = ext.deviceInfo;
    const task = { taskId, instanceId: ext.instanceId, snCode, isConnected: Boolean(connected) };
    if (isAtWork) {
      logger.log('[PV-FLOW] createPVTask: hasActiveTask, skip stage update', taskId.slice(-6));
      await this.noteQueuedTask({ ...task, estimatedTimeSec: null });
      return;
    }
    logger.log('[PV-FLOW] createPVTask → WAIT_START', taskId.slice(-6));
    await this.startUploadingTask({ ...task, elapsedTimeMs, estimatedTimeSec });
    const record = await ext.taskController.getTaskDetail(taskId);
    // A printer that was lost right after its answer tells the rest when it is connected again.
    if (ext.isDeviceDisconnected()) return;
    ext.taskController.shown.take({ ...created, ...record, currentStatus: 'WAIT_START' });
  }

  // Commands. Without a task each is meant for the one that the printer is at.

  readonly tasks: TaskCommands = {
    start: async (taskId, send) => {
      const { ext, logger } = this;
      const { currentStatus = 'WAIT_START' } = this.shownTask;
      await assertLidsClosed(ext);
      if (ext.isKwsService) await assertReady(ext, logger, '中止启动/恢复');
      await assertFilmFits(ext, logger, (await ext.taskController.getTaskDetail(taskId))?.material);
      return ext.processor.startProcessing(taskId, currentStatus, true, send);
    },
    pause: (taskId, send) => this.ext.processor.pauseProcessing(taskId, true, send),
    cancel: (taskId) => this.ext.processor.cancelPVProcessing(taskId, 'processing'),
  };
  protected readonly noTask = {
    start: 'startProcess: 无 taskId',
    pause: 'pauseProcessing skip: 无 taskId',
    cancel: 'cancelProcessing: 无 taskId',
  };

  protected override async findMeantTask(command?: Command): Promise<string | undefined> {
    const { ext, state, shownTask } = this;
    const { unlisted } = ext.taskController;
    const isStart = command === 'start' && state.stage !== 'PAUSE_PROCESS';
    const isMeant = isAlive(shownTask) && !(isStart && unlisted.isTakenBack(shownTask.id!));
    // For a cancel. If the shown print has just ended, or only seems cancelled as the queue lacks it during a rest, a second
    // tap must not cancel a waiting print, unless that one is being started.
    const isForEnded = !command && isEnded(shownTask) && shownTask.id !== this.leftTask;
    if (isStart) await unlisted.clearLost();
    // `isMeant` was read before the wait: if the shown print is cancelled meanwhile, the command is not for the next one.
    return isMeant ? shownTask.id : findMeantTask(ext, command, isForEnded);
  }

  override doStartProcess(taskId?: string): Promise<unknown> {
    const { shownTask } = this;
    this.leftTask = isEnded(shownTask) ? shownTask.id : undefined;
    return super.doStartProcess(taskId);
  }

  startProcess(): Promise<unknown> {
    return this.start();
  }

  override doPauseProcess(taskId?: string): Promise<unknown> {
    const pausing = super.doPauseProcess(taskId);
    this.pausing = pausing.catch(() => undefined);
    return pausing;
  }

  /** Continues a paused print only, not one that waits for its start. */
  override doContinueProcess(): Promise<unknown> {
    return this.command('start', undefined, async () => {
      await this.pausing;
      const { stage } = this.state;
      // After a repeated call the print already works again.
      if (workingStages.includes(stage)) return undefined;
      if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
      if (stage !== 'PAUSE_PROCESS') throw new Error('no print is paused');
      return this.findMeantTask('start');
    });
  }

  override async doCancelProcess(taskId?: string): Promise<unknown> {
    const { shownTask, isTransferring } = this;
    // The job that was on its way has already been withdrawn.
    if (!taskId && isTransferring && !isAlive(shownTask)) return undefined;
    // For a print that has ended, this confirms the cancel. Without any print the call fails.
    return this.tasks.cancel(taskId || (await this.findMeantTask()) || shownTask.id || '');
  }

  override async doCancelUpload(): Promise<unknown> {
    return this.isTransferring || this.lastSent === '' ? undefined : this.doCancelProcess(this.lastSent);
  }
}

const isAlive = (task: Partial<FilmTaskRecord>) => Boolean(task.id) && !isEnded(task);

function estimateOf(task: Partial<FilmTaskRecord> = {}): number | undefined {
  return [task.estimatedTime, task.estimateTime].find((seconds) => Number.isFinite(seconds));
}
