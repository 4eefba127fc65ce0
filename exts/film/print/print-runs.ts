/** The tasks whose print data the phone makes and sends now. */
export class PrintRuns {
  /** One for each task. */
  private readonly controllers = new Map<string, AbortController>();

  constructor(
    /** Cancels the task at the printer, which would wait for the rest of its data for ever. */
    readonly cancel: (taskId: string) => Promise<unknown>,
  ) {}

  begin(taskId: string): void {
    this.controllers.set(taskId, new AbortController());
  }
  end(taskId: string): void {
    this.controllers.delete(taskId);
  }

  signalOf(taskId: string): AbortSignal | undefined {
    return this.controllers.get(taskId)?.signal;
  }
  isStopped(taskId: string): boolean {
    return this.signalOf(taskId)?.aborted ?? false;
  }

  /** Answers whether the phone was working on it. */
  stop(taskId: string): boolean {
    const isUnderWay = this.controllers.has(taskId) && !this.isStopped(taskId);
    this.controllers.get(taskId)?.abort();
    return isUnderWay;
  }
}
