import { failureRecord, failureText } from '@/common/failure-text';
import { measureAwake } from '@/common/sleep-watch';
import { hasPassed, sleep, succeeds } from '@/common/timing';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { filesOf } from '../../printer-core/phone';
import { TransferReports, uploadArchive } from '../../printer-core/rip-transfer';
import { currentPrintMode } from '../checks/plates';
import { wakeDeviceIfSleeping } from '../checks/sleeping';
import { uvFiles } from '../model/files';
import { ensureCalibrationFiles } from './calibration-files';
import { hasParameters } from './interrupted-job';
import { PlateAhead } from './plate-watch';
import { QueueLists } from './queue-lists';
import { packSource } from './source-package';
import { OPENED, watchObstacles } from './start-obstacles';
import { taskFolder } from './task-folders';
import { TaskRemains } from './task-remains';
import type { UvTask } from './uv-task';

const JOB_FILE = 1;
/** A user who walks away with the phone comes back within this time. */
const AWAY_MS = 600_000;
const POLL_MS = 2000;
/** A page that is being left may run on for this long. */
const UNLOAD_MS = 500;
export const CANCELLED = { code: -1, msg: 'CANCEL' };
const UPLOAD = 'phase:uploadRipSource';
const GIVEN_UP = 'device.pv220.cancel_printing';

interface Transfer {
  signal: AbortSignal;
  reports: TransferReports;
  onPacked?: () => void;
  /** Fails when the print must not begin any more. */
  onSent(): void;
}

interface CancelOptions {
  /** False when the printer has ended the task by itself. */
  notifyDevice?: boolean;
  reason?: string;
}

/** Jobs on their way to the printer: what they are made of is packed, sent and announced. */
export abstract class SourceTransfers extends QueueLists {
  /** Tasks whose source the printer still waits for. */
  readonly ripSourceTransferringTasks = new Set<string>();
  readonly uploadAbortControllers = new Map<string, AbortController>();
  /** Where the source lies, for tasks that were not made of the prepared job. */
  readonly resumeSourceDirByTaskId = new Map<string, string>();
  /** Tasks whose transfer has begun since this start of the app. */
  private readonly begunTransfers = new Set<string>();
  /** Tasks that were cancelled before their transfer. */
  protected readonly withdrawn = new Set<string>();
  /** Tasks for which something else may have been put into the printer since the order. */
  protected readonly touched = new Set<string>();
  /** Tasks that the printer gets ready for, while its lid is watched. */
  private readonly watched = new Set<string>();
  private readonly plateAhead = new PlateAhead(this.ext);

  protected readonly remains = new TaskRemains(this.ext, this.logger);

  // Which tasks are on their way.

  markRipSourceTransferring(taskId: string, isTransferring: boolean): void {
    if (!taskId) return;
    this.begunTransfers.add(taskId);
    if (isTransferring) this.ripSourceTransferringTasks.add(taskId);
    else this.ripSourceTransferringTasks.delete(taskId);
  }

  isRipSourceUploadActive(taskId: string): boolean {
    return this.uploadAbortControllers.get(taskId)?.signal.aborted === false;
  }

  isRipSourceTransferring(taskId: string): boolean {
    return this.ripSourceTransferringTasks.has(taskId) || this.isRipSourceUploadActive(taskId);
  }

  getExposedRipSourceTransferringTaskId(hint?: string): string | undefined {
    const candidates = hint
      ? [hint, ...this.ripSourceTransferringTasks]
      : [...this.ripSourceTransferringTasks];
    return candidates.find((id) => this.isRipSourceUploadActive(id) && this.shouldExposeTaskStatus(id));
  }

  /** The task for a command that names none: the one that the printer works on, else this app's next one. */
  getCommandedTaskId(): string | undefined {
    const { processManager } = this.ext;
    const next = this.deviceProTasks.find(({ id }) => processManager.isOwnTask(id));
    return (this.currentTask ?? next)?.id ?? [...this.ripSourceTransferringTasks][0];
  }

  finishRipSourceTransferring(taskId: string): void {
    this.markRipSourceTransferring(taskId, false);
    this.ext.shownPrint.sent(taskId);
  }

  // The transfer.

  /** Only the job that is shown reports its progress, not one that waits for its turn. */
  private reportsOf(taskId: string): TransferReports {
    const { processManager } = this.ext;
    return new TransferReports(this.logger, (percent) => {
      if (taskId === processManager.activeTaskId) processManager.forwardUploadProgress(percent);
    });
  }

