import type { Logger } from '@/common/log';
import { singleFlightByKey } from '@/common/timing';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { settleCopies } from '@/ext-framework/processing/delivery/roads';
import { OwnPause } from '@/ext-framework/processing/process-manager/own-pause';
import type { LastWord } from '../../printer-core/last-word';
import type { TaskCommands } from '../../printer-core/print-job';
import { UnconfirmedPrints } from '../../printer-core/unconfirmed-prints';
import { isWithinReach } from '../checks/peripherals';
import { START_CODE_HEAD_TEMP_HIGH } from '../checks/precheck-failure';
import { wakeDeviceIfSleeping } from '../checks/sleeping';
import { getInkNotInPlaceMessage, isLidOpen } from '../checks/supplies';
import { UvDeviceState } from '../model/device-states';
import { cancelTask, pausePrint } from '../queue/halt-print';
import { watchPrintedPlate } from '../queue/plate-watch';
import type { PrintingPrinter } from '../queue/printing-parts';
import { OPENED } from '../queue/start-obstacles';
import { PROCESSING_INDEX, type UvTask } from '../queue/uv-task';

/** How long a pause waits for the queue of a silent printer, which prints on meanwhile. */
const PAUSE_QUESTION_MS = 1000;
const pausedStages: readonly unknown[] = ['PAUSE_PROCESS', 'DRYING_PROCESS'];

