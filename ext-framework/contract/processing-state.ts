import type { MachineState } from './machine-state';

/** The state of a device's current job. */
export interface ProcessingStateSnapshot {
  stage: MachineState;
  /** The status text as the device reported it. */
  rawStatus: string;
  isConnected: boolean;
  isProcessing: boolean;
  isMinimized: boolean;
  /** 0 to 100. */
  uploadProgress: number;
  elapsedTimeMs: number;
  estimatedTimeSec: number | null;
  taskId: string;
  snCode: string;
  instanceId: string;
  updatedAt: number;
  lastError: string | null;
  /** The job was started from this app. */
  isLocalTask: boolean;
}

/** A job that goes on while its page is closed. */
export interface MinimizedTaskState
  extends Pick<
    ProcessingStateSnapshot,
    'instanceId' | 'taskId' | 'stage' | 'rawStatus' | 'isConnected' | 'elapsedTimeMs' | 'estimatedTimeSec'
  > {
  minimizedAt: number;
}
