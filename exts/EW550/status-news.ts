import { failureText } from '@/common/failure-text';
import { backoff, hasPassed, singleFlight, startLimit, withTimeout } from '@/common/timing';
import type { Ew550Ext } from './ew550-ext';

/** For this long after a report, the cloud may still answer with the state before it. */
const NEWS_MS = 3000;
/** After this time, a caller that waits for the state goes on with the known one. */
const ANSWER_MS = 3000;
/** How long the press may be silent before the cloud is asked for its state. The time grows with each question. */
const SILENCE = { base: 10_000, cap: 120_000 };

/**
 * Knows when the press has last reported its state, and asks for it after a silence. If a report got lost, the old state
 * would otherwise stay as long as the connection: a press that has finished would refuse everything, and one that heats
 * would be shown as idle.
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

  /** One question at a time, as a late answer would pass for the answer to the next question. */
  private readonly ask = singleFlight(async (): Promise<void> => {
    const { ext } = this;
    if (!ext.connected) return;
    this.questions++;
    await ext.renewStatus().catch((error) => ext.logWarn('the status is not known anew', failureText(error)));
    this.awaitNext();
  });
}
