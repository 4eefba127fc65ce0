import type { ToldOfJob } from '../../core/state/told-of-job';
import type { DeliveringExt } from '../delivery/delivering-ext';
import type { UploadAttempt } from '../delivery/upload-attempt';
import type { JobDesign } from '../job/prepared-job';
import { DeliveryProcessManager } from './delivery-process-manager';

export interface JobUploadOptions {
  onProgress?(progress: number): void;
  /** The task to run again, by default the last one. */
  repeated?: string;
}

interface HeldOrder {
  againProcess?: boolean;
  design?: JobDesign;
  release(): void;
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
 * A job as the native screens upload, start, pause and cancel it. A model brings its checks and sends the job. A command
 * fails when a check refuses it; a cancel and a pause have no checks.
 */
export abstract class JobProcessManager<
  E extends DeliveringExt,
  O extends JobUploadOptions = JobUploadOptions,
> extends DeliveryProcessManager<E> {
  protected abstract readonly uploadChecks: JobGuard<E>;
  protected abstract readonly startChecks: JobGuard<E>;

  protected get toldOfJob(): ToldOfJob<unknown> | undefined {
    return undefined;
  }
  /** Brings the prepared job to the machine. */
  protected abstract sendJob(upload: UploadAttempt, options: O): Promise<unknown>;
  protected abstract startJob(taskId?: string): Promise<unknown>;
  /** The task that was made last for the machine. */
  protected abstract ownTaskId(): string;

  override resolveTaskId(taskId?: string): string {
    return taskId || this.ownTaskId();
  }

  /**
   * Takes the two callbacks of a soft check, or the options alone: then the call fails when a check refuses it. The upload
   * itself answers false when a newer one has taken its place.
   */
  uploadGCode(options?: O): Promise<boolean>;
  uploadGCode(onPass: OnPass, onFail: OnFail, options?: O): ReturnType<JobGuard<E>['runSoft']>;
  async uploadGCode(first?: OnPass | O, onFail?: OnFail, options?: O): Promise<unknown> {
    const { ext, uploadChecks } = this;
    const ordered = ext.orders.begin('job');
    const orderedAt = performance.now();
    // Read first: if the next job is prepared while the checks run, the mark of a repetition is removed.
    const { againProcess } = ext;
    const release = await ext.programs.hold(ordered, { names: this.jobFiles, told: this.toldOfJob });
    const { design } = ext.programs;
    const upload = async (job?: O) =>
      this.uploadJob(ext.delivery.beginJob(ordered, orderedAt), { againProcess, design, release }, job);
    try {
      if (typeof first !== 'function') return await uploadChecks.run(ext, upload, first);
      return await uploadChecks.runSoft(ext, upload, first, onFail!, options);
    } finally {
      release();
    }
  }

  private uploadJob(
    upload: UploadAttempt,
    { againProcess, design: checked, release }: HeldOrder,
    options = {} as O,
  ): Promise<boolean> {
    return this.runCommand('uploadGCode', async () => {
      try {
        await this.beginTask(upload, againProcess ? (options.repeated ?? this.state.taskId) : undefined);
        release();
        const { ext, uploadChecks } = this;
        const design = ext.programs.sent?.design;
        // Another job may have been prepared since the checks. It is sent instead, so it is checked as well.
        if (design && design !== checked)
          await ext.programs.judgeSent(() =>
            uploadChecks.run(ext, async () => upload.throwIfCancelled(), options),
          );
        const onProgress = (progress: number) => {
          if (upload.isNewest) this.updateUploadProgress(progress);
          options.onProgress?.(progress);
        };
        await this.sendJob(upload, { ...options, onProgress });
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

  /** A repeated job takes its program from its last task. */
  private async beginTask(upload: UploadAttempt, source?: string): Promise<void> {
    const { ext, logger } = this;
    await ext.genTaskIdApp(source);
    // This may have waited for the preparation of another machine's job.
    upload.throwIfCancelled();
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
      estimatedTimeSec: this.known.estimatedTimeSec,
    });
  }

  override async start(taskId?: string): Promise<void> {
    const { delivery, orders } = this.ext;
    const ordered = orders.begin('job');
    const { taskAtWork } = delivery;
    await this.startChecks.run(this.ext, () => {
      ordered.throwIfAborted();
      delivery.assertStillAt(taskAtWork, taskId);
      return super.start(taskId);
    });
  }
  startProcess(): Promise<void> {
    return this.start();
  }
  override doStartProcess(taskId?: string): Promise<unknown> {
    return this.startJob(taskId);
  }
}
