/**
 * One upload of a job that has passed the checks. To be asked before each step: the user may have withdrawn the upload, or a
 * newer one replaced it.
 */
export class UploadAttempt {
  private readonly abort = new AbortController();
  private isReplaced = false;

  constructor(
    ordered: AbortSignal,
    previous: UploadAttempt | undefined,
    /** When the user has ordered it, on the page's own clock, as the phone's may be set meanwhile. */
    readonly begunAt: number,
  ) {
    if (previous) {
      previous.isReplaced = true;
      previous.cancel(new Error('replaced by a newer upload'));
    }
    // Removed with the upload, as the order may outlive many of them.
    const { signal } = this;
    ordered.addEventListener('abort', () => this.cancel(ordered.reason), { once: true, signal });
  }

  get signal(): AbortSignal {
    return this.abort.signal;
  }

  /** Only the newest attempt may change what is known of the job. */
  get isNewest(): boolean {
    return !this.isReplaced;
  }

  get isCancelled(): boolean {
    return this.signal.aborted;
  }

  cancel(reason: unknown): void {
    this.abort.abort(reason);
  }

  throwIfCancelled(): void {
    this.signal.throwIfAborted();
  }
}

/** The uploads of one kind to one machine. */
export class UploadAttempts {
  private newest?: UploadAttempt;

  /** To be called after the checks, with the signal of the order that began before them. */
  begin(ordered: AbortSignal, begunAt = performance.now()): UploadAttempt {
    // A newer upload may have begun during the checks.
    ordered.throwIfAborted();
    this.newest = new UploadAttempt(ordered, this.newest, begunAt);
    return this.newest;
  }
}
