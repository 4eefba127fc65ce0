import type { Logger } from '@/common/log';
import { IntervalTimer } from '@/common/timing';
import { activeProcessingStages, begunStages, endStages } from '../../contract/job-stages';
import type { MachineState } from '../../contract/machine-state';
import { jobStateOf, type ProcessingStateSnapshot } from '../../contract/processing-state';
import { ProcessingTaskStore, type UploadingTask } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { Listeners } from './listeners';
import { writeTaskState } from './task-journal';
import { WorkClock } from './work-clock';

const TIME_WRITE_INTERVAL_MS = 5000;
/** Machines tell whole seconds, so a smaller difference doesn't count. */
const MACHINE_TIME_STEP_MS = 1000;

/** What is known of the job of one machine. Listeners are told each change, and a record of it outlasts the page. */
export class ProcessState<E extends DeviceExtBase = DeviceExtBase> {
  private static taskStore = new ProcessingTaskStore();

  /** The state after the last change. */
  protected known = jobStateOf('IDLE', { rawStatus: '' });
  /** The task that this app is handling. */
  activeTaskId?: string;
  protected readonly logger: Logger;

  private readonly stateListeners: Listeners<[ProcessingStateSnapshot]>;
  private readonly timeListeners: Listeners<[elapsedMs: number, ProcessingStateSnapshot]>;
  private readonly stepListeners: Listeners<[MachineState, ProcessingStateSnapshot]>;
  private readonly uploadListeners: Listeners<[progress: number, ProcessingStateSnapshot]>;

  protected readonly clock = new WorkClock();
  private readonly timeWrites = new IntervalTimer(TIME_WRITE_INTERVAL_MS, () => this.writeElapsedTime());
  /** The job has ended: the machine's next run is another job. */
  protected isJobOver = false;
  protected uploadInFlight = false;
  protected isLocalTask = false;

  constructor(
    protected readonly ext: E,
    tag: string,
  ) {
    this.logger = ext.createLogger(tag);
    this.stateListeners = new Listeners('State', this.logger);
    this.timeListeners = new Listeners('Time', this.logger);
    this.stepListeners = new Listeners('Step', this.logger);
    this.uploadListeners = new Listeners('UploadProgress', this.logger);
  }

  static getTaskStore(): ProcessingTaskStore {
    return ProcessState.taskStore;
  }

  static setTaskStore(store: ProcessingTaskStore): void {
    ProcessState.taskStore = store;
  }

  destroy(): void {
    this.stopElapsedTimer();
    this.stateListeners.clear();
    this.timeListeners.clear();
    this.stepListeners.clear();
    this.uploadListeners.clear();
  }

  /** Whether further jobs can wait on the machine while it works. */
  protected get hasQueue(): boolean {
    return false;
  }

  /** Whether the machine works on another phone's job, in place of this app's or before it. */
  protected get isAtAnotherTask(): boolean {
    return false;
  }

  /** The machine doesn't have this app's new job yet: what it reports is about something else. */
  get isUploading(): boolean {
    return this.uploadInFlight;
  }

  /** For models whose task ids need looking up. */
  resolveTaskId(taskId?: string): string {
    return taskId ?? '';
  }

  get state(): Readonly<ProcessingStateSnapshot> {
    return this.getProcessingState();
  }

  getProcessingState(): ProcessingStateSnapshot {
    const { instanceId, deviceInfo, minimizedProcessManager } = this.ext;
    return {
      ...this.known,
      elapsedTimeMs: this.clock.elapsedMs,
      snCode: deviceInfo.snCode ?? '',
      instanceId,
      isMinimized: minimizedProcessManager?.isMinimized() ?? false,
    };
  }

