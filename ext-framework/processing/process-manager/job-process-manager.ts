import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { JobDelivery } from '../delivery/job-delivery';
import type { UploadAttempt } from '../delivery/upload-attempt';
import { BaseProcessManager } from './process-manager';

/** An extension whose jobs go to the machine by its `delivery`. */
export interface DeliveringExt extends DeviceExtBase {
  readonly delivery: JobDelivery;
}

export interface JobUploadOptions {
  onProgress?(progress: number): void;
  /** Where the job's preview lies, in the app data folder. */
  previewPath?: string;
}

type OnPass = (action: () => Promise<unknown>) => unknown;
type OnFail = (key: string) => unknown;

/** A model's checks of one action; a guard of its own fulfils it. */
export interface JobGuard<E> {
  run<O>(ext: E, action: (options?: O) => Promise<unknown>, options?: O): Promise<unknown>;
  runSoft<O>(
    ext: E,
    action: (options?: O) => Promise<unknown>,
    onPass: OnPass,
    onFail: OnFail,
    options?: O,
  ): Promise<{ code: -1; key: string } | undefined>;
}

/**
 * A job as the native screens upload, start, pause and cancel it. A model brings its checks and what sends a job. A
 * command that a check refuses fails; a cancel and a pause have none.
 */
export abstract class JobProcessManager<
  E extends DeliveringExt,
  O extends JobUploadOptions = JobUploadOptions,
> extends BaseProcessManager<E> {
  protected abstract readonly uploadChecks: JobGuard<E>;
  protected abstract readonly startChecks: JobGuard<E>;

  /** Brings the prepared job to the machine. */
  protected abstract sendJob(upload: UploadAttempt, options: O): Promise<unknown>;
  protected abstract startJob(): Promise<unknown>;
  /** Until the machine has reported the pause. */
  protected abstract pauseJob(): Promise<unknown>;
  /** The task that was made last for the machine. */
  protected abstract ownTaskId(): string;

  override resolveTaskId(taskId?: string): string {
    return taskId || this.ownTaskId();
  }

  /**
   * With the two callbacks of a soft check, or with the options alone: then a refusal fails the call. The upload
   * itself answers false when a newer one has taken its place.
   */
  uploadGCode(options?: O): Promise<boolean>;
  uploadGCode(onPass: OnPass, onFail: OnFail, options?: O): ReturnType<JobGuard<E>['runSoft']>;
  uploadGCode(first?: OnPass | O, onFail?: OnFail, options?: O): Promise<unknown> {
    const { ext, uploadChecks } = this;
    const ordered = ext.orders.begin('job');
    const upload = (job?: O) => this.uploadJob(ext.delivery.beginJob(ordered), job);
    if (typeof first !== 'function') return uploadChecks.run(ext, upload, first);
    return uploadChecks.runSoft(ext, upload, first, onFail!, options);
  }

  private uploadJob(upload: UploadAttempt, options = {} as O): Promise<boolean> {
    return this.runCommand('uploadGCode', async () => {
      try {
        await this.beginTask();
        const onProgress = (progress: number) => {
          if (upload.isNewest) this.updateUploadProgress(progress);
          options.onProgress?.(progress);
        };
        await this.sendJob(upload, { previewPath: 'task/preview.png', ...options, onProgress });
      } catch (error) {
        this.logger.log('uploadGCode failed before throw', error);
        if (upload.isNewest) {
          this.endUploadInFlight();
          this.setIsLocalTask(false, 'uploadGCode failed');
        }
        throw error;
      }
      if (!upload.isNewest) {
        this.logger.log('uploadGCode stale round, skip state commit');
        return false;
      }
      this.endUploadInFlight();
      this.updateState({ uploadProgress: 100 });
      return true;
    });
  }

  /** A repeated job has its program in its last task. */
  private async beginTask(): Promise<void> {
    const { ext, state, logger } = this;
    const source = ext.againProcess ? state.taskId : undefined;
    await ext.genTaskIdApp(source);
    const taskId = this.ownTaskId();
    const { snCode = '', connected, taskId: reported } = ext.deviceInfo;
    logger.log('uploadGCode after genTaskIdApp', { source: source ?? '', taskId, reported });
    this.resetLifecycleState();
    await this.startUploadingTask({
      taskId,
      instanceId: ext.instanceId,
      snCode,
      isConnected: Boolean(connected),
      elapsedTimeMs: this.state.elapsedTimeMs,
      estimatedTimeSec: this.state.estimatedTimeSec,
    });
  }

  /** Fails when the machine has the job already and does not give it up; the page then goes on showing it. */
  async cancelUploadGCode(): Promise<void> {
    await this.runCommand('cancelUploadGCode', () => this.ext.delivery.cancelUpload());
    this.setIsLocalTask(false, 'cancelUploadGCode');
    this.updateState({ uploadProgress: 0, lastError: null });
  }

  async startProcess(): Promise<void> {
    await this.startChecks.run(this.ext, () => {
      this.updateState({ lastError: null });
      return this.runCommand('startProcess', () => this.startJob());
    });
  }

  override doPauseProcess(): Promise<unknown> {
    return this.pauseJob();
  }

  override doCancelProcess(): Promise<unknown> {
    return this.ext.delivery.cancel();
  }
}
