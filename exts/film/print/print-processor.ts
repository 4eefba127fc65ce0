import { singleFlightByKey, withTimeout } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { trackProcessingResult } from '@/ext-framework/core/log/track-usage';
import { orderFailure } from '@/ext-framework/processing/delivery/job-requests';
import { filesOf } from '../../printer-core/phone';
import { UNNAMED_PROJECT } from '../rip-files/file-names';
import type { FilmTaskRecord } from '../task-list/film-task';
import { isAtPrinter, type PrinterTasks } from '../task-list/reconcile';
import type { PrintTaskFiles } from '../task-list/task-files';
import { PhonePrint } from './phone-print';

/** Who cancels: the user in the task list, the printer itself, or the page of the job. */
export type CancelSource = 'task' | 'socket' | 'processing';

const JOB_FILE = 1;
const waitingStates = ['WAIT_PRINT', 'WAIT_START'];
/** A cancel does not wait longer for what it would be good to know. */
const QUEUE_MS = 1000;
const ALREADY_BEGUN = 1;

interface CreatedTask {
  task?: FilmTaskRecord;
  total?: number;
}

/** Creates, starts, pauses and cancels the tasks of this phone. */
export class FilmPrintProcessor extends PhonePrint {
  // A new task, whose print data the phone makes.

  showTaskMessage(task?: FilmTaskRecord): boolean {
    const { ext } = this;
    if (!task) {
      ext.showToast('warning', 'device.pv210.machine_current_task');
      this.logger.error('Create Task Failed');
      return false;
    }
    ext.showToast('success', 'device.pv210.task_created');
    if (task.index === 0) ext.taskController.setFirstTaskId(task.id);
    return true;
  }

  async preWorkForPrint(options: { ids?: string[]; useAutoPosition?: boolean } = {}): Promise<boolean> {
    const { ext } = this;
    const pictures = await ext.processUtils.checkElementInFrame(options);
    if (!pictures) return false;
    ext.taskController.initTaskLoop();
    try {
      if (await ext.processUtils.getPrintSourceImage(pictures)) return true;
    } catch (error) {
      ext.showToast('warning', 'device.pv210.image_generation_failed');
      throw error;
    }
    ext.showToast('warning', 'device.pv210.progress_please_wait');
    return false;
  }

  /** The printer's record of the task; false when something is in the way, which the user is told. */
  async createPVTask(type: string): Promise<FilmTaskRecord | false | undefined> {
    const { taskController } = this.ext;
    if (!(await this.canCreateTask())) return false;
    const files = await taskController.genTask(type);
    return taskController.whileCreating(() => this.createTask(type, files));
  }

  private async createTask(type: string, files: PrintTaskFiles): Promise<FilmTaskRecord | undefined> {
    const { ext } = this;
    const { taskController } = ext;
    const answer = await this.orderTask(type);
    if (!answer) {
      this.logger.error('Create Task Failed');
      return undefined;
    }
    const { task, total = 0 } = answer;
    if (!task) {
      ext.showToast('warning', 'device.pv210.machine_current_task');
      this.logger.error('Create Task Failed', answer);
      throw answer;
    }
    try {
      await this.takeIn(task, total, type, files);
    } catch (error) {
      // Without its files the printer would wait for it for ever.
      await taskController.cancelTask(task.id).catch((refusal) => this.logger.error('cancelTask', refusal));
      throw error;
    }
    return task;
  }

  private async takeIn(
    task: FilmTaskRecord,
    total: number,
    type: string,
    files: PrintTaskFiles,
  ): Promise<void> {
    const { taskController } = this.ext;
    files.id = task.id;
    taskController.setTaskById(task.id, files);
    await taskController.saveTaskFiles(files);
    await taskController.AddPVTask(
      await taskController.getTaskInfo({
        ...this.describeNewTask(task, type, total),
        connectIdentify: '',
        countTime: false,
        totalTime: task.estimatedTime,
        finishTime: '',
        timeUse: 0,
        imgUrl: `file://${files.preLook}`,
        imgThumbUrl: `file://${files.preLookThumb}`,
      }),
    );
  }

