/** Measures how long a machine has worked on a job, without its pauses. */
export class WorkClock {
  private past = 0;
  private runningSince?: number;

  get isRunning(): boolean {
    return this.runningSince !== undefined;
  }

  get elapsedMs(): number {
    return this.past + (this.runningSince === undefined ? 0 : Date.now() - this.runningSince);
  }

  start(): void {
    this.runningSince ??= Date.now();
  }

  stop(): void {
    this.past = this.elapsedMs;
    this.runningSince = undefined;
  }

  reset(): void {
    this.past = 0;
    this.runningSince = undefined;
  }

  /** Goes on from a known time. Of a machine that works, `since` tells when it had worked for so long. */
  takeUp(elapsedMs: number, since = Date.now()): void {
    this.past = elapsedMs;
    if (this.isRunning) this.runningSince = since;
  }
}
