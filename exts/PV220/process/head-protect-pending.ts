/*
 * Keeps one record in the printer's reactive data that tells whether head care is pending. It
 * starts before the print has a task, is tied to the task id later, and ends with a logged reason.
 * Each change writes the whole record anew.
 */
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { HeadProtectPlan } from '../checks/precheck-notes';

/** The printer cares for its heads before a print that the user has started in spite of a refusal. */
export interface HeadProtectPending {
  active: boolean;
  /** Milliseconds since 1970. */
  startedAt: number;
  /**
   * Empty until the print has its task.
   */
  taskId: string;
  plan: HeadProtectPlan | null;
}

type Printer = Pick<DeviceExtBase, 'reactiveData' | 'updateReactiveData' | 'logInfo'>;

const FIELD = 'headProtectPending';
const TAG = '[PV220HeadProtect]';
const none: HeadProtectPending = { active: false, startedAt: 0, taskId: '', plan: null };

/**
 * The defaults fill whatever is missing, so readers get a complete record even before the first
 * start.
 */
export const headProtectPending = ({ reactiveData }: Pick<Printer, 'reactiveData'>): HeadProtectPending => ({
  ...none,
  ...(reactiveData[FIELD] as Partial<HeadProtectPending> | undefined),
});

export function startHeadProtectPending(ext: Printer, plan: HeadProtectPlan | null): void {
  ext.logInfo(TAG, 'pending started', plan);
  ext.updateReactiveData(FIELD, { active: true, startedAt: Date.now(), taskId: '', plan });
}

/** From now on this state ends with the task. */
export function tieHeadProtectPending(ext: Printer, taskId: string): void {
  const pending = headProtectPending(ext);
  // Prints without pending head care are tied too, and must not leave their id here.
  if (pending.active) ext.updateReactiveData(FIELD, { ...pending, taskId });
}

export type HeadProtectEnd = 'expired' | 'cleanResult' | 'disconnect' | 'startFailed' | 'taskTerminal';

export function endHeadProtectPending(ext: Printer, reason: HeadProtectEnd): void {
  const { active, taskId } = headProtectPending(ext);
  // Several paths may report an end; only the first one is logged and written.
  if (!active) return;
  ext.logInfo(TAG, 'pending ended', { reason, taskId });
  ext.updateReactiveData(FIELD, { ...none });
}