  /** Never fails. Calls `onPacked` when the prepared job may change again. */
  async uploadRipSource(
    { id }: Pick<UvTask, 'id'>,
    onPacked?: () => void,
  ): Promise<{ code: number; msg: string }> {
    if (this.withdrawn.delete(id)) return CANCELLED;
    this.logger.log(UPLOAD, 'step:start', id);
    const controller = new AbortController();
    this.uploadAbortControllers.set(id, controller);
    this.markRipSourceTransferring(id, true);
    this.ext.shownPrint.sendingBegun(id);
    const reports = this.reportsOf(id);
    reports.begin();
    const { processingMode = currentPrintMode(this.ext) } = this.findKnownTask(id) ?? {};
    const isRoll = processingMode === 'ROLL_MATERIAL';
    const obstacles = watchObstacles(this.ext, { isTouched: this.touched.delete(id), isRoll });
    // The printer begins with the next order, and by now somebody may have a hand in it.
    const onSent = () => {
      const isNext = !this.findTaskAhead(id);
      const reason = obstacles.find(isNext);
      if (reason) this.drop(reason);
      if (isNext) this.dropWhenOpened(id);
    };
    let outcome = { code: 0, msg: 'success' };
    try {
      await this.send(id, { signal: controller.signal, reports, onPacked, onSent });
      this.owed.remove(id);
      this.finishRipSourceTransferring(id);
      void this.remains.giveUpInterrupted();
      await this.remains.removePacked(id, 'uploadRipSource.done');
      this.logger.log(UPLOAD, 'step:success', id);
    } catch (error) {
      // When the page is reloaded, its requests fail first. The new page goes on with the print, so it is not given up at
      // once.
      if (!controller.signal.aborted) await sleep(UNLOAD_MS);
      outcome = await this.endFailed(id, controller.signal, error);
    }
    obstacles.end();
    if (this.uploadAbortControllers.get(id) === controller) this.uploadAbortControllers.delete(id);
    this.markRipSourceTransferring(id, false);
    if (outcome.code !== 0) {
      this.leaveTransferring(id);
      this.onNotSent();
    }
    return outcome;
  }

  protected abstract onNotSent(): void;

  private tell(reason: string): void {
    this.ext.message.warning(reason);
    showNativeWarning(this.ext, reason);
  }

  private drop(reason: string): never {
    this.tell(reason);
    throw new Error(this.ext.formatMsg(reason));
  }

  private dropWhenOpened(id: string, isAgain?: boolean): void {
    if (this.watched.has(id)) return;
    this.watched.add(id);
    const end = (isOpened: boolean) => {
      this.watched.delete(id);
      if (isOpened) this.dropOpened(id);
    };
    this.plateAhead.watch(id, end, isAgain);
  }

  /**
   * Watches the lid again for a flat print that has not begun yet: a lost link or a new start of the app has ended the
   * watch.
   */
  private watchAgain(): void {
    const { processManager } = this.ext;
    const next = this.deviceProTasks.find(({ id }) => !this.findTaskAhead(id));
    const { id = '', status = '', processingMode } = next ?? {};
    if (processingMode === 'ROLL_MATERIAL' || !['TRANSFERRING', 'WAIT_PRINT'].includes(status)) return;
    const isSent = !this.isRipSourceTransferring(id) && !this.owed.all.some((task) => task.id === id);
    if (isSent && processManager.isOwnTask(id)) this.dropWhenOpened(id, true);
  }

  private dropOpened(id: string): void {
    const task = this.deviceProTasks.find((listed) => listed.id === id);
    const { currentPrintPass = 0, continuePassNumber = 0 } = task ?? {};
    if (!task || this.findTaskAhead(id) || currentPrintPass > continuePassNumber) return;
    this.tell(OPENED);
    this.stopTaskRIP(id);
    void this.giveUp(id);
  }

  /** Asks the printer for its state: if it doesn't know the task, as after a power loss, it reports no end of it. */
  private leaveTransferring(id: string): void {
    const { apis, deviceInfo } = this.ext;
    if (deviceInfo.currentStatus !== 'TRANSFERRING' || deviceInfo.taskId !== id) return;
    apis!
      .syncDeviceState()
      .catch((error) => this.logger.warn(UPLOAD, 'step:askForState', failureRecord(error)));
  }

  private async send(id: string, { signal, reports, onPacked, onSent }: Transfer): Promise<void> {
    const { ext, logger } = this;
    const pack = async () => {
      signal.throwIfAborted();
      await ensureCalibrationFiles(ext, logger, signal);
      signal.throwIfAborted();
      const recorded = this.resumeSourceDirByTaskId.get(id);
      return packSource(ext, { taskId: id, recorded, logger });
    };
    // Takes its turn, as the calibration files lie in a folder that all printers share. A start already has its turn.
    const zipPath = await (onPacked ? pack() : ext.processing.runExclusive('resend', pack));
    onPacked?.();
    signal.throwIfAborted();
    const archive = await filesOf(ext).read2Blob(zipPath);
    signal.throwIfAborted();
    const params = { filetype: JOB_FILE, filename: `${id}/${uvFiles.input}` };
    await uploadArchive(ext.apis!.processingUpload, { archive, params, signal, reports });
    logger.log(UPLOAD, 'step:upload.done', id);
    // If the printer fell asleep during a long transfer, the print would begin whenever somebody wakes it.
    const sleeping = !this.findTaskAhead(id) && (await wakeDeviceIfSleeping(ext));
    signal.throwIfAborted();
    if (sleeping) this.drop(sleeping);
    onSent();
    const data = { id, fileType: 'RIP_INPUT_READY', passIndex: 0 };
    await ext.apis!.notifyTaskInfo({ params: {}, data }).catch(async (error) => {
      if (isNotTaken(error) || !(await this.hasSource(id, signal))) throw error;
    });
    // The cancel may have reached the printer before the print.
    if (signal.aborted) await this.cancelOnPrinter(id);
    signal.throwIfAborted();
    logger.log(UPLOAD, 'step:notifyTaskInfo.done', id);
  }

