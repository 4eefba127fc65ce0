import { waitAborted } from '@/ext-framework/core/reports/topic-waits';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import type { PartExt } from './cm420-ext';

const OPERATION = 'operation';

export function throwIfCanceled(signal?: AbortSignal): void {
  if (signal?.aborted) throw waitAborted(OPERATION);
}

/** A measurement or an area photo, which the user can end. A new one ends the one before. */
export class UserOperation {
  private current?: MachineRun;

  constructor(private readonly ext: PartExt<'checkIdle' | 'runs'>) {}

  get signal(): AbortSignal | undefined {
    return this.current?.signal;
  }

  /** A cancel counts from the first check on. */
  async run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const isCancelled = this.ext.runs.watchCancel(OPERATION);
    await this.ext.checkIdle();
    if (isCancelled()) throw waitAborted(OPERATION);
    const operation = this.ext.runs.begin(OPERATION, { second: 'ends' });
    this.current = operation;
    try {
      return await this.ext.runs.move(async () => {
        throwIfCanceled(operation.signal);
        return work(operation.signal);
      });
    } finally {
      if (this.current === operation) this.current = undefined;
      await operation.end();
    }
  }

  cancel(): void {
    this.ext.runs.cancel(waitAborted(OPERATION), OPERATION);
  }
}
