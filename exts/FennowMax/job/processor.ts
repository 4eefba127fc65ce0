import { failureText } from '@/common/failure-text';
import { heldStages, jobStages } from '@/ext-framework/contract/job-stages';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import type { OnWhole } from '@/ext-framework/processing/delivery/job-requests';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { NO_PROGRAM, type PreparedJob } from '@/ext-framework/processing/job/prepared-job';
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

const fractionOf = ({ progress, loaded = 0, total }: UploadProgress): number =>
  Number((progress ?? (total ? loaded / total : 0)).toFixed(4));

/** Brings a prepared job to the machine, which begins it by its own button. */
export class FennowMaxProcessor {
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
    const { driving } = ext.page;
    ext.logInfo('=> uploadGCode start', job?.folder, taskId);
    try {
      if (!job) throw new Error(NO_PROGRAM);
      await ext.tasks.noteHead(driving);
      await ext.delivery.settleLastStop();
      upload.throwIfCancelled();
      await this.beforeUploadGcode(job);
      const data = await ext.fileHelper.readBlob(archivePath(job));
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

  /** The name of the head for which the job was made that the machine holds, if one of another power sits there now. */
  async findMissingHead(stages = heldStages): Promise<string | undefined> {
    const { ext } = this;
    const { calibration, deviceInfo, page, work } = ext;
    if (!stages.includes(deviceInfo.currentStatus ?? '')) return undefined;
    const { reportedTaskId: taskId } = work;
    // The marks of a calibration belong to no task.
    const sentFor = Number(taskId ? await ext.tasks.headOf(taskId) : calibration.marksHead);
    const [wanted, mounted] = [laserHeadTable[sentFor], laserHeadTable[page.driving]];
    if (!wanted || !mounted || wanted.power === mounted.power) return undefined;
    return `${ext.formatMsg(wanted.name)} (${wanted.nameExtra})`;
  }

  /**
   * The machine's own button begins a job with whatever head sits there: too much power may set it on fire. It may have done
   * so unheard.
   */
  warnOfOtherHead(): void {
    const { ext } = this;
    this.findMissingHead(jobStages).then(
      (head) => head && showNativeWarning(ext, 'device.fennowmini.not_valid_head', { head }),
      (error) => ext.logError('findMissingHead', failureText(error)),
    );
  }

  /** Of this app's last job. */
  ownTaskId(): string {
    const { taskManager, deviceInfo } = this.ext;
    return taskManager.getTask(deviceInfo.snCode ?? '')?.id ?? '';
  }
}
