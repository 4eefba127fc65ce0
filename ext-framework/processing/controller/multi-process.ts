import { failureText } from '@/common/failure-text';
import { hostPage } from '../../contract/host-page';
import { trackEvent } from '../../core/log/track-event';
import { whileAnswered } from '../delivery/answer-watch';
import { type UploadAttempt, UploadAttempts } from '../delivery/upload-attempt';
import { copyProcessSource } from './job-files';
import { JobPreparation } from './job-preparation';
import { partOf, runGuarded, whileConnected } from './machine-requests';
import { postJobMessage } from './message-center';
import type { MachineRequest, ProcessingExt } from './processing-ext';

interface TransferHooks {
  onUploaded(): void;
  onCheckResult(result: string): unknown;
  /** The user has left the page that ordered the upload. */
  isLeft(): boolean;
}

/** Sends a prepared job to the machine, and passes the user's commands on to it. */
export class MultiProcess<E extends ProcessingExt = ProcessingExt> extends JobPreparation<E> {
  private readonly uploads = new UploadAttempts();

  async uploadGCode(
    onProgress: (fraction: number) => void,
    onUploaded: () => void,
    onCheckResult: (result: string) => unknown,
    { hasNoPage, ...answers }: { ignoreKeys?: readonly string[]; hasNoPage?: boolean } = {},
  ): Promise<void> {
    const { ext } = this;
    partOf(ext, 'uploadGCode');
    const { ip } = ext.deviceInfo;
    const job = ext.dataParser;
    const ordered = ext.orders.begin('job');
    let upload: UploadAttempt | undefined;
    this.ignorePing(true, ip);
    this.uploadChecking.value = true;
    let failure = '';
    try {
      await whileConnected(ext, 'disconnect', () =>
        ext.uploadGCode!(
          async (transfer) => {
            // The connection may have been lost while the checks were running.
            if (failure) throw new Error(failure);
            upload = this.uploads.begin(ordered);
            this.isCancelUpload = false;
            this.uploadPercent = 0;
            const isLeft = () => this.isRouterBack && !hasNoPage;
            await this.transferJob(upload, transfer!, { onUploaded, onCheckResult, isLeft });
          },
          (checkName) => {
            failure = checkName;
            return onCheckResult(checkName);
          },
          {
            ...answers,
            processStartPoint: '',
            ...(this.isRepeatProcess.value && { repeated: this.taskId }),
            onProgress: (fraction) => this.showProgress(fraction, onProgress),
          },
        ),
      );
    } catch (error) {
      failure = failureText(error);
      // If the transfer goes on all the same, it must not count as a success later.
      upload?.cancel(error);
      if (upload?.isNewest) this.leaveUpload();
      throw new Error('uploadGCodeError', { cause: error });
    } finally {
      this.uploadChecking.value = false;
      if (job) {
        trackEvent('uploadGCode', {
          ...job.processingModeData,
          processingParams: job.processingParams,
          gCodeSize: ext.gcodeSize,
          status: failure ? 'fail' : 'success',
          message: failure,
        });
      }
      this.ignorePing(false, ip);
    }
    if (!failure) await ext.afterWriteFile?.(true, false);
  }

  private async transferJob(
    upload: UploadAttempt,
    transfer: MachineRequest,
    { onUploaded, onCheckResult, isLeft }: TransferHooks,
  ): Promise<void> {
    const { ext } = this;
    await onCheckResult('success');
    this.canUpdatePage.value = true;
    this.handleSpecialProcessStatus();
    this.resetProcessStatus();
    if (!this.isRepeatProcess.value) this.taskId = '';
    this.currentProcessStatus.value = 'Sending';
    this.uploadChecking.value = false;

    if (isLeft()) return;
    upload.throwIfCancelled();

    this.isDeviceInProcessing.value = false;
    this.stepName.value = 'UPLOAD';
    this.triggerMonitoring = true;
    const isSent = await transfer();
    if (upload.isCancelled) await this.endOnMachine(upload);
    if (isSent === false) throw new Error('replaced by a newer upload');
    if (!this.triggerMonitoring) this.followNewJob();

    this.taskId = ext.taskManager.getTask(ext.deviceInfo.snCode ?? '').id;
    ext.updateDeviceInfo({ taskId: this.taskId });
    onUploaded();
    ext.hasUploadGcode = true;
    this.setIsRepeatProcess(false);
    this.setCanvasSnapshotImg();
  }