  /** What the task list keeps of every new task. */
  describeNewTask(task: FilmTaskRecord, type: string, total: number): FilmTaskRecord {
    const { ext } = this;
    const { feathering, passNum, direction, whiteInkLayer } = ext.getDeviceFormValuesResolved();
    const { pdFileSize, estimateTime, totalPdFileNum } = (ext.reactiveData.printInfo ?? {}) as FilmTaskRecord;
    return {
      ...task,
      extInstanceId: ext.instanceId,
      type,
      feathering,
      passNum,
      direction,
      whiteInkLayer,
      pdFileSize,
      estimateTime,
      totalPdFileNum,
      currentStatus: task.index === 0 ? 'WAIT_START' : 'WAIT_PRINT',
      total,
      projectId: ext.appContext.projectId ?? '',
      clientId: ext.clientId,
      snCode: ext.deviceInfo.snCode,
      isPVTask: true,
      currentPrintPass: 0,
      totalPrintPass: 0,
    };
  }

  private async canCreateTask(): Promise<boolean> {
    const { ext } = this;
    const refuse = (key: string) => {
      ext.showToast('warning', `device.pv210.${key}`);
      return false;
    };
    if (!ext.isKwsService && (await ext.checkDeviceIsBusy())) return false;
    if (ext.checkFirmwareUpdateResult.mainForceUpdate) return refuse('upgraded_firmware_version');
    const { previewImagePath, previewThumbImagePath, whiteLayerImagePath } = ext.processUtils;
    const isDrawn = previewImagePath && previewThumbImagePath && whiteLayerImagePath;
    const { totalPdFileNum } = (ext.reactiveData.printInfo ?? {}) as FilmTaskRecord;
    if (!isDrawn || !totalPdFileNum) return refuse('progress_please_wait');
    const isFirst = ext.taskController.deviceTasks.every(
      ({ currentStatus }) => currentStatus === 'FINISH_PROCESS',
    );
    const action = isFirst ? 'print' : 'batchPrint';
    if (!ext.isDeviceAvailable({ action, isMaterialCheck: true })) return false;
    const { filmBufferSta, filmPosStatus } = ext.deviceInfo;
    return isFirst && (filmBufferSta || filmPosStatus) ? refuse('powder_powder_bin') : true;
  }

  private async orderTask(type: string): Promise<CreatedTask | undefined> {
    const { ext } = this;
    const { apis, clientId, useNewProtocol } = ext;
    const data = new Blob([await filesOf(ext).read2Buffer(ext.preTaskPath)], { type: 'application/zip' });
    const order = { name: ext.appContext.projectName || UNNAMED_PROJECT, type, clientId };
    try {
      if (!useNewProtocol) return await apis!.createTask({ data, params: order });
      const ts = String(Date.now());
      const params = { filename: `test_${ts}.zip`, filetype: JOB_FILE };
      await apis!.uploadFile!({ data, params }).catch((error) => this.logger.error('uploadFile', error));
      return await apis!.createTask({ params: { ...order, ts } });
    } catch (error) {
      this.logger.error('==> createTask', error);
      throw error;
    }
  }

  // Its course.

  /** What the printer tells of its queue now; nothing when it is slow. */
  private async askQueue(): Promise<PrinterTasks | undefined> {
    const asking = this.ext.taskController.getDeviceTasks();
    const answer = await withTimeout(asking, QUEUE_MS).catch(() => undefined);
    return answer?.noTaskData ? undefined : answer;
  }

  async startProcessing(taskId: string, status: string, isShown = true): Promise<unknown> {
    await this.assertCommandable(taskId);
    const answer = await this.command('startTask');
    if (isShown) {
      const key = status.startsWith('PAUSE') ? 'continue' : 'start_printing';
      this.ext.showToast('success', `device.pv210.${key}`);
    }
    return answer;
  }

  async pauseProcessing(taskId: string, isShown = true): Promise<unknown> {
    await this.assertCommandable(taskId);
    const answer = await this.command('pausePrint');
    if (isShown) this.ext.showToast('success', 'device.pv210.pause');
    return answer;
  }

  /** Without an answer the printer may still take it up when the link returns. */
  private command(name: 'startTask' | 'pausePrint' | 'cancelPrint'): Promise<unknown> {
    return this.ext.apis![name]().catch((error) => {
      throw orderFailure(error);
    });
  }