  getCurrentTaskId(): string {
    return this.resolveTaskId(this.activeTaskId ?? this.ext.deviceInfo.taskId);
  }

  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void {
    return this.stateListeners.add(listener, this.getProcessingState());
  }
  onTimeChange(listener: (elapsedMs: number, state: ProcessingStateSnapshot) => void): () => void {
    const state = this.getProcessingState();
    return this.timeListeners.add(listener, state.elapsedTimeMs, state);
  }
  onStepChange(listener: (stage: MachineState, state: ProcessingStateSnapshot) => void): () => void {
    const state = this.getProcessingState();
    return this.stepListeners.add(listener, state.stage, state);
  }
  onUploadProgressChange(listener: (progress: number, state: ProcessingStateSnapshot) => void): () => void {
    const state = this.getProcessingState();
    return this.uploadListeners.add(listener, state.uploadProgress, state);
  }

  updateState(patch: Partial<ProcessingStateSnapshot>, notifyTimeChange = false): void {
    const before = this.known;
    const { connected, currentStatus = '' } = this.ext.deviceInfo;
    const next = { ...before, isConnected: Boolean(connected), rawStatus: currentStatus, ...patch };
    this.known = {
      ...next,
      updatedAt: Date.now(),
      isProcessing: activeProcessingStages.includes(next.stage),
      isLocalTask: this.isLocalTask,
    };
    const { stage, uploadProgress, elapsedTimeMs, estimatedTimeSec } = this.known;
    const isNewStage = stage !== before.stage;
    const isNewTime = elapsedTimeMs !== before.elapsedTimeMs;
    if (uploadProgress >= 100) this.endUploadInFlight();
    this.leaveMinimized();
    const snapshot = this.getProcessingState();
    this.logger.log('updateState', snapshot);

    this.stateListeners.notify(snapshot);
    if (isNewStage) this.stepListeners.notify(stage, snapshot);
    if (isNewStage || isNewTime || estimatedTimeSec !== before.estimatedTimeSec) this.syncToDB(snapshot);
    if (uploadProgress !== before.uploadProgress) this.uploadListeners.notify(uploadProgress, snapshot);
    if (notifyTimeChange || isNewTime) this.timeListeners.notify(snapshot.elapsedTimeMs, snapshot);
  }

  /** The user has minimised one job, not the one that another phone has given the machine since. */
  private leaveMinimized(): void {
    const { minimizedProcessManager: minimized } = this.ext;
    const { taskId } = this.known;
    const left = minimized?.getMinimizedState()?.taskId;
    // A printer also tells of the prints that wait.
    if (!this.hasQueue && taskId && left && left !== taskId) minimized!.restore();
  }

  private syncToDB(snapshot: ProcessingStateSnapshot): void {
    const taskId = this.getCurrentTaskId();
    const isCancelled = snapshot.stage === 'CANCEL_PROCESS';
    const isDuringUpload = this.isUploading;
    // Without a queue, this reports that the job before was cancelled, not the one that is being sent.
    if (!taskId || (isCancelled && isDuringUpload && !this.hasQueue)) return;
    const minimized = this.ext.minimizedProcessManager?.getMinimizedState();
    // If the machine reports the end of another phone's job, this app's job has ended unseen before that.
    const isOthersEnd =
      !this.hasQueue &&
      endStages.includes(snapshot.stage) &&
      snapshot.taskId !== '' &&
      snapshot.taskId !== taskId;
    // While the machine works on another phone's job, this app's job has not begun: its record must not change, or its end
    // would be reported later.
    const isOthersRun = begunStages.includes(snapshot.stage) && this.isLocalTask && this.isAtAnotherTask;
    if (!isOthersEnd && !isOthersRun) writeTaskState(ProcessState.taskStore, taskId, snapshot, minimized);
    if (isCancelled && !isDuringUpload) this.activeTaskId = undefined;
  }

  // The time that the machine has worked on the job.

