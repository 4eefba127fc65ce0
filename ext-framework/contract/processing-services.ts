import type { MachineJob } from './machine-job';
import type { MachineState } from './machine-state';
import type { ProcessMode } from './processing';
import type { MinimizedTaskState, ProcessingStateSnapshot } from './processing-state';

/** The processing controller of an extension: its `processing` member. */
export interface ExtProcessing {
  /** Starts framing; takes the program or its path. Fails with "disConnect" when the device is lost first. */
  startWalkBorder(border: string): Promise<unknown>;
  stopWalkBorder(): Promise<unknown>;
  /** Seconds. */
  estimatedTime(): Promise<number | undefined>;
  /**
   * Uploads the job. `onCheckResult` gets "success" or the key of the check that has refused it. If the user has left the
   * processing page, the call may end without any callback, unless it `hasNoPage`. The user's answers to the checks only
   * hold for this upload.
   */
  uploadGCode(
    onProgress: (fraction: number) => void,
    onSuccess: () => void,
    onCheckResult: (result: string) => void,
    options?: { ignoreKeys?: readonly string[]; hasNoPage?: boolean },
  ): Promise<unknown>;
  updateTotalTime(seconds: number): void;
  cancelUploadGCode(): Promise<unknown>;
  pauseProcess(): Promise<unknown>;
  restartProcess(): Promise<unknown>;
  cancelProcess(): Promise<unknown>;
}

/** The `job` of most models. Its operations also have the names that the native screens use. */
export interface ProcessManager extends MachineJob {
  getProcessingState(): ProcessingStateSnapshot;
  /** The id of the task that the device works on, or an empty text. */
  fetchDeviceTaskId(): Promise<string>;
  resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | null | undefined>;
  pauseProcessing(): Promise<unknown>;
  continueProcess(): Promise<unknown>;
  cancelProcessing(taskId?: string): Promise<unknown>;
  getEstimatedTime(gcodePath?: string): Promise<number>;
  startProcess?(): Promise<unknown>;
  cancelUploadGCode?(): Promise<unknown>;
}

/** The minimized jobs. Only for extensions with a process state machine. */
export interface MinimizedProcesses {
  /** False when no job is running. */
  minimize(): boolean;
  /** Answers the removed entry. */
  restore(instanceId?: string): MinimizedTaskState | undefined;
  /** Restores the jobs of all machines, also those from before a restart of the app. */
  restoreAll(): void;
  getMinimizedState(instanceId?: string): MinimizedTaskState | undefined;
  isMinimized(instanceId?: string): boolean;
}

/** The task list of the host's process service. */
export interface TaskListManager {
  getTaskById(taskId: string): TaskListRecord | undefined | Promise<TaskListRecord | undefined>;
  updateProcessInfo(info: {
    id: string;
    timeUse: number;
    totalTime: number;
    countTime: boolean;
    processStartPoint: string;
  }): unknown;
  moveTaskToHistory(taskId: string): unknown;
}

export interface TaskListRecord {
  currentStatus?: MachineState;
  totalTime?: number;
  totalTaskTime?: number;
  processingMode?: ProcessMode;
  isReliefProcess?: boolean;
}

export interface TaskListSnapshot {
  processing?: unknown[];
  history?: unknown[];
  /** Milliseconds since the epoch. */
  updatedAt?: number;
}

export interface ProcessingTaskBridge {
  onTaskListSnapshotChange(listener: (snapshot: TaskListSnapshot) => void): () => void;
}
