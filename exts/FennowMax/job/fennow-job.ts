import { failureText } from '@/common/failure-text';
import { isSafePathPart } from '@/common/ids';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { MachineJob } from '@/ext-framework/contract/machine-job';
import { jobStateOf, type ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { JobFile } from '@/ext-framework/processing/job/prepared-job';
import { MachineSilence } from '@/ext-framework/processing/process-manager/machine-silence';
import { watchForUnseenEnd } from '@/ext-framework/processing/process-manager/unseen-end';
import { actionGuards } from '../checks/guards';
import type { FennowMaxExt } from '../device/fennow-max-ext';

/** The jobs of a Fennow Max. It has no record of them: what the machine reports is all that is known. */
export class FennowJob implements MachineJob {
  private followedTask = '';
  private readonly silence: MachineSilence;

  constructor(private readonly ext: FennowMaxExt) {
    this.silence = new MachineSilence(ext, () => ext.processing.readState());
    watchForUnseenEnd(
      ext,
      () => {
        const { reportedTaskId: taskId } = ext.work;
        return taskId ? taskId === ext.processor.ownTaskId() : undefined;
      },
      { reportsEnds: true },
    );
    ext.on('UPDATE_DEVICE_INFO', this.followTask, this);
  }

  private followTask(): void {
    const { work, deviceInfo } = this.ext;
    const { reportedTaskId: taskId } = work;
    if (taskId === this.followedTask || !jobStages.includes(deviceInfo.currentStatus ?? '')) return;
    this.followedTask = taskId;
    // It may have been changed while the job was on its way.
    this.ext.processor.warnOfOtherHead();
    this.takeUpOwn(taskId).catch((error) => this.ext.logError('takeUpOwn', failureText(error)));
  }

  /** Of a job that this app has sent before its new start only the files are left. */
  private async takeUpOwn(taskId: string): Promise<void> {
    const { appDataPath, fileHelper, delivery } = this.ext;
    if (!taskId || !isSafePathPart(taskId)) return;
    if (await fileHelper.exists(`${appDataPath}/task/${taskId}/${JobFile.program}`)) delivery.takeUp(taskId);
  }

  get state(): ProcessingStateSnapshot {
    const { deviceInfo, instanceId, work } = this.ext;
    const { currentStatus = 'IDLE', connected, snCode = '' } = deviceInfo;
    const { reportedTaskId: taskId } = work;
    return jobStateOf(currentStatus, { isConnected: Boolean(connected), taskId, snCode, instanceId });
  }

  get isMachineSilent(): MachineJob['isMachineSilent'] {
    return this.silence.isSilent;
  }

  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void {
    const { ext } = this;
    const tell = () => listener(this.state);
    ext.on('UPDATE_DEVICE_INFO', tell);
    tell();
    return () => ext.off('UPDATE_DEVICE_INFO', tell);
  }

  /** By the machine's own button only: here it is said what stands in the way. */
  async start(): Promise<void> {
    await actionGuards.continueProcess.run(this.ext, () =>
      this.ext.logInfo('the machine waits for its button'),
    );
  }
  pause(): Promise<void> {
    return this.silence.listenToHalt(() => this.ext.delivery.pause());
  }
  cancel(): Promise<void> {
    return this.silence.listenToHalt(() => this.ext.delivery.cancel());
  }
  cancelUpload(): Promise<void> {
    return this.silence.listen(() => this.ext.delivery.cancelUpload());
  }
  abandon(): void {
    this.ext.delivery.abandon();
  }
  forget(): void {
    this.ext.delivery.forget();
    this.ext.programs.forget();
  }
}
