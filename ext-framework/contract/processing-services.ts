import type { ProcessingStateSnapshot } from './processing-state';

/** The processing controller of an extension: its `processing` member. */
export interface ExtProcessing {
  /** Starts framing; takes the program or its path. Fails with "disConnect" when the device is lost first. */
  startWalkBorder(border: string): Promise<unknown>;
  stopWalkBorder(): Promise<unknown>;
  /** Seconds. */
  estimatedTime(): Promise<number | undefined>;
  /**
   * Uploads the job. `onCheckResult` gets "success" or the key of the check that refused; the call may
   * end without any callback when the user has left the processing page.
   */
  uploadGCode(
    onProgress: (fraction: number) => void,
    onSuccess: () => void,
    onCheckResult: (result: string) => void,
  ): Promise<unknown>;
  updateTotalTime(seconds: number): void;
  cancelUploadGCode(): Promise<unknown>;
  pauseProcess(): Promise<unknown>;
  restartProcess(): Promise<unknown>;
  cancelProcess(): Promise<unknown>;
}

/** The process state machine of an extension; some models have none. */
export interface ProcessManager {
  getProcessingState(): ProcessingStateSnapshot;
  /** Calls the listener at once and at every change; returns the function that removes it. */
  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void;
  /** The task that the device works on, or the empty text. */
  fetchDeviceTaskId(): Promise<string>;
  resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | null | undefined>;
  pauseProcessing(): Promise<unknown>;
  continueProcess(): Promise<unknown>;
  cancelProcessing(taskId?: string): Promise<unknown>;
  getEstimatedTime(gcodePath?: string): Promise<number>;
  startProcess?(): Promise<unknown>;
  cancelUploadGCode?(): Promise<unknown>;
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