  /**
   * Whether the printer has the source. Its answer may have got lost with the link, but its queue tells when it is connected
   * again.
   */
  private async hasSource(id: string, signal: AbortSignal): Promise<boolean> {
    const time = measureAwake(AWAY_MS);
    try {
      while (!signal.aborted && time.elapsed < AWAY_MS) {
        const isRead = await succeeds(this.readTasks());
        const task = this.deviceProTasks.find((listed) => listed.id === id);
        if (isRead)
          return this.reportedTask?.id === id || (task?.status ?? 'TRANSFERRING') !== 'TRANSFERRING';
        await sleep(POLL_MS);
      }
      return false;
    } finally {
      time.end();
    }
  }

  /**
   * Finds transfers that the end of the app has cut off, and that the printer still waits for. On a roll the print goes on
   * from the files that were kept, unless the user has left or has ordered it too long ago. All others are given up, as
   * something else may lie in the printer by now.
   */
  protected async resendInterrupted(): Promise<void> {
    const { ext } = this;
    await ext.processManager.ledger.isRead;
    this.watchAgain();
    for (const { id, owes, since = 0 } of this.owed.all) {
      if (owes !== 'source' || this.begunTransfers.has(id)) continue;
      const task = this.deviceProTasks.find((listed) => listed.id === id);
      if (task?.status !== 'TRANSFERRING') {
        this.owed.remove(id);
        continue;
      }
      // From now on a cancel finds the transfer.
      this.markRipSourceTransferring(id, true);
      await ext.processManager.takeUpTransfer(id);
      const source = taskFolder(ext, 'resume', id);
      const isThere = () => Promise.all([hasParameters(ext, source), filesOf(ext).exists(ext.previewPath)]);
      const mayGoOn = task.processingMode === 'ROLL_MATERIAL' && !hasPassed(AWAY_MS, since);
      const isKept = mayGoOn && (await isThere().catch(() => [false])).every(Boolean);
      this.logger.log(UPLOAD, 'step:resend', { id, isKept });
      this.resumeSourceDirByTaskId.set(id, source);
      if (isKept) void this.uploadRipSource({ id });
      else {
        this.markRipSourceTransferring(id, false);
        this.tell(GIVEN_UP);
        void this.giveUp(id);
      }
    }
  }

  private async endFailed(id: string, { aborted: isCancelled }: AbortSignal, error: unknown) {
    this.logger.warn(UPLOAD, isCancelled ? 'step:aborted' : 'step:failed', id, failureRecord(error));
    this.tellFailure(id);
    // Without its source the printer would wait for ever, and take no other job.
    if (!isCancelled) await this.giveUp(id);
    await this.remains.removePacked(id, isCancelled ? 'uploadRipSource.aborted' : 'uploadRipSource.failed');
    return isCancelled ? CANCELLED : { code: -1, msg: failureText(error) };
  }

  private tellFailure(taskId: string): void {
    const { processManager } = this.ext;
    if (taskId === processManager.activeTaskId) processManager.endUploadInFlight();
    this.reportsOf(taskId).report('failure', 0);
  }

  /**
   * Also cancels a task whose transfer has not begun. Fails when the printer keeps the task, though it gets no more of it.
   */
  async cancelUploadRipSource(taskId: string, options: CancelOptions = {}): Promise<void> {
    const { notifyDevice = true, reason } = options;
    const controller = this.uploadAbortControllers.get(taskId);
    if (controller) controller.abort();
    else if (this.ripSourceTransferringTasks.has(taskId)) this.withdrawn.add(taskId);
    this.logger.log('phase:cancelUploadRipSource', 'step:abort.requested', { taskId, notifyDevice, reason });
    this.markRipSourceTransferring(taskId, false);
    this.tellFailure(taskId);
    void this.remains.removePacked(taskId, 'cancelUploadRipSource');
    if (notifyDevice) await this.cancelOnPrinter(taskId);
  }

  /** Stops the phone's own work for a task. The print data are made by the printer. */
  stopTaskRIP(taskId: string): void {
    this.uploadAbortControllers.get(taskId)?.abort();
  }
}
