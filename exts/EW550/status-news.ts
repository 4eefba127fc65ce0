import { failureText } from '@/common/failure-text';
import { backoff, hasPassed, singleFlight, startLimit, withTimeout } from '@/common/timing';
import type { Ew550Ext } from './ew550-ext';

/** So long behind a report the cloud may still tell the one before. */
const NEWS_MS = 3000;
/** Whoever waits for the state of the press goes by the known one then. */
const ANSWER_MS = 3000;
/** So long a press may tell nothing before the cloud is asked, and asked again. */
const SILENCE = { base: 10_000, cap: 120_000 };

/**
 * When the press has told its state, and whether it may have changed since. A report can be lost, and the state before it
 * would hold as long as the connection does: a press that has long ended its work would refuse everything, and one that
 * heats would be shown as idle.
 */
export class StatusNews {
  private toldAt = Number.NEGATIVE_INFINITY;
  private questions = 0;
  private stopWaiting = () => {};

  constructor(private readonly ext: Ew550Ext) {}

  get isNewest(): boolean {
    return this.ext.connected && !hasPassed(NEWS_MS, this.toldAt);
  }

  noteReport(): void {
    this.toldAt = Date.now();
    this.questions = 0;
  }

  awaitNext(): void {
    this.stopWaiting();
    this.stopWaiting = startLimit(backoff(this.questions + 1, SILENCE), () => void this.renew());
  }

  /** Never fails: without an answer the known state stays. */
  renew(): Promise<void> {
    return withTimeout(this.ask(), ANSWER_MS).catch(() => undefined);
  }

  /** A late answer would pass for that to the next question. */
  private readonly ask = singleFlight(async (): Promise<void> => {
    const { ext } = this;
    if (!ext.connected) return;
    this.questions++;
    await ext.renewStatus().catch((error) => ext.logWarn('the status is not known anew', failureText(error)));
    this.awaitNext();
  });
}
