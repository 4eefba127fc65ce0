/*
 * Turns the pictures of a design into a task that the printer knows and the app has on its list. A
 * print checks and draws the elements first, then waits for its turn in the page folder, where the
 * pictures become print source and the task is made. Making a task runs in a fixed order: device
 * checks, files from the task controller, the order to the printer, and at last the files and
 * record stored under the id that the printer gave. A refusal ends as false and a missing answer
 * as undefined, while failed calls throw.
 */
import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { UNNAMED_PROJECT } from '../rip-files/file-names';
import { inPageFolder } from '../rip-files/page-folder';
import { type PrintPictures, releasePictures } from '../rip-files/print-process-utils';
import { type CreatedTask, createTask } from '../task-list/create-task';
import type { FilmTaskRecord } from '../task-list/film-task';
import type { PrintTaskFiles } from '../task-list/task-files';

/**
 * Goes as `filetype` with the upload of the job zip.
 */
const JOB_FILE = 1;

export interface PreWork {
  ids?: string[];
  useAutoPosition?: boolean;
}

/** Makes a task of the page's design, for which the phone makes the print data. */
export class NewPrint {
  constructor(
    private readonly ext: FilmPrinter,
    private readonly logger: Logger,
  ) {}

  showTaskMessage(task?: FilmTaskRecord): boolean {
    const { ext } = this;
    if (!task) {
      ext.showToast('warning', 'device.pv210.machine_current_task');
      this.logger.error('Create Task Failed');
      return false;
    }
    ext.showToast('success', 'device.pv210.task_created');
    // Index 0 is the same test by which `describeNewTask` chooses WAIT_START. A record without an
    // index doesn't count as first.
    if (task.index === 0) ext.taskController.setFirstTaskId(task.id);
    return true;
  }

  /**
   * Makes a task of the page's design. `hasPreWork` says that the design has to be drawn first. `begin` is asked when its
   * turn comes, and tells whether the print is still wanted.
   */
  async print(
    hasPreWork: boolean,
    begin: () => boolean,
    signal?: AbortSignal,
  ): Promise<FilmTaskRecord | false | undefined> {
    const { processUtils } = this.ext;
    // Outdated pictures are drawn anew even if the caller asks for no pre-work.
    const isToDraw = hasPreWork || processUtils.isOutdated;
    // Drawn before waiting for its turn: by then the page may show another design.
    const pictures = isToDraw && (await processUtils.checkElementInFrame());
    return inPageFolder(async () => {
      // A failed check of the elements also ends here, since `keepPictures` answers false when it
      // gets no pictures.
      if (isToDraw && !(await this.keepPictures(pictures))) {
        this.logger.log('==> 打印前工作失败');
        return false;
      }
      // `begin` comes after the pictures are kept, so a print given up in the meantime ends as
      // false and orders nothing.
      return begin() && this.makeTask('RIP_PROCESSING', signal);
    });
  }

  /**
   * Does the drawing half of `print` and orders no task. False means that the check gave no
   * pictures or that no print source came of them.
   */
  async preWorkForPrint(options: PreWork = {}): Promise<boolean> {
    const pictures = await this.ext.processUtils.checkElementInFrame(options);
    return inPageFolder(() => this.keepPictures(pictures));
  }

  /** Answers the printer's record of the task, or false when something is in the way, which the user is told. */
  createPVTask(type: string): Promise<FilmTaskRecord | false | undefined> {
    // Draws nothing itself: without finished pictures `canCreateTask` refuses.
    return inPageFolder(() => this.makeTask(type));
  }

  private async keepPictures(pictures: PrintPictures | false): Promise<boolean> {
    const { ext } = this;
    if (!pictures) return false;
    ext.taskController.initTaskLoop();
    try {
      // An empty result falls through to the message below the `try`, while an error gets its own
      // message and goes on to the caller.
      if (await ext.processUtils.getPrintSourceImage(pictures)) return true;
    } catch (error) {
      ext.showToast('warning', 'device.pv210.image_generation_failed');
      throw error;
    } finally {
      // Runs on success, on an empty result and on an error alike, so the pictures must not be
      // used after this method.
      releasePictures(pictures);
    }
    ext.showToast('warning', 'device.pv210.progress_please_wait');
    return false;
  }

  private async makeTask(type: string, signal?: AbortSignal): Promise<FilmTaskRecord | false | undefined> {
    const { isCloudOnly, taskController } = this.ext;
    // The print data can't be sent through the cloud, and the printer would wait for them.
    if (isCloudOnly) raiseCommonError(CommonError.CLOUD_ONLY);
    // Checked before `genTask`, so a refusal leaves no files of a task behind.
    if (!(await this.canCreateTask())) return false;
    const files = await taskController.genTask(type);
    // Covers both the order and the storing, because in between the printer already has a task
    // that isn't on the app's list yet.
    return taskController.unlisted.whileCreating(() => this.createTask(type, files, signal));
  }