  startElapsedTimer(): void {
    if (this.clock.isRunning) return;
    if (this.isJobOver) {
      this.clock.reset();
      // An idle machine may only have rested between two steps of the same job.
      if (this.known.stage === 'IDLE') void this.takeMachineTime();
    }
    this.isJobOver = false;
    this.clock.start();
    this.timeWrites.start();
  }

  stopElapsedTimer(): void {
    this.timeWrites.stop();
    if (!this.clock.isRunning) return;
    this.clock.stop((this.known.estimatedTimeSec ?? 0) * 1000);
    this.writeElapsedTime();
  }

  /** Asks the machine how long it has worked on the job. NaN when it doesn't tell. */
  protected async readWorkedMs(): Promise<number> {
    return Number.NaN;
  }

  /** Takes the machine's own time: the job may have begun or been paused unseen, or belong to another phone. */
  protected async takeMachineTime(): Promise<void> {
    const { activeTaskId } = this;
    if (this.uploadInFlight) return;
    const elapsedMs = await this.readWorkedMs().catch(() => Number.NaN);
    if (this.activeTaskId === activeTaskId) this.correctTime(elapsedMs);
  }

  protected correctTime(elapsedMs: number): void {
    if (!(Math.abs(elapsedMs - this.clock.elapsedMs) > MACHINE_TIME_STEP_MS)) return;
    this.clock.takeUp(elapsedMs);
    this.updateState({ elapsedTimeMs: elapsedMs });
  }

  private writeElapsedTime(): void {
    this.known.elapsedTimeMs = this.clock.elapsedMs;
    this.syncToDB(this.getProcessingState());
  }

  endUploadInFlight(): void {
    if (!this.uploadInFlight) return;
    this.uploadInFlight = false;
    this.logger.log('endUploadInFlight');
  }

  setIsLocalTask(isLocalTask: boolean, reason: string, details?: object): void {
    this.isLocalTask = isLocalTask;
    const { stage, taskId } = this.known;
    const { activeTaskId } = this;
    this.logger.log('_isLocalTask changed', { reason, isLocalTask, stage, taskId, activeTaskId, ...details });
  }

  // An upload of this app. The managers call these around their own.

  /** To be called before each upload, or the time of the job before would run on. */
  resetLifecycleState(): void {
    this.logger.log('resetLifecycleState start');
    this.stopElapsedTimer();
    this.clock.reset();
    this.known.elapsedTimeMs = 0;
    this.uploadInFlight = false;
    this.setIsLocalTask(false, 'resetLifecycleState');
    this.logger.log('resetLifecycleState end');
  }

  async startUploadingTask({
    initialUploadProgress = 1,
    ...task
  }: Omit<UploadingTask, 'isMinimized' | 'minimizedAt'> & { initialUploadProgress?: number }): Promise<void> {
    const { taskId, estimatedTimeSec } = task;
    // The user has minimised the page of the job before, not that of this one.
    this.ext.minimizedProcessManager?.restore();
    this.activeTaskId = taskId;
    this.uploadInFlight = true;
    this.setIsLocalTask(true, 'startUploadingTask');
    const uploadProgress = toPercent(initialUploadProgress);
    this.updateState({ taskId, estimatedTimeSec, lastError: null, uploadProgress }, true);
    const record = { ...task, isMinimized: false, minimizedAt: null };
    try {
      await changeTasks(() => ProcessState.taskStore.ensureUploadingTaskRecord(record));
    } catch (error) {
      this.logger.error('startUploadingTask sync db failed', error);
    }
  }

  /** A value up to 1 counts as a fraction, unless it is an exact percentage. */
  updateUploadProgress(value: number, isExact = false): void {
    const isFraction = !isExact && value <= 1;
    const uploadProgress = toPercent(isFraction ? value * 100 : value);
    if (uploadProgress !== this.known.uploadProgress) this.updateState({ uploadProgress });
  }
}

function toPercent(value: number): number {
  return Number.isFinite(value) ? Math.min(Math.max(Math.round(value), 0), 100) : 0;
}
