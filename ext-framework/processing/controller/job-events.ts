import { isSafePathPart } from '@/common/ids';
import type { DeviceInfo } from '../../contract/device-info';
import { jobStages } from '../../contract/job-stages';
import { JobClock } from './job-clock';
import type { ProcessingExt } from './processing-ext';

/** The machine's Wi-Fi module has lost the connection to the main controller, so the job is gone. */
const CONTROLLER_LOST = 'S21';

/** Updates the processing page while `ext.job` goes on, and finds a job that is already running. */
export class JobEvents<E extends ProcessingExt = ProcessingExt> extends JobClock<E> {
  /** By the machine's state. States without an entry change nothing. */
  private readonly reactions: Readonly<Record<string, (state: string) => void>> = {
    BEFORE_START: (state) => {
      this.currentProcessStatus.value = state;
      this.isIgnoreFinishProcessState = false;
      this.isIgnoreCancelProcessState = false;
      if (this.stepName.value !== 'UPLOAD') return;
      this.resetTimeUse();
      this.stepName.value = 'PROCESSING';
      this.showReadyPop.value = true;
    },
    HEAT_STARTED: (state) => {
      this.currentProcessStatus.value = state;
      this.showReadyPop.value = false;
      this.pressHeatingVisible.value = true;
    },
    WAIT_START: () => {
      this.currentProcessStatus.value = 'START_PROCESS';
    },
    WAIT_PRINT: () => {
      this.currentProcessStatus.value = 'START_PROCESS';
    },
    START_PROCESS: (state) => {
      this.currentProcessStatus.value = state;
      this.showReadyPop.value = false;
      this.pressHeatingVisible.value = false;
      this.isDeviceInProcessing.value = true;
      this.isProcessingPaused.value = false;
      this.isProcessingFinished.value = false;
      this.isProcessingCanceled.value = false;
      if (!this.ext.taskDeviceInfo.canvasSnapshotImg) this.setCanvasSnapshotImg();
      void this.startTimer();
    },
    PAUSE_PROCESS: (state) => {
      this.currentProcessStatus.value = state;
      this.isProcessingPaused.value = true;
      this.lostAt = undefined;
      this.pauseTimer();
    },
    FINISH_PROCESS: (state) => {
      if (this.isIgnoreFinishProcessState) return;
      this.currentProcessStatus.value = state;
      this.isProcessingFinished.value = true;
      this.isDeviceInProcessing.value = false;
      this.stepName.value = 'Finish';
      this.endMonitoring();
    },
    CANCEL_PROCESS: (state) => {
      if (this.isIgnoreCancelProcessState) return;
      this.currentProcessStatus.value = state;
      this.isProcessingCanceled.value = true;
      this.showReadyPop.value = false;
      this.endMonitoring();
    },
    IDLE: (state) => {
      if (this.isIgnoreCancelProcessState) return;
      this.currentProcessStatus.value = state;
      this.endMonitoring();
    },
    DISCONNECT: (state) => {
      this.showReadyPop.value = false;
      this.pressHeatingVisible.value = false;
      this.lostAt = this.currentProcessStatus.value === 'START_PROCESS' ? Date.now() : undefined;
      this.lostTask ||= this.ext.job?.state.taskId ?? '';
      this.currentProcessStatus.value = state;
      this.pauseTimer();
      this.triggerMonitoring = false;
    },
    drain: (state) => {
      this.currentProcessStatus.value = state;
    },
    CUTTING: (state) => {
      this.currentProcessStatus.value = state;
    },
  };

  constructor(ext: E) {
    super(ext);
    ext.on('connected', () => this.onReconnected());
  }

  /** Follows the job again that the page showed when the connection was lost. */
  private onReconnected(): void {
    if (this.currentProcessStatus.value !== 'DISCONNECT') return;
    this.triggerMonitoring = true;
    const { jobState: state } = this;
    // Some machines report their state only later.
    if (state && state !== 'DISCONNECT') this.handleDeviceEvents(state);
  }

  /** What the machine is doing. Undefined until it has reported. */
  private get jobState(): string | undefined {
    const { stage, rawStatus } = this.ext.job?.state ?? {};
    return rawStatus === CONTROLLER_LOST ? rawStatus : rawStatus && stage;
  }

  protected get isAtJob(): boolean {
    return !this.ext.measuring && jobStages.includes(this.jobState ?? '');
  }

