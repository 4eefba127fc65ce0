import { HEAD_POLL_DEFAULT_MS, HEAD_POLL_MIN_MS } from '../model/limits';

type Log = (event: string, details?: object) => void;

export interface PollRequest {
  /** The page or component that wants to know. */
  owner?: string;
  intervalMs?: number;
}

/** Polls the printer while a page needs that. Pages that are open at the same time share one timer. */
export class SharedPolling {
  private readonly owners = new Map<string, number>();
  private timer?: ReturnType<typeof setInterval>;
  private intervalMs = HEAD_POLL_DEFAULT_MS;

  constructor(
    private readonly poll: () => Promise<unknown>,
    private readonly log: Log,
  ) {}

  start({ owner, intervalMs = HEAD_POLL_DEFAULT_MS }: PollRequest): { ok: boolean } {
    if (!owner) return { ok: false };
    this.owners.set(owner, (this.owners.get(owner) ?? 0) + 1);
    this.intervalMs = Math.max(HEAD_POLL_MIN_MS, intervalMs);
    this.log('poll.start', { owner, intervalMs: this.intervalMs });
    if (!this.timer) this.startTimer();
    return { ok: true };
  }

  private startTimer(): void {
    this.log('poll.timerStarted', { intervalMs: this.intervalMs });
    // The timer goes on after a sleep of the phone, as the pages are still open then.
    this.timer = setInterval(() => this.poll(), this.intervalMs);
    void this.poll();
  }

  stop({ owner }: PollRequest): { ok: boolean } {
    if (!owner) return { ok: false };
    const left = (this.owners.get(owner) ?? 0) - 1;
    if (left > 0) this.owners.set(owner, left);
    else this.owners.delete(owner);
    this.log('poll.stop', { owner, left: Math.max(left, 0) });
    if (!this.owners.size) this.stopTimer('noOwner');
    return { ok: true };
  }

  private stopTimer(reason: string): void {
    if (this.timer === undefined) return;
    clearInterval(this.timer);
    this.timer = undefined;
    this.log('poll.timerStopped', { reason });
  }

  forgetAll(reason: string): void {
    this.owners.clear();
    this.stopTimer(reason);
  }
}
