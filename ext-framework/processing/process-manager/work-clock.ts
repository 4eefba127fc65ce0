/** Measures how long a machine has worked on a job, without its pauses. */
export class WorkClock {
  private elapsed = 0;
  /** When it was read last, of a machine that works. */
  private last?: number;

  get isRunning(): boolean {
    return this.last !== undefined;
  }

  get elapsedMs(): number {
    if (this.last === undefined) return this.elapsed;
    const now = Date.now();
    // Somebody may have set the phone's clock back.
    this.elapsed += Math.max(now - this.last, 0);
    this.last = now;
    return this.elapsed;
  }

  start(): void {
    this.last ??= Date.now();
  }

  stop(): void {
    this.elapsed = this.elapsedMs;
    this.last = undefined;
  }

  reset(): void {
    this.elapsed = 0;
    this.last = undefined;
  }

  /** Goes on from a known time. Of a machine that works, `since` tells when it had worked for so long. */
  takeUp(elapsedMs: number, since = Date.now()): void {
    this.elapsed = elapsedMs;
    if (this.isRunning) this.last = since;
  }
}
