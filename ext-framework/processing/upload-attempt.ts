/**
 * One upload of a job. It can be cancelled from the first moment on, also while the job is still being packed:
 * whoever works on it asks before each step. It replaces the attempt before it.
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

/** The uploads of one kind to one machine. */
export class Attempts<A extends UploadAttempt = UploadAttempt> {
  private newest?: A;
  private cancels = 0;

  constructor(private readonly create: (previous?: A) => A) {}

  /**
   * Belongs ahead of the checks: what is cancelled while they run must not start. The answer begins the attempt
   * that they allow; one that they refuse replaces no other.
   */
  announce(): () => A {
    const { cancels } = this;
    return () => {
      this.newest = this.create(this.newest);
      if (this.cancels !== cancels) this.newest.cancel();
      return this.newest;
    };
  }

  /** Answers the newest attempt, if there was any. */
  cancel(): A | undefined {
    this.cancels++;
    this.newest?.cancel();
    return this.newest;
  }

  /** The machine is done with what it was sent. */
  forget(): void {
    this.newest = undefined;
  }
}
