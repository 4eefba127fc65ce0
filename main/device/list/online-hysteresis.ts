export interface HysteresisSample {
  /** What to show. */
  value: boolean;
  /** A missed answer that does not show yet. */
  suppressed: boolean;
  flipped: boolean;
  /** Too soon after the last sample to count as another miss. */
  deduped: boolean;
  missCount: number;
}

interface Entry {
  displayed: boolean;
  missCount: number;
  lastSampleAt: number;
}

export interface HysteresisOptions {
  /** After how many missed answers in a row a machine is shown as offline. */
  confirmCount?: number;
  minSampleGapMs?: number;
}

/**
 * Shows a machine as online at once, but as offline only after several missed answers, so that one lost answer doesn't show.
 */
export class OnlineHysteresis {
  readonly confirmCount: number;
  readonly minSampleGapMs: number;
  private readonly entries = new Map<string, Entry>();
  private readonly totals = { suppressed: 0, flips: 0, deduped: 0 };

  constructor({ confirmCount = 3, minSampleGapMs = 1000 }: HysteresisOptions = {}) {
    this.confirmCount = confirmCount;
    this.minSampleGapMs = minSampleGapMs;
  }

  get stats(): { suppressed: number; flips: number; deduped: number } {
    return { ...this.totals };
  }

  push(key: string, online: boolean, now = Date.now()): HysteresisSample {
    const sample = { value: online, suppressed: false, flipped: false, deduped: false, missCount: 0 };
    const entry = this.entries.get(key);
    if (!entry || online || !entry.displayed) {
      if (entry && entry.displayed !== online) {
        sample.flipped = true;
        this.totals.flips++;
      }
      this.entries.set(key, { displayed: online, missCount: 0, lastSampleAt: now });
      return sample;
    }
    // `abs`, because the clock may have been set back since.
    if (Math.abs(now - entry.lastSampleAt) < this.minSampleGapMs) {
      this.totals.deduped++;
      return { ...sample, value: true, deduped: true, missCount: entry.missCount };
    }
    entry.lastSampleAt = now;
    const missCount = entry.missCount + 1;
    if (missCount < this.confirmCount) {
      entry.missCount = missCount;
      this.totals.suppressed++;
      return { ...sample, value: true, suppressed: true, missCount };
    }
    entry.displayed = false;
    entry.missCount = 0;
    this.totals.flips++;
    return { ...sample, flipped: true, missCount };
  }

  /** Forgets all machines but these. */
  retain(keys: Iterable<string>): void {
    const kept = new Set(keys);
    for (const key of this.entries.keys()) if (!kept.has(key)) this.entries.delete(key);
  }

  reset(): void {
    this.entries.clear();
  }
}
