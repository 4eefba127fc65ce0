/**
 * One upload of a job that the checks have let through. Whoever works on it asks before each step: the user may
 * have withdrawn it, or a newer one taken its place.
 */
export class UploadAttempt {
  /** On the page's own clock: the phone's may be set meanwhile. */
  readonly begunAt = performance.now();
  private readonly abort = new AbortController();
  private isReplaced = false;

  constructor(ordered: AbortSignal, previous?: UploadAttempt) {
    if (previous) {
      previous.isReplaced = true;
      previous.cancel(new Error('replaced by a newer upload'));
    }
    if (ordered.aborted) this.cancel(ordered.reason);
    // The order may outlive many uploads.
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

  /** Belongs behind the checks, with the signal of the order that began ahead of them. */
  begin(ordered: AbortSignal): UploadAttempt {
    // By the time its checks are over, a newer one may have begun.
    ordered.throwIfAborted();
    this.newest = new UploadAttempt(ordered, this.newest);
    return this.newest;
  }
}
