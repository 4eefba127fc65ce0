import { DeviceOperationCancelledError } from '../motion/cancellation';

interface TaskLogger {
  info(...values: unknown[]): void;
  error(...values: unknown[]): void;
}

/**
 * A task that can be cancelled, and that has to be tidied up in the end. Cancelling it doesn't tidy it up, nor the other way
 * round.
 */
export class CancellableTask {
  private cancelled = false;
  private disposal?: Promise<void>;
  private cancelCallbacks: (() => void)[] = [];
  private disposeCallbacks: (() => unknown)[] = [];

  constructor(
    readonly operationType: string,
    private readonly logger: TaskLogger,
  ) {}

  get isCancelled(): boolean {
    return this.cancelled;
  }
  get isDisposed(): boolean {
    return this.disposal !== undefined;
  }

  cancel(): void {
    if (this.cancelled) return;
    this.cancelled = true;
    const callbacks = this.cancelCallbacks;
    this.cancelCallbacks = [];
    for (const callback of callbacks) {
      try {
        callback();
      } catch (error) {
        this.logger.error(`[pv220][cancellable] cancel callback error [${this.operationType}]`, error);
      }
    }
  }

  /** Runs the callback at once if the task is already cancelled. */
  onCancel(callback: () => void): void {
    if (this.cancelled) callback();
    else this.cancelCallbacks.push(callback);
  }

  throwIfCancelled(): void {
    if (!this.cancelled) return;
    this.logger.info('=> CancellableTask', `Cancellation detected [${this.operationType}]`);
    throw new DeviceOperationCancelledError(this.operationType);
  }

  onDispose(callback: () => unknown): void {
    this.disposeCallbacks.push(callback);
  }

  /** Further calls wait for the same end. */
  dispose(): Promise<void> {
    this.disposal ??= Promise.resolve().then(() => this.tidyUp());
    return this.disposal;
  }

  /** Runs the callbacks one after another, even if some of them fail. */
  private async tidyUp(): Promise<void> {
    const { operationType, cancelled, disposeCallbacks } = this;
    if (disposeCallbacks.length) {
      const details = { callbackCount: disposeCallbacks.length, cancelled };
      this.logger.info('=> CancellableTask', `Disposing [${operationType}]`, details);
    }
    for (const callback of disposeCallbacks) {
      try {
        await callback();
      } catch (error) {
        this.logger.error('=> CancellableTask', `Dispose callback error [${operationType}]`, error);
      }
    }
    this.disposeCallbacks = [];
  }
}
