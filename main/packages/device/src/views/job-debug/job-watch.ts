import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import type { DebugProcessManager } from './current-ext';

/** Some managers tell more of their state than the common ones. */
export type JobSnapshot = ProcessingStateSnapshot & {
  normalizedStatus?: string;
  isWalkBordering?: boolean;
  canStart?: boolean;
  canPause?: boolean;
  canCancel?: boolean;
};

export interface JobListeners {
  state(state: JobSnapshot): void;
  time(elapsedMs: number, state: JobSnapshot): void;
  step(step: string, state: JobSnapshot): void;
  progress(percent: number, state: JobSnapshot): void;
  /** Hears of what could not be released at the end. */
  releaseFailed?(error: unknown): void;
}

/** Follows a job until the result is called. Every listener hears of the present at once. */
export function watchJob(manager: DebugProcessManager, listeners: JobListeners): () => void {
  const removers = [
    manager.onStateChange((state) => listeners.state(state)),
    manager.onTimeChange?.(listeners.time),
    manager.onStepChange?.(listeners.step),
    manager.onUploadProgressChange?.(listeners.progress),
  ];
  return () => {
    for (const remove of removers) {
      try {
        remove?.();
      } catch (error) {
        listeners.releaseFailed?.(error);
      }
    }
  };
}
