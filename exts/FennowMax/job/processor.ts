import { failureText } from '@/common/failure-text';
import { heldStages, jobStages } from '@/ext-framework/contract/job-stages';
import { showReachInWarning } from '@/ext-framework/core/messages/native-warning';
import { assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import type { OnWhole } from '@/ext-framework/processing/delivery/job-requests';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import { NO_PROGRAM, type PreparedJob, readPackage } from '@/ext-framework/processing/job/prepared-job';
import { tellOtherSupport } from '../checks/support-rules';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { laserHeadTable } from '../heads/head-table';
import { archivePath, packTasks } from './task-package';

export interface UploadOptions {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  taskId?: string;
  /** The task that is run again. */
  repeated?: string;
  /** The attempt, if the caller has already begun it. */
  upload?: UploadAttempt;
}

export interface UploadProgress {
  progress?: number;
  loaded?: number;
  total?: number;
}

/** The parts that have been exchanged since a job was sent to the machine. */
interface OtherParts {
  /** The name of the head that the job needs. */
  missingHead?: string;
  /** The support was changed, so the material lies nearer to the head, or further away. */
  hasOtherSupport?: boolean;
}

const fractionOf = ({ progress, loaded = 0, total }: UploadProgress): number =>
  Number((progress ?? (total ? loaded / total : 0)).toFixed(4));

/** Sends a prepared job to the machine, which begins it when its own button is pressed. */
export class FennowMaxProcessor {
  /** What the user was warned of last, as several reports and questions lead to the same warning. */
  private warnedOf = '';

  constructor(private readonly ext: FennowMaxExt) {}

  async beforeUploadGcode(job: PreparedJob): Promise<void> {
    const { ext } = this;
    ext.work.hasCancelProcess = false;
    // From now on, the machine's reports no longer belong to a frame.
    ext.work.leaveFrame();
    if (!(await packTasks(ext, job))) throw new Error('taskDescription failed: taskList.zip 生成失败');
  }

  async uploadGCode({
    onProgress,
    upload = this.ext.delivery.beginJob(),
    taskId = this.ownTaskId(),
  }: UploadOptions = {}): Promise<true> {
    const { ext } = this;
    // Taken now, as another job may be prepared before this one is sent.
    const job = ext.programs.sent;
    const parts = `${ext.page.driving}/${ext.fitted.support ?? ''}`;
    ext.logInfo('=> uploadGCode start', job?.folder, taskId);
    try {
      if (!job) throw new Error(NO_PROGRAM);
      await ext.tasks.note(TaskNote.parts, parts);
      await ext.delivery.settleLastStop();
      upload.throwIfCancelled();
      await this.beforeUploadGcode(job);
      const data = await readPackage(ext.fileHelper, archivePath(job));
      upload.throwIfCancelled();
      await ext.delivery.transferJob(upload, taskId, (onWhole) => {
        const onOrder: OnWhole = (moment) => {
          // With the old protocol the machine already has the order here, so it is too late for this check.
          if (moment?.isAhead) assertStillFree(ext);
          onWhole(moment);
        };
        return ext.apis!.uploadGcode!({
          data,
          ...(taskId && { params: { taskId } }),
          signal: upload.signal,
          onOrder,
          onUploadProgress: (event: UploadProgress) => onProgress?.(fractionOf(event)),
        });
      });
    } catch (error) {
      ext.logError('=> uploadGCode error', failureText(error));
      throw error;
    }
    ext.focus.noteSent();
    ext.logInfo('=> uploadGCode success');
    return true;
  }

  /** Compares the machine's present parts with those for which its job was sent. */
  async findOtherParts(stages = heldStages): Promise<OtherParts> {
    const { calibration, deviceInfo, tasks, work } = this.ext;
    if (!stages.includes(deviceInfo.currentStatus ?? '')) return {};
    const { reportedTaskId: taskId } = work;
    // The marks of a calibration have no task.
    return this.compareParts(
      taskId ? await tasks.readNote(TaskNote.parts, taskId) : String(calibration.marksHead),
    );
  }

  private compareParts(sentWith: string): OtherParts {
    const { fitted, formatMsg, page } = this.ext;
    const [head, support] = sentWith.split('/');
    const [wanted, mounted] = [laserHeadTable[Number(head)], laserHeadTable[page.driving]];
    const isOther = wanted && mounted && wanted.power !== mounted.power;
    return {
      ...(isOther && { missingHead: `${formatMsg(wanted.name)} (${wanted.nameExtra})` }),
      hasOtherSupport: Boolean(support && fitted.support) && support !== fitted.support,
    };
  }

  /** Fails if a job can't be repeated because other parts are fitted now: it is sent just as it was. */
  async assertSameParts(repeated: string): Promise<void> {
    const { ext } = this;
    const { missingHead: head, hasOtherSupport } = this.compareParts(
      await ext.tasks.readNote(TaskNote.parts, repeated),
    );
    if (head) throw new Error(ext.emitError('device.fennowmini.not_valid_head', 'info', { head }));
    if (hasOtherSupport) throw new Error(tellOtherSupport(ext));
  }

  /**
   * The machine's own button begins a job with any head, and too much power may set the material on fire. The app may have
   * missed the start.
   */
  async warnOfOtherParts({ isNewJob = false } = {}): Promise<void> {
    const { ext } = this;
    if (isNewJob) this.warnedOf = '';
    try {
      const parts = await this.findOtherParts(jobStages);
      const found = JSON.stringify(parts);
      if (found === this.warnedOf) return;
      this.warnedOf = found;
      const { missingHead: head, hasOtherSupport } = parts;
      if (head) showReachInWarning(ext, 'device.fennowmini.not_valid_head', { head });
      if (hasOtherSupport) tellOtherSupport(ext);
    } catch (error) {
      ext.logError('findOtherParts', failureText(error));
    }
  }

  /** The task of this app's last job. */
  ownTaskId(): string {
    const { taskManager, deviceInfo } = this.ext;
    return taskManager.getTask(deviceInfo.snCode ?? '')?.id ?? '';
  }
}
