import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { DeliveryProcessManager } from '@/ext-framework/processing/process-manager/delivery-process-manager';
import type { Lr310Ext } from '../device/lr310-ext';
import { toFlag } from '../device/settings';

/** A job as the native screens follow and command it. */
export class Lr310ProcessManager extends DeliveryProcessManager<Lr310Ext> {
  constructor(readonly lr310Ext: Lr310Ext) {
    super(lr310Ext, '[lr310-加工状态机]');
  }

  /** Also starts a job that was uploaded without a start. */
  override doContinueProcess(): Promise<void> {
    return this.doStartProcess();
  }
  override async doStartProcess(taskId?: string): Promise<void> {
    const { lr310Ext: ext } = this;
    // Otherwise the lid, whose state is unknown then, would be blamed.
    if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    // The user may have taken the key out since the upload, so that the machine can't start.
    if (ext.addonStatus.UsbKeyLockStatus === false) raiseCommonError(CommonError.NO_KEY_LOCK);
    // With the check of the lid switched off, the job would go on below an open lid, where somebody may have a hand.
    const isUnchecked = toFlag(ext.deviceInfo.gapCheck) === false && ext.addonStatus.gapStatus !== false;
    if (isUnchecked && this.ownPause.isOthers) assertInLan(ext);
    await ext.deviceCommandPort.startProcessing(taskId);
  }
  override doEstimatedTime(gcodePath?: string): Promise<number> {
    return gcodePath ? this.lr310Ext.estimatedTimeByGcodePath(gcodePath) : super.doEstimatedTime();
  }

  override async fetchDeviceTaskId(): Promise<string> {
    const { activeTaskId, lr310Ext: ext } = this;
    const told = await ext.askTask();
    this.isTaskUntold = told === undefined;
    const taskId = told || (ext.deviceInfo.taskId ?? '');
    // An upload may have begun since the machine answered.
    if (taskId && !this.uploadInFlight && this.activeTaskId === activeTaskId) this.updateState({ taskId });
    return taskId;
  }

  // The stages of an upload, which the job's sender calls.

  beginUploadLifecycle(taskId: string): void {
    const { instanceId, deviceInfo } = this.lr310Ext;
    this.resetLifecycleState();
    void this.startUploadingTask({
      taskId,
      instanceId,
      snCode: String(deviceInfo.snCode ?? ''),
      isConnected: Boolean(deviceInfo.connected),
      elapsedTimeMs: 0,
      estimatedTimeSec: this.known.estimatedTimeSec,
    });
  }

  advanceUploadProgress(fraction: number): void {
    this.updateUploadProgress(fraction);
  }

  completeUploadLifecycle(): void {
    this.endUploadInFlight();
    this.updateState({ uploadProgress: 100 });
  }

  abortUploadLifecycle(): void {
    this.resetLifecycleState();
    this.updateState({ uploadProgress: 0 });
  }
}
