import { DeviceCancellation } from '@/ext-framework/core/reports/topic-waits';

/** Ends an operation that the user no longer wants, or the app on his behalf. */
export class DeviceOperationCancelledError extends DeviceCancellation {
  override readonly name = 'DeviceOperationCancelledError';

  constructor(
    /** "scan" or "motion". */
    readonly operationType: string,
    message = `${operationType} operation cancelled by user`,
  ) {
    super(message);
  }
}

/** Another phone is using the printer for a run of its own by now, which must not be ended. */
export class TakenOverError extends DeviceOperationCancelledError {
  constructor() {
    super('motion', 'the head was moved by another phone');
  }
}

/** A cancellation is no failure: it is passed on to the code that has begun the operation. */
export function isCancellation(error: unknown): boolean {
  const { name, isDeviceCancellation } = (error ?? {}) as Partial<DeviceOperationCancelledError>;
  return isDeviceCancellation === true || name === 'DeviceOperationCancelledError';
}

export function throwIfAborted(signal: AbortSignal | undefined, operationType: string): void {
  if (signal?.aborted) throw new DeviceOperationCancelledError(operationType);
}

/** Ends at once when the signal is aborted, whatever becomes of the task. */
export function unlessAborted<T>(task: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return task;
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(new DeviceOperationCancelledError('motion'));
    if (signal.aborted) onAbort();
    signal.addEventListener('abort', onAbort, { once: true });
    task.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort));
  });
}
