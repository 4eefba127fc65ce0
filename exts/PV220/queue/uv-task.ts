import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { UvDeviceTask } from '../api/task-answers';

/** A task as the printer's queue or history has it. */
export type UvTask = UvDeviceTask & {
  name?: string;
  processingMode?: ProcessMode;
  /** Seconds. */
  estimateTime?: number;
  /** From which pass on it was printed, when a power loss had cut it off. */
  continuePassNumber?: number;
  autoCutMode?: string;
  headType?: number;
};

/** The printer is at it. The waiting ones count from 0. */
export const PROCESSING_INDEX = -1;

/** What the printer tells by itself of the task that it is at. */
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
