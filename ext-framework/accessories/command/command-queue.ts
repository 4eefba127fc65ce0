/** Runs one command at a time. Urgent ones go before all others that wait, but never interrupt a running one. */
export class CommandQueue {
  private readonly urgent: (() => Promise<void>)[] = [];
  private readonly ordinary: (() => Promise<void>)[] = [];
  private isRunning = false;

  enqueue<T>(task: () => Promise<T>, priority = false): Promise<T> {
    return new Promise((resolve, reject) => {
      const waiting = priority ? this.urgent : this.ordinary;
      waiting.push(() => Promise.resolve().then(task).then(resolve, reject));
      void this.runNext();
    });
  }

  private async runNext(): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    for (let run = this.take(); run; run = this.take()) await run();
    this.isRunning = false;
  }

  private take(): (() => Promise<void>) | undefined {
    return this.urgent.shift() ?? this.ordinary.shift();
  }
}
