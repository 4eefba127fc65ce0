/** Longer than the machine keeps silent while the page runs. */
const SLEEP_MS = 10_000;
/** So soon after a sleep the news may be older than it. */
const FRESH_MS = 30_000;

/** Measures how long a machine has worked on a job, without its pauses. */
export class WorkClock {
  private elapsed = 0;
  /** When it was read last, of a machine that works. */
  private last?: number;
  /** When the phone woke last, and how long the machine had worked when it fell asleep. */
  private wake?: { at: number; before: number };

  get isRunning(): boolean {
    return this.last !== undefined;
  }

  get elapsedMs(): number {
    if (this.last === undefined) return this.elapsed;
    const now = Date.now();
    // Somebody may have set the phone's clock back.
    const passed = Math.max(now - this.last, 0);
    if (passed > SLEEP_MS) this.wake = { at: now, before: this.elapsed };
    this.elapsed += passed;
    this.last = now;
    return this.elapsed;
  }

  start(): void {
    this.last ??= Date.now();
  }

  /** What has ended while the phone slept has not worked for all that time: then the estimate is nearer. */
  stop(estimateMs = 0): void {
    const { elapsedMs, wake } = this;
    const isEndUnseen = wake && estimateMs > 0 && Date.now() - wake.at < FRESH_MS;
    this.elapsed = isEndUnseen ? Math.max(Math.min(elapsedMs, estimateMs), wake.before) : elapsedMs;
    this.last = this.wake = undefined;
  }

  reset(): void {
    this.elapsed = 0;
    this.last = this.wake = undefined;
  }

  /** Goes on from a known time. Of a machine that works, `since` tells when it had worked for so long. */
  takeUp(elapsedMs: number, since = Date.now()): void {
    this.elapsed = elapsedMs;
    if (this.isRunning) this.last = since;
  }
}
