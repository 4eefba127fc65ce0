import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import type { DebugProcessManager } from './current-ext';

/** Some managers report more fields than the common ones. */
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
  /** Called if a listener could not be removed at the end. */
  releaseFailed?(error: unknown): void;
}

/** Follows a job. Every listener is called at once with the current state. Returns a function that ends this. */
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
