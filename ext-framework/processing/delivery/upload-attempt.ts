/**
 * One upload of a job that has passed the checks. To be asked before each step: the user may have withdrawn the upload, or a
 * newer one replaced it.
 */
export class UploadAttempt {
  /** On the page's own clock, as the phone's may be set meanwhile. */
  readonly begunAt = performance.now();
  private readonly abort = new AbortController();
  private isReplaced = false;

  constructor(ordered: AbortSignal, previous?: UploadAttempt) {
    if (previous) {
      previous.isReplaced = true;
      previous.cancel(new Error('replaced by a newer upload'));
    }
    if (ordered.aborted) this.cancel(ordered.reason);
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
  begin(ordered: AbortSignal): UploadAttempt {
    // A newer upload may have begun during the checks.
    ordered.throwIfAborted();
    this.newest = new UploadAttempt(ordered, this.newest);
    return this.newest;
  }
}
