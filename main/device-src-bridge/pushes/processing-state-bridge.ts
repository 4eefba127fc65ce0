import { watch } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { begunStages, workingStages } from '@/ext-framework/contract/job-stages';
import { jobStateOf, type ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import type { CurrentDeviceHolder } from '../../device/manager/current-device';
import { tellNative } from './native-side';

/** The native side counts on from the time that it was told last, so a smaller difference doesn't matter. */
const TIME_STEP_MS = 3000;

/** Tells the native side of the current device's job, while it wants to know. */
export class ProcessingStateBridge {
  private processingStateBridgeEnabled = false;
  private processingStateUnsub: (() => void) | undefined;
  /** The stage and the connection that were told last. */
  private lastState = '';
  /** The task that was told last, and whether it is this app's. */
  private lastJob = '';
  /** For a running job, when it would have begun without its pauses; for all others, how long it has run. */
  private lastTime = 0;
  private told?: ProcessingStateSnapshot;

  constructor(
    private readonly device: Pick<CurrentDeviceHolder, 'ext' | 'currentStatus' | 'deviceInfo' | 'connected'>,
  ) {}

  setEnabled(enabled: boolean): true {
    this.processingStateBridgeEnabled = enabled;
    this.rebindProcessingStateListener();
    return true;
  }

  rebindProcessingStateListener(ext: Ext | undefined = this.device.ext.value): void {
    this.processingStateUnsub?.();
    this.processingStateUnsub = undefined;
    this.lastState = '';
    if (!this.processingStateBridgeEnabled) return;
    // The user has left the machine. It may stay connected, but nobody follows it any more. The next one may have no state
    // that would replace its last one: a heat press has none.
    const isSilent = !ext?.processManager && !this.device.currentStatus.value;
    if (isSilent && this.told?.isConnected && this.told.instanceId !== ext?.instanceId) {
      const { taskId, snCode, instanceId } = this.told;
      this.push(jobStateOf('DISCONNECT', { taskId, snCode, instanceId }), 'Failed to push processing state');
    }
    this.processingStateUnsub = ext?.processManager
      ? ext.processManager.onStateChange((state) => this.push(state, 'Failed to push processing state'))
      : this.followStatus();
  }

  /** For models without a process manager: follows the status that the machine reports. */
  private followStatus(): () => void {
    return watch(
      this.device.currentStatus,
      (status) => {
        if (status) this.push(this.describe(status), 'Failed to push processing state (no-pm fallback)');
      },
      { immediate: true },
    );
  }

  private push(state: ProcessingStateSnapshot, failure: string): void {
    const { stage, isConnected, taskId, isLocalTask, isProcessing, uploadProgress, elapsedTimeMs } = state;
    const told = `${stage} ${isConnected}`;
    const job = `${taskId} ${isLocalTask}`;
    // While a job is being sent, the stage may still be that of the job before.
    const isSending = uploadProgress > 0 && uploadProgress < 100;
    // When a machine is connected again, its stage is known before it is known whose job it has.
    const isOtherJob = isProcessing && !isSending && job !== this.lastJob;
    const time = workingStages.includes(stage) ? Date.now() - elapsedTimeMs : elapsedTimeMs;
    // The job may have been paused while the link was lost, which the machine tells only later.
    const isOtherTime =
      begunStages.includes(stage) && !isSending && Math.abs(time - this.lastTime) > TIME_STEP_MS;
    // A large job may already run when its estimate is ready.
    const estimateStep = 1000 * ((state.estimatedTimeSec ?? 0) - (this.told?.estimatedTimeSec ?? 0));
    const isOtherEstimate = isProcessing && !isSending && Math.abs(estimateStep) > TIME_STEP_MS;
    if (told === this.lastState && !isOtherJob && !isOtherTime && !isOtherEstimate) return;
    this.lastState = told;
    this.lastJob = job;
    this.lastTime = time;
    this.told = state;
    void tellNative((to) => to.processingState({ ...state }), failure);
  }

  private describe(status: string): ProcessingStateSnapshot {
    const { ext, deviceInfo, connected } = this.device;
    const { taskId, snCode } = deviceInfo.value;
    return jobStateOf(status, {
      isConnected: connected.value,
      isProcessing: begunStages.includes(status),
      taskId: String(taskId ?? ''),
      snCode: String(snCode ?? ''),
      instanceId: ext.value?.instanceId ?? '',
      isLocalTask: true,
    });
  }
}
