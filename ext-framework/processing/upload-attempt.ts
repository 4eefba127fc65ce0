/**
 * One upload of a job. It can be cancelled from the first moment on, also while the job is still being packed:
 * whoever works on it asks before each step. Give it the attempt before it, which it replaces:
 * `attempt = new UploadAttempt(attempt)`.
 */
export class UploadAttempt {
  private readonly abort = new AbortController();
  private isReplaced = false;

  constructor(previous?: UploadAttempt) {
    if (!previous) return;
    previous.isReplaced = true;
    previous.cancel();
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

  cancel(): void {
    this.abort.abort(new Error('canceled'));
  }

  throwIfCancelled(): void {
    this.signal.throwIfAborted();
  }
}