  /** Start and pause name no task: the printer would take them for the one that it is at, whoever's that is. */
  private async assertCommandable(taskId: string): Promise<void> {
    const { ext } = this;
    const task = await ext.taskController.checkTaskExtInstanceId(taskId);
    if (!task || !ext.taskController.isSelftTask(task.snCode)) raiseCommonError(CommonError.DISCONNECTED);
    if (!ext.isDeviceAvailable({ action: 'print' })) {
      const tip = ext.getBusyTipsForAction('print') || 'device.pv210.occupied';
      raiseCommonError(
        ext.connected ? { ...CommonError.BUSY, msg: ext.formatMsg(tip) } : CommonError.DISCONNECTED,
      );
    }
    const tasks = (await this.askQueue())?.tasks ?? [];
    const current = tasks.find(isAtPrinter);
    if (!current || current.id === taskId) return;
    raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg('device.pv210.processing') });
  }

  /**
   * Takes the task from the printer, and then from the list. A task that the printer does not give up stays as it is,
   * and the call fails.
   */
  cancelPVProcessing(taskId = this.shownTaskId, source: CancelSource = 'task'): Promise<void> {
    // The printer has given it up by itself.
    if (source === 'socket') return this.closeTask(taskId, true);
    return this.cancelOnce(taskId, source);
  }

  /** A stop names no task: that of a second tap would meet the next one. */
  private readonly cancelOnce = singleFlightByKey(
    async (taskId: string, source: CancelSource): Promise<void> => {
      const { ext } = this;
      const task = await ext.taskController.findTask(taskId);
      if (!task) throw new Error('task id not found');
      if (task.currentStatus === 'FINISH_PROCESS') return;
      if (task.currentStatus === 'CANCEL_PROCESS') return this.closeTask(taskId);
      trackProcessingResult({ result: 'cancel', taskId });
      if (!ext.connected || task.snCode !== ext.deviceInfo.snCode) {
        // What the phone still sends can end all the same.
        this.stopTaskRIP(taskId);
        raiseCommonError(CommonError.DISCONNECTED);
      }
      try {
        if (await this.takeFromPrinter(task)) await this.closeTask(taskId, source === 'task');
        else await ext.taskController.updateTaskData();
      } catch (error) {
        this.logger.error('cancelPVProcessing', error);
        throw error;
      }
    },
  );

  private get shownTaskId(): string {
    const shown = this.ext.reactiveData.processingTaskDetail as FilmTaskRecord | undefined;
    return shown?.id ?? '';
  }

  /** Answers false when the printer has ended the task before: a cancel would meet the one that comes after it. */
  private async takeFromPrinter({ id, currentStatus = '' }: FilmTaskRecord): Promise<boolean> {
    const queue = await this.askQueue();
    const listed = queue?.tasks.find((task) => task.id === id);
    if (queue && !listed) return false;
    if (!waitingStates.includes(listed?.currentStatus ?? currentStatus)) {
      await this.cancelPrint(id);
      return true;
    }
    try {
      this.stopTaskRIP(id);
      await this.ext.taskController.cancelTask(id);
    } catch (error) {
      if ((error as { code?: number } | undefined)?.code !== ALREADY_BEGUN) throw error;
      await this.cancelPrint(id);
    }
    return true;
  }

  /** Ends the print that the printer is at. It takes no orders while a lid is open. */
  async cancelPrint(taskId: string, source?: CancelSource): Promise<unknown> {
    const { ext } = this;
    if (ext.gapOpenCheck()) {
      raiseCommonError({ ...CommonError.BUSY, msg: ext.getBusyDescTips('BUSY_GAP_OPEN') });
    }
    this.stopTaskRIP(taskId);
    const answer = await this.command('cancelPrint');
    if (source === 'task') ext.showToast('warning', 'device.pv210.cancel_3');
    return answer;
  }

  /** Also the printer's notice of a cancel comes here: the user is told once. */
  private async closeTask(taskId: string, isShown = false): Promise<void> {
    const { ext } = this;
    this.stopTaskRIP(taskId);
    const task = await ext.taskController.getTaskDetail(taskId);
    if (isShown && task && task.currentStatus !== 'CANCEL_PROCESS') {
      ext.showToast('warning', 'device.pv210.cancel_3');
    }
    await ext.taskController.moveTaskToHistory(taskId);
    await this.removePDPassData(taskId);
  }
}
