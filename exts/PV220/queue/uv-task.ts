import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { UvDeviceTask } from '../api/task-answers';

/** A task as the printer's queue or history has it. */
export type UvTask = UvDeviceTask & {
  name?: string;
  processingMode?: ProcessMode;
  /** Seconds. */
  estimateTime?: number;
  /** The pass from which the print was continued after a power loss. */
  continuePassNumber?: number;
  autoCutMode?: string;
  headType?: number;
};

/** The index of the task that the printer works on. Waiting tasks count from 0. */
export const PROCESSING_INDEX = -1;

/** What the printer reports by itself about its present task. */
export interface UvTaskUpdate {
  id?: string;
  currentPrintPass?: number;
  /** Seconds. */
  processingTime?: number;
}

export interface CreatedTask {
  code: number;
  msg: string;
  taskId?: string;
}