  private async createTask(
    type: string,
    files: PrintTaskFiles,
    signal?: AbortSignal,
  ): Promise<FilmTaskRecord | undefined> {
    const { ext } = this;
    const { taskController } = ext;
    const answer = await this.orderTask(type, signal);
    // Also the way out for a print aborted during its upload, for which `orderTask` answers
    // undefined.
    if (!answer) {
      this.logger.error('Create Task Failed');
      return undefined;
    }
    const { task, total = 0 } = answer;
    if (!task) {
      ext.showToast('warning', 'device.pv210.machine_current_task');
      this.logger.error('Create Task Failed', answer);
      // Throws the printer's answer itself, not an Error, so a catcher can't count on a message or
      // a stack.
      throw answer;
    }
    try {
      await this.takeIn(task, total, type, files);
    } catch (error) {
      // Without its files the printer would wait for this task for ever.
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
    // The files were made before the printer gave an id, so they get it here, before they are
    // registered and saved.
    files.id = task.id;
    taskController.setTaskById(task.id, files);
    // Saved before the task is listed: if this fails, no list entry is made and `createTask`
    // cancels the task.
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
    const { feathering, passNum, direction, whiteInkLayer, material } = ext.processUtils.settings;
    const { pdFileSize, estimateTime, totalPdFileNum } = (ext.reactiveData.printInfo ?? {}) as FilmTaskRecord;
    // The order of the spread decides who wins. A `material` in the printer's record replaces the
    // one from the settings, but `type`, `feathering` and the other fields below replace what the
    // record says.
    return {
      material,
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
    // A busy device ends this without a message from here, unlike the refusals below.
    if (!ext.isKwsService && (await ext.checkDeviceIsBusy())) return false;
    if (ext.checkFirmwareUpdateResult.mainForceUpdate) return refuse('upgraded_firmware_version');
    const { previewImagePath, previewThumbImagePath, whiteLayerImagePath } = ext.processUtils;
    const isDrawn = previewImagePath && previewThumbImagePath && whiteLayerImagePath;
    const { totalPdFileNum } = (ext.reactiveData.printInfo ?? {}) as FilmTaskRecord;
    // A file count of 0 is refused like a missing one.
    if (!isDrawn || !totalPdFileNum) return refuse('progress_please_wait');
    // Also true for an empty list. With FINISH_PROCESS and WAIT_PRINT on the list it is false, and
    // the action becomes `batchPrint`.
    const isFirst = ext.taskController.deviceTasks.every(
      ({ currentStatus }) => currentStatus === 'FINISH_PROCESS',
    );
    const action = isFirst ? 'print' : 'batchPrint';
    if (!ext.isDeviceAvailable({ action, isMaterialCheck: true })) return false;
    const { filmBufferSta, filmPosStatus } = ext.deviceInfo;
    // The bin matters just for a first print; behind unfinished tasks either state of it is
    // accepted.
    if (!isFirst || !(filmBufferSta || filmPosStatus)) return true;
    // The powder bin is at the oven, in which the last film may still lie.
    return refuse(ext.isMoving ? 'task_baking_please' : 'powder_powder_bin');
  }

  private async orderTask(type: string, signal?: AbortSignal): Promise<CreatedTask | undefined> {
    const { ext } = this;
    const { apis, clientId, useNewProtocol } = ext;
    const data = new Blob([await filesOf(ext).read2Buffer(ext.preTaskPath)], { type: 'application/zip' });
    const order = { name: ext.appContext.projectName || UNNAMED_PROJECT, type, clientId };
    try {
      if (!useNewProtocol) return await createTask(ext, { data, params: order }, signal);
      // The same `ts` goes into the file name and into the order, which ties the two requests
      // together: "5" would give `test_5.zip` and `ts: "5"`.
      const ts = String(Date.now());
      const params = { filename: `test_${ts}.zip`, filetype: JOB_FILE };
      // A printer may never answer this upload, but the next print waits for this one.
      const sent = apis!.uploadFile!({ data, params, signal });
      // A failed upload is logged and the order still goes out. An abort is swallowed here too,
      // hence the check of the signal below.
      await sent.catch((error) => this.logger.error('uploadFile', error));
      if (signal?.aborted) return undefined;
      return await createTask(ext, { params: { ...order, ts } }, signal);
    } catch (error) {
      this.logger.error('==> createTask', error);
      throw error;
    }
  }
}
