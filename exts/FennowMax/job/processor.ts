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
  /** A fraction. */
  onProgress?(fraction: number): void;
  taskId?: string;
  /** The task that is run once more. */
  repeated?: string;
  /** Begun by the caller. */
  upload?: UploadAttempt;
}

export interface UploadProgress {
  progress?: number;
  loaded?: number;
  total?: number;
}

/** What other parts the machine bears by now than when a job was sent to it. */
interface OtherParts {
  /** The name of the head that the job needs. */
  missingHead?: string;
  /** The material lies nearer to the head, or further away. */
  hasOtherSupport?: boolean;
}

const fractionOf = ({ progress, loaded = 0, total }: UploadProgress): number =>
  Number((progress ?? (total ? loaded / total : 0)).toFixed(4));

/** Brings a prepared job to the machine, which begins it by its own button. */
export class FennowMaxProcessor {
  /** Of what the user was last warned: several reports and questions find it out one after the other. */
  private warnedOf = '';

  constructor(private readonly ext: FennowMaxExt) {}

  async beforeUploadGcode(job: PreparedJob): Promise<void> {
    const { ext } = this;
    ext.work.hasCancelProcess = false;
    // Whatever is reported from now on is no frame's.
    ext.work.leaveFrame();
    if (!(await packTasks(ext, job))) throw new Error('taskDescription failed: taskList.zip 生成失败');
  }

  async uploadGCode({
    onProgress,
    upload = this.ext.delivery.beginJob(),
    taskId = this.ownTaskId(),
  }: UploadOptions = {}): Promise<true> {
    const { ext } = this;
    // Another job may be prepared before this one is on its way.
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
          // With the old protocol the machine has the order already.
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
    ext.logInfo('=> uploadGCode success');
    return true;
  }

  /** Of the job that the machine holds. */
  async findOtherParts(stages = heldStages): Promise<OtherParts> {
    const { calibration, deviceInfo, tasks, work } = this.ext;
    if (!stages.includes(deviceInfo.currentStatus ?? '')) return {};
    const { reportedTaskId: taskId } = work;
    // The marks of a calibration belong to no task.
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

  /** A job that is run once more is sent as it was, whatever has been prepared since. */
  async assertSameParts(repeated: string): Promise<void> {
    const { ext } = this;
    const { missingHead: head, hasOtherSupport } = this.compareParts(
      await ext.tasks.readNote(TaskNote.parts, repeated),
    );
    if (head) throw new Error(ext.emitError('device.fennowmini.not_valid_head', 'info', { head }));
    if (hasOtherSupport) throw new Error(tellOtherSupport(ext));
  }

  /**
   * The machine's own button begins a job with whatever head sits there: too much power may set it on fire. It may have done
   * so unheard.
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

  /** Of this app's last job. */
  ownTaskId(): string {
    const { taskManager, deviceInfo } = this.ext;
    return taskManager.getTask(deviceInfo.snCode ?? '')?.id ?? '';
  }
}