  /** Called for every change of the device information. `ext.job` already knows the change then. */
  setupProcessingEvent(report: DeviceInfo): void {
    if (!this.triggerMonitoring) return;
    this.isConnected.value = this.ext.job?.state.isConnected ?? false;
    // If the report has no status, the known one may still be that of the job before.
    if (report.currentStatus) this.followJob();
  }

  protected followJob(): void {
    const { jobState: state, currentProcessStatus } = this;
    if (!this.triggerMonitoring || !state) return;
    if (state === 'DISCONNECT' && this.ext.config.ignoresLostConnection) return;
    this.preciseProcessState.value = state;
    const event = state === CONTROLLER_LOST ? 'CANCEL_PROCESS' : this.ownEndOf(state);
    // The page still follows a cancelled job whose end was not confirmed. This report confirms it.
    const isConfirmed = event === 'CANCEL_PROCESS';
    if (event !== currentProcessStatus.value || isConfirmed) this.handleDeviceEvents(event);
  }

  /**
   * After a lost connection, the machine may report that the job of another phone is finished. That says nothing about the
   * job of this page.
   */
  private ownEndOf(state: string): string {
    const { taskId } = this.ext.job!.state;
    const isOthers = taskId !== '' && this.lostTask !== '' && taskId !== this.lostTask;
    return state === 'FINISH_PROCESS' && isOthers ? 'IDLE' : state;
  }

  handleDeviceEvents(state: string): void {
    if (Object.hasOwn(this.reactions, state)) this.reactions[state]!(state);
  }

  private endMonitoring(): void {
    this.pressHeatingVisible.value = false;
    this.triggerMonitoring = false;
    this.pauseTimer();
    this.destroyProcessingEvent();
    this.setFinishTimeUse();
  }

  setCanvasSnapshotImg(): void {
    const { canvasSnapshotImg } = this;
    if (canvasSnapshotImg) this.ext.taskDeviceInfo = { canvasSnapshotImg };
  }

  /** Shows the job that the machine is running. */
  callProcessPage(taskId: string): void {
    if (!this.isAtJob) return;
    this.takeTaskId(taskId);
    this.lostTask = '';
    this.stepName.value = 'PROCESSING';
    this.isIgnoreFinishProcessState = false;
    this.isIgnoreCancelProcessState = false;
    this.triggerMonitoring = true;
  }

  /** Finds a running job again after the page was reloaded. */
  async checkIsRestart(taskId?: string): Promise<void> {
    const { ext } = this;
    if (this.hasCalculateGCode || this.totalTime.value !== -1 || !taskId || !ext.isMobile) return;
    this.takeTaskId(taskId);
    ext.taskManager.checkTaskExist(ext);
    this.isDeviceInProcessing.value = true;
    this.stepName.value = 'PROCESSING';

    const record = await this.taskListManager.getTaskById?.(taskId);
    if (record) {
      this.totalTime.value = record.totalTime ?? -1;
      this.totalTaskTime.value = record.totalTaskTime ?? -1;
      this.processingMode.value = record.processingMode ?? this.processingMode.value;
      this.isReliefProcess.value = record.isReliefProcess ?? false;
    }
    this.updateTimeDisplay();
    // Also without a record, as the page would otherwise go on showing a job that has ended.
    this.triggerMonitoring = true;
    this.handleDeviceEvents(this.jobState || record?.currentStatus || '');
  }

  /** The id comes from outside, and becomes the name of a folder. If it isn't safe, the job counts as the temporary task. */
  private takeTaskId(taskId: string): void {
    this.taskId = isSafePathPart(taskId) ? taskId : '';
  }

  /**
   * Starts or resumes the timer of the job. For a job that was found again, `elapsed` is the number of seconds that it has
   * run.
   */
  async startTimer(taskId?: string, elapsed = 0): Promise<void> {
    await this.checkIsRestart(taskId);
    const { jobState: state } = this;
    if (!state || state === 'START_PROCESS') {
      // The machine went on working while the connection was lost.
      this.runTimer(this.lostAt);
      this.lostAt = undefined;
    } else if (state === 'PAUSE_PROCESS') this.holdTimer(elapsed);
  }

  /** Sets the timer for a job that has already run for `elapsed` seconds. */
  async setStartTime(elapsed: number, taskId: string): Promise<void> {
    await this.startTimer(taskId, elapsed);
    if (this.isShowCountTime.value) this.timer?.setStart(this.hasGenerateTotalTime, elapsed);
    else this.timer?.setTimeUse(elapsed);
  }
}