  /** The page follows the machine only after the transfer: until then, the machine may report the end of the job before. */
  private followNewJob(): void {
    this.handleSpecialProcessStatus();
    this.triggerMonitoring = true;
    this.followJob();
  }

  /** The cancel came too late for the transfer: the machine has the job and may start it. */
  private async endOnMachine(upload: UploadAttempt): Promise<never> {
    if (upload.isNewest) await partOf(this.ext, 'job').cancelUpload();
    throw upload.signal.reason;
  }

  private showProgress(fraction: number, onProgress: (fraction: number) => void): void {
    if (this.isCancelUpload && this.uploadPercent === 0) {
      // The user has cancelled before the transfer began, and the machine could not be told then.
      this.cancelUploadGCode().catch((error) => this.logger.error('cancelUploadGCode', error));
      this.isCancelUpload = false;
    }
    onProgress(fraction);
    this.uploadPercent = fraction;
  }

  private leaveUpload(): void {
    this.destroyProcessingEvent();
    this.ext.hasUploadGcode = false;
    this.triggerMonitoring = false;
    this.updateStepName('PREVIEW');
  }

  /** Throws when the machine may go on. If it has begun the job and doesn't give it up, the job stays on the page. */
  async cancelUploadGCode(): Promise<void> {
    const { ext } = this;
    this.isCancelUpload = true;
    try {
      await whileAnswered(ext, () => partOf(ext, 'job').cancelUpload());
    } catch (error) {
      this.logger.error('cancelUploadGCode', error);
      if (!this.isAtJob) this.updateStepName('PREVIEW');
      throw error;
    }
    this.updateStepName('PREVIEW');
  }

  /**
   * Cancels the job on the machine. The job on the page only ends when the machine has confirmed that. After a refusal, a
   * failure or no answer, the page goes on as before.
   */
  async cancelProcess(): Promise<void> {
    const { ext } = this;
    this.cancelProcessingLoading.value = true;
    try {
      await whileAnswered(ext, () => partOf(ext, 'job').cancel());
    } catch (error) {
      this.logger.error('cancelProcess', error);
      // The job may still run, so the page goes on following it.
      this.callProcessPage(this.taskId);
      this.followJob();
      throw error;
    } finally {
      this.cancelProcessingLoading.value = false;
    }
    this.handleDeviceEvents('CANCEL_PROCESS');
  }

  async pauseProcess(): Promise<void> {
    const { ext } = this;
    this.pauseProcessingLoading.value = true;
    try {
      await whileAnswered(ext, () => partOf(ext, 'job').pause());
    } catch (error) {
      this.logger.error('pauseProcess', error);
      throw error;
    } finally {
      this.pauseProcessingLoading.value = false;
    }
  }

  async restartProcess(): Promise<void> {
    const { ext } = this;
    const { restartProcessing } = ext;
    await ext.checkProcessing?.();
    if (!restartProcessing) return void (await partOf(ext, 'job').start());
    try {
      await runGuarded(restartProcessing.bind(ext), () => this.updateReadyPopState(true));
    } catch (error) {
      this.updateReadyPopState(false);
      throw error;
    }
  }

  /** The next upload uses the files of the last task. */
  async repeatProcess(): Promise<void> {
    this.setIsRepeatProcess(true);
    this.resetProcessStatus();
    const totalTime = this.totalTime.value;
    if (totalTime !== -1) this.ext.taskDeviceInfo = { totalTime };
  }

  /** The page that opens shows the job that the machine works on, of whichever phone. Repeating then means that job. */
  intoProcessing(): void {
    const { deviceInfo, job } = this.ext;
    // Not every machine reports the task of a native job in its device information.
    this.callProcessPage(String(job?.state.taskId || (deviceInfo.taskId ?? this.taskId)));
    this.followJob();
    this.ext.updateReactiveData('processing.visible', true);
  }

  copyProcessSource(taskId?: string): Promise<string | undefined> {
    return copyProcessSource(this.ext, taskId);
  }

  pushProcessingStatusToMessageCenter(state: string): void {
    postJobMessage(this.ext, state);
  }

  async moveTaskToHistory(taskId = this.taskId): Promise<void> {
    await this.taskListManager.moveTaskToHistory?.(taskId);
  }

  /** A machine that is busy with an upload does not answer pings. */
  ignorePing(isIgnored: boolean, address?: string): void {
    if (!address) return;
    const { ignoresPings = false } = this.ext.config;
    hostPage.QoApi?.ping.isIgnorePingResult(isIgnored || ignoresPings, address);
  }
}
