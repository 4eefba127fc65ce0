import { failureText } from '@/common/failure-text';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { archivePath } from './task-package';

export interface UploadOptions {
  /** A fraction. */
  onProgress?(fraction: number): void;
  taskId?: string;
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

  async beforeUploadGcode(): Promise<void> {
    const { ext } = this;
    ext.hasCancelProcess = false;
    // Whatever is reported from now on is no frame's.
    ext.isWalkBorder = false;
    ext.walkBorder.walkBorderGcode = '';
    ext.data = { ignoreFlammability: false };
    if (!(await ext.taskDescription())) throw new Error('taskDescription failed: taskList.zip 生成失败');
  }

  async uploadGCode({
    onProgress,
    upload = this.ext.delivery.beginJob(),
    taskId = this.ownTaskId(),
  }: UploadOptions = {}): Promise<true> {
    const { ext } = this;
    ext.logInfo('=> uploadGCode start', archivePath(ext), taskId);
    try {
      await ext.delivery.settleLastStop();
      upload.throwIfCancelled();
      // All machines have their jobs packed at the same place.
      const data = await prepareExclusively(async () => {
        await this.beforeUploadGcode();
        return ext.fileHelper.readBlob(archivePath(ext));
      });
      upload.throwIfCancelled();
      await ext.delivery.transferJob(upload, taskId, (onOrder) =>
        ext.apis!.uploadGcode!({
          data,
          ...(taskId && { params: { taskId } }),
          signal: upload.signal,
          onOrder,
          onUploadProgress: (event: UploadProgress) => onProgress?.(fractionOf(event)),
        }),
      );
    } catch (error) {
      ext.logError('=> uploadGCode error', failureText(error));
      throw error;
    }
    ext.logInfo('=> uploadGCode success');
    return true;
  }

  cancelUploadGCode(): Promise<void> {
    return this.ext.delivery.cancelUpload();
  }

  private ownTaskId(): string {
    const { taskManager, deviceInfo } = this.ext;
    return taskManager.getTask(deviceInfo.snCode ?? '')?.id ?? '';
  }
}
