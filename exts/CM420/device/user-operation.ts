import { failureOf } from '@/ext-framework/core/checks/common-error';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { waitAborted } from '@/ext-framework/core/reports/topic-waits';
import { type MachineRun, MOVE } from '@/ext-framework/core/runs/machine-run';
import type { PartExt } from './cm420-ext';

const OPERATION = 'operation';

export const lidOpened = failureOf({ code: 'CM420_LID_OPEN', msg: 'the lid was opened' });

export function throwIfCanceled(signal?: AbortSignal): void {
  if (signal?.aborted) throw waitAborted(OPERATION);
}

/** The result fails if the lid was opened since, as then somebody may reach in. */
export function watchLid(ext: Pick<PartExt, 'deviceInfo'>): () => void {
  const { lidState: wasOpen } = ext.deviceInfo;
  return () => {
    if (!wasOpen && ext.deviceInfo.lidState) throw lidOpened;
  };
}

/** A measurement, an area photo or a test of the inkjet head, which the user can end. A new one ends the one before. */
export class UserOperation {
  private current?: MachineRun;
  private cancels = 0;

  constructor(private readonly ext: PartExt<'checkIdle' | 'runs'>) {}

  get signal(): AbortSignal | undefined {
    return this.current?.signal;
  }

  /**
   * To be called before the checks of an operation. The result fails if the operation was cancelled since, or the lid
   * opened.
   */
  watchChecks(kind = OPERATION): () => void {
    const isCancelled = this.ext.runs.watchCancel(kind);
    const assertNoHand = watchLid(this.ext);
    return () => {
      if (isCancelled()) throw waitAborted(OPERATION);
      assertNoHand();
    };
  }

  /** For a move that may have to wait: it must not begin if the user has cancelled what it waits for, or left. */
  watchTap(): () => void {
    const { cancels } = this;
    const assertWanted = this.watchChecks(MOVE);
    return () => {
      if (cancels !== this.cancels) throw waitAborted(OPERATION);
      assertWanted();
    };
  }

  /** The user can cancel from the first check on. */
  async run<T>(work: (signal: AbortSignal) => Promise<T>, assertWanted = this.watchChecks()): Promise<T> {
    await this.ext.runs.aheadOfMove(() => this.ext.checkIdle());
    assertWanted();
    const operation = this.ext.runs.begin(OPERATION, { second: 'ends' });
    this.current = operation;
    try {
      return await this.ext.runs.move(async () => {
        throwIfCanceled(operation.signal);
        return this.lead(operation, work);
      });
    } finally {
      if (this.current === operation) this.current = undefined;
      await operation.end();
    }
  }

  /** Waits for earlier moves. It ends when the user leaves the machine, from the first check on. */
  async photograph<T>(take: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { runs } = this.ext;
    const assertWanted = this.watchChecks(MOVE);
    await runs.aheadOfMove(() => this.ext.checkIdle());
    assertWanted();
    return runs.move((run) => this.lead(run, take));
  }

  /** If the lid has ended the run, or the machine refuses to move below an open one, the user is told so. */
  private async lead<T>(run: MachineRun, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    try {
      return await work(run.signal);
    } catch (error) {
      const isRefusedByLid = isRefusal(error) && this.ext.deviceInfo.lidState;
      throw isRefusedByLid || run.signal.reason === lidOpened ? lidOpened : error;
    }
  }

  cancel(): void {
    this.cancels++;
    this.ext.runs.cancel(waitAborted(OPERATION), OPERATION);
  }
}
