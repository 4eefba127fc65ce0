interface Waiting {
  task: () => Promise<unknown>;
  resolve: (value: unknown) => void;
  reject: (error: unknown) => void;
}

/**
 * Runs tasks in the order they came, at most `concurrency` at a time. A killed queue drops its waiting
 * tasks without settling them: whoever may kill it waits on `drain`.
 */
export class AsyncQueue {
  /** A set, because taking the first item of an array gets slower the longer it is. */
  readonly tasks = new Set<Waiting>();
  running = 0;
  killed = false;
  private drainCallbacks: (() => void)[] = [];
  private paused = false;

  constructor(readonly concurrency = 1) {}

  get length(): number {
    return this.tasks.size;
  }

  pushAsync<T>(task: () => Promise<T> | T): Promise<T> {
    if (this.killed) return Promise.reject(new Error('Queue has been killed'));
    return new Promise<T>((resolve, reject) => {
      this.tasks.add({
        task: async () => task(),
        resolve: resolve as (value: unknown) => void,
        reject,
      });
      this.next();
    });
  }

  drain(): Promise<void> {
    if (this.killed || this.isIdle) return Promise.resolve();
    return new Promise((resolve) => this.drainCallbacks.push(resolve));
  }

  kill(): void {
    this.killed = true;
    this.tasks.clear();
    this.releaseDrain();
  }

  pause(): void {
    this.paused = true;
  }

  resume(): void {
    this.paused = false;
    this.next();
  }

  private get isIdle(): boolean {
    return this.running === 0 && this.tasks.size === 0;
  }

  private next(): void {
    while (!this.killed && !this.paused && this.running < this.concurrency) {
      const [entry] = this.tasks;
      if (!entry) return;
      this.tasks.delete(entry);
      this.running++;
      entry
        .task()
        .then(entry.resolve, (error) => entry.reject(typeof error === 'string' ? new Error(error) : error))
        .finally(() => {
          this.running--;
          this.next();
          if (this.isIdle) this.releaseDrain();
        });
    }
  }

  private releaseDrain(): void {
    const waiters = this.drainCallbacks;
    this.drainCallbacks = [];
    for (const release of waiters) release();
  }
}
