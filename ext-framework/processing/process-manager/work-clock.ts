/** A machine that works sends reports more often than this, so a longer gap means that the phone has slept. */
const SLEEP_MS = 10_000;
/** For this time after a sleep, a report may be about something that happened during it. */
const FRESH_MS = 30_000;

/** Measures for how long a machine has worked on a job, without its pauses. */
export class WorkClock {
  private elapsed = 0;
  /** The last time when the clock was read, while the machine works. */
  private last?: number;
  /** The time when the phone last woke up, and how long the machine had worked before the phone fell asleep. */
  private wake?: { at: number; before: number };

  get isRunning(): boolean {
    return this.last !== undefined;
  }

  get elapsedMs(): number {
    if (this.last === undefined) return this.elapsed;
    const now = Date.now();
    // The phone's clock may have been set back.
    const passed = Math.max(now - this.last, 0);
    if (passed > SLEEP_MS) this.wake = { at: now, before: this.elapsed };
    this.elapsed += passed;
    this.last = now;
    return this.elapsed;
  }

  start(): void {
    this.last ??= Date.now();
  }

  /** If the job has ended while the phone slept, it has not run for all of that time. Then the estimate is used. */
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

  /** Continues from a known time. For a machine that works, `since` is the time when that value was right. */
  takeUp(elapsedMs: number, since = Date.now()): void {
    this.elapsed = elapsedMs;
    if (this.isRunning) this.last = since;
  }
}