/** The commands for a print that is under way. */
export class JobControl implements TaskCommands {
  private readonly unconfirmed: UnconfirmedPrints;
  private readonly isOtherPlate: (taskId: string) => boolean;
  private readonly ownPause: OwnPause;

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly logger: Logger,
    private readonly lastWord: LastWord,
  ) {
    this.isOtherPlate = watchPrintedPlate(ext);
    this.ownPause = new OwnPause(ext);
    this.unconfirmed = new UnconfirmedPrints(ext, () => ext.deviceInfo.taskId ?? '', {
      pause: (taskId) => pausePrint(ext, taskId),
      cancel: (taskId) => this.cancel(taskId),
    });
  }

  /** Answers nothing for a task that the printer does not have. Fails when the printer doesn't tell. */
  async taskPreCheck(taskId: string, limitMs?: number): Promise<UvTask | undefined> {
    const { ext } = this;
    if (ext.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
    const task = await ext.taskQueue.findTask(taskId, limitMs);
    if (!task) {
      this.logger.warn('Task check, Task not found', taskId);
      // The user must not believe that his command has reached the print that the printer is working on.
      if (ext.taskQueue.getProcessingTask()) this.refuse(ext.formatMsg('device.pv220.task_running_wait'));
      this.assertKnown(taskId);
      return undefined;
    }
    if (ext.isDeviceAvailable({ action: 'print' })) return task;
    this.logger.warn('Task check, blocked', taskId);
    return this.refuse(ext.resolveActionBlockReason('print') ?? undefined);
  }

  /** A print that this app doesn't know may go on in another printer, so its halt must not be reported as done. */
  private assertKnown(taskId: string): void {
    if (this.ext.processManager.hasTask(taskId)) return;
    raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: 'the printer has no such print' });
  }

  private refuse(msg: string = CommonError.BUSY.msg): never {
    return raiseCommonError({ ...CommonError.BUSY, msg });
  }

  /** Pause and continue name no task: the printer applies them to the print that it is working on, whoever has begun it. */
  private assertCurrent({ id, index }: UvTask): void {
    const current = index === PROCESSING_INDEX ? undefined : this.ext.taskQueue.getProcessingTask();
    if (current && current.id !== id) this.refuse(this.ext.formatMsg('device.pv220.task_running_wait'));
  }

  async pause(taskId: string, send = this.lastWord.beginPause()): Promise<void> {
    // While it cleans its heads before the print, the printer refuses a pause. So the print is paused when it begins.
    const isCleaning = this.ext.deviceInfo.currentDeviceMode === UvDeviceState.CLEAN;
    if (isCleaning) this.unconfirmed.pauseWhenSeen(taskId);
    const task = await this.taskPreCheck(taskId, PAUSE_QUESTION_MS);
    if (!task) {
      // Between two steps the printer may list no print, and still go on with it.
      if (!this.ext.taskQueue.findKnownTask(taskId)) this.refuse();
      return;
    }
    this.assertCurrent(task);
    await this.ownPause.hold(() => send(() => pausePrint(this.ext, taskId)));
  }

  /** With hot heads the printer would pause the print again at once. */
  async start(taskId: string, send = this.lastWord.beginStart()): Promise<void> {
    const { headTemp } = this.ext.services;
    if (await headTemp.shouldBlockContinueFresh()) {
      const code = START_CODE_HEAD_TEMP_HIGH;
      this.logger.warn('continueProcess: blocked by head overheat quota', { taskId, code });
      throw { message: '[PV220] head overheat: continue quota exhausted', code };
    }
    headTemp.markContinueAttempt(taskId);
    await this.resume(taskId, send);
  }

  /**
   * Another user may have paused the print to reach in: the doors stand open for the large plate, and nothing keeps him from
   * that.
   */
  private async assertOutOfReach(): Promise<void> {
    const { ext } = this;
    if (!this.ownPause.isOthers || !isCloudOnlyLink(ext) || !(await isWithinReach(ext))) return;
    raiseCommonError({ ...CommonError.CLOUD_ONLY, msg: ext.formatMsg('kt190_editor_process_error_1') });
  }

  /** Whoever has paused the print, the head must only move below a closed lid. */
  async resume(taskId: string, send = this.lastWord.beginStart()): Promise<void> {
    await settleCopies(this.ext, { isPatient: true });
    // A print may be paused so long that the printer falls asleep.
    const sleeping = await wakeDeviceIfSleeping(this.ext);
    if (sleeping) this.refuse(this.ext.formatMsg(sleeping));
    const task = await this.taskPreCheck(taskId);
    // The caller waits for a print, and must not take it for begun.
    if (!task) return raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: 'there is no print to start' });
    this.assertCurrent(task);
    const inkFault = await getInkNotInPlaceMessage(this.ext, { mode: task.processingMode ?? '' });
    if (inkFault) this.refuse(inkFault);
    if (await isLidOpen(this.ext)) this.refuse(this.ext.formatMsg('device.pv220.close_lid_to_process'));
    await this.assertOutOfReach();
    if (this.isOtherPlate(taskId))
      this.refuse(this.ext.formatMsg('device.pv220.plate_validation_failed_tip'));
    // The queue may tell the status in a word that the app doesn't know.
    const stage = task.currentStatus ?? this.ext.deviceInfo.currentStatus;
    const action = pausedStages.includes(stage) ? 'RESUME' : 'START';
    await this.unconfirmed.start(taskId, {
      send,
      order: () =>
        this.ext.taskQueue.givenUp.start(taskId, () =>
          this.ext.apis!.processingControl({ params: { action } }),
        ),
      isPrinting: () => this.isPrinting(taskId),
    });
  }

  private async isPrinting(taskId: string): Promise<boolean> {
    const task = await this.ext.taskQueue.findTask(taskId).catch(() => undefined);
    return task?.currentStatus === 'START_PROCESS';
  }

  /** When a held print is cancelled, the next one begins at once, on whatever plate was put in since. */
  private async dropWaiting(taskId: string): Promise<void> {
    if (!this.isOtherPlate(taskId)) return;
    const { ext } = this;
    const waiting = ext.taskQueue.deviceProTasks.filter(
      ({ id }) => id !== taskId && ext.processManager.isOwnTask(id),
    );
    if (!waiting.length) return;
    await Promise.all(waiting.map(({ id }) => this.cancel(id)));
    warnOnAllScreens(ext, OPENED);
  }

  /** Fails unless the printer has given the task up. A second tap shares the outcome of the first one. */
  readonly cancel = singleFlightByKey(async (taskId: string): Promise<void> => {
    const { ext, logger } = this;
    const { taskQueue } = ext;
    // A continue that is on its way names no task, so the printer would apply it to the next print.
    if (!taskQueue.findTaskAhead(taskId)) this.lastWord.beginPause();
    try {
      if (taskQueue.isRipSourceTransferring(taskId)) {
        await taskQueue.cancelUploadRipSource(taskId, { reason: 'cancelProcessing' });
        return;
      }
      if (ext.isDeviceDisconnected()) {
        const { snCode, instanceId } = ext.deviceInfo;
        const text = ext.formatMsg('device.pv220.cancel_task_when_disconnected');
        logger.warn(text, { taskId, snCode, instanceId });
        raiseCommonError(CommonError.DISCONNECTED);
      }
      // A task that is in neither list may have only just begun.
      const { deviceHisTasks, deviceProTasks, reportedTask } = taskQueue;
      const isMeant = (task?: UvTask) => task?.id === taskId;
      if (deviceHisTasks.some(isMeant) && ![reportedTask, ...deviceProTasks].some(isMeant)) {
        logger.log('cancelProcessing: the task has ended', taskId);
        return;
      }
      await this.dropWaiting(taskId);
      const isKnown = ext.processManager.hasTask(taskId);
      taskQueue.givenUp.begin(taskId);
      await cancelTask(ext, taskId);
      taskQueue.givenUp.confirm(taskId);
      if (!isKnown) {
        await taskQueue.updateTaskData();
        this.assertKnown(taskId);
      }
      logger.log('cancelTask success, wait device state push', taskId);
    } catch (error) {
      if (this.unconfirmed.noteFailedCancel(taskId, error)) taskQueue.oweCancel(taskId);
      else taskQueue.givenUp.forget(taskId);
      throw error;
    } finally {
      taskQueue.stopTaskRIP(taskId);
      void taskQueue.updateTaskData();
    }
  });
}
