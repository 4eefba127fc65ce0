import type { UvPrinter } from '../uv-printer';
import { CancellableTask } from './cancellable-task';

const TAG = '=> useCancellableOperation';

type OperatedPrinter = Pick<
  UvPrinter,
  'activeCancellationTask' | 'cisSessionAbort' | 'appContext' | 'instanceId' | 'logInfo' | 'logError'
>;

/** One kind of operation of a printer. Only one of them runs at a time. */
export class CancellableOperation {
  /** The most recent task, also after its end: if it was cancelled, its late steps must not go on. */
  private latest?: CancellableTask;

  constructor(
    private readonly ext: OperatedPrinter,
    private readonly operationType: string,
  ) {}

  get task(): CancellableTask | undefined {
    return this.latest;
  }

  get isRunning(): boolean {
    return this.latest !== undefined && !this.latest.isDisposed;
  }

  startTask(): CancellableTask {
    const { ext, operationType } = this;
    if (this.isRunning) {
      const text = `A ${operationType} task is already running. Dispose it first.`;
      throw new Error(`[useCancellableOperation] ${text}`);
    }
    const task = new CancellableTask(operationType, {
      info: (...values) => ext.logInfo(...values),
      error: (...values) => ext.logError(...values),
    });
    this.latest = task;
    ext.activeCancellationTask = task;
    ext.logInfo(TAG, `Task started [${operationType}]`);
    return task;
  }

  async completeTask(): Promise<void> {
    const { ext, latest } = this;
    if (!latest) return;
    if (!latest.isDisposed) ext.logInfo(TAG, `Task completed [${this.operationType}]`);
    // The code that has cancelled the task may still be stopping the printer.
    await latest.dispose();
    if (ext.activeCancellationTask === latest) ext.activeCancellationTask = null;
  }

  /** Runs a step, unless the operation is cancelled or the user has turned to another printer. */
  async guard<T>(step: () => Promise<T>): Promise<T> {
    this.check();
    try {
      return await step();
    } finally {
      // A step that was stopped by a cancel has not failed.
      this.check();
    }
  }

  private check(): void {
    const { ext, latest } = this;
    const { instanceId: activeInstanceId } = ext.appContext;
    const { instanceId: extInstanceId } = ext;
    const isLeft = activeInstanceId && activeInstanceId !== extInstanceId;
    // A picture may be ordered from a printer that isn't the active one. Its scan ends by itself when the user leaves that
    // printer.
    if (isLeft && !ext.cisSessionAbort && latest && !latest.isCancelled) {
      const text = `Instance switched away, auto-cancel [${this.operationType}]`;
      ext.logInfo(TAG, text, { activeInstanceId, extInstanceId });
      latest.cancel();
    }
    latest?.throwIfCancelled();
  }
}

export const useCancellableOperation = (ext: OperatedPrinter, operationType: string) =>
  new CancellableOperation(ext, operationType);
