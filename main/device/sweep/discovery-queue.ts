import { createAbortHandle } from '@/common/abort-handle';
import { AsyncQueue } from '@/common/queue';

const TASKS_AT_ONCE = 50;

/** Only one search of the LAN runs at a time: each start ends the one before. */
export class DiscoveryQueue {
  private queue: AsyncQueue | undefined;
  private abort: ReturnType<typeof createAbortHandle> | undefined;

  /** `service` is the native discovery, which listens until it is disposed. */
  constructor(private readonly service: { dispose(): unknown }) {}

  get isRunning(): boolean {
    return this.queue !== undefined;
  }

  /** The tasks of a new search, and the signal that tells them when it is stopped. */
  start(): { queue: AsyncQueue; signal: AbortSignal } {
    this.dispose();
    this.queue = new AsyncQueue(TASKS_AT_ONCE);
    this.abort = createAbortHandle();
    return { queue: this.queue, signal: this.abort.signal };
  }

  dispose(): void {
    this.abort?.cancel();
    this.queue?.kill();
    this.abort = undefined;
    this.queue = undefined;
    this.service.dispose();
  }
}
