import { activeProcessingStages } from './job-stages';
import type { MachineState } from './machine-state';

/** The state of a device's current job. */
export interface ProcessingStateSnapshot {
  stage: MachineState;
  /** The status text as the device reported it. */
  rawStatus: string;
  isConnected: boolean;
  isProcessing: boolean;
  isMinimized: boolean;
  /** From 0 to 100. */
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

/** The state of a job by the status word of the machine. `known` adds what else is known. */
export function jobStateOf(
  status: string,
  known: Partial<ProcessingStateSnapshot> = {},
): ProcessingStateSnapshot {
  return {
    stage: status as MachineState,
    rawStatus: status,
    isConnected: false,
    isProcessing: activeProcessingStages.includes(status),
    isMinimized: false,
    uploadProgress: 0,
    elapsedTimeMs: 0,
    estimatedTimeSec: null,
    taskId: '',
    snCode: '',
    instanceId: '',
    updatedAt: Date.now(),
    lastError: null,
    isLocalTask: false,
    ...known,
  };
}

/** A job that goes on while its page is closed. */
export interface MinimizedTaskState
  extends Pick<
    ProcessingStateSnapshot,
    'instanceId' | 'taskId' | 'stage' | 'rawStatus' | 'isConnected' | 'elapsedTimeMs' | 'estimatedTimeSec'
  > {
  minimizedAt: number;
}
