import { startLimit, TimeoutError } from '@/common/timing';

/** Reports get lost, so the machine is also asked. */
export interface MachineQuestion<R> {
  /** So many ms after the start of the wait. */
  readonly at: readonly number[];
  /** An answer of nothing lets the wait go on. */
  ask(): Promise<R | undefined>;
}

export interface ReportWaitOptions<R> {
  /** Reports for which it is false are passed over. */
  condition?(report: R): boolean;
  /** In ms. Without one, somebody has to end the wait. */
  limit?: number;
  /** How the wait ends when its time is over; it fails by what this throws. A report that still comes counts. */
  atLimit?(): R | Promise<R>;
  signal?: AbortSignal;
  /** What the wait fails with once the signal is aborted: by default the signal's reason. */
  abortError?(reason: unknown): unknown;
  question?: MachineQuestion<R>;
  /** Answers what stops the timer. */
  startTimer?(ms: number, run: () => void): () => void;
}

/** Somebody waits for a machine's report. The first end counts. */
export class ReportWait<R> {
  readonly outcome: Promise<R>;
  isOver = false;
  private resolve!: (report: R) => void;
  private reject!: (reason: unknown) => void;
  private readonly cleanups: (() => void)[] = [];

  constructor(private readonly options: ReportWaitOptions<R> = {}) {
    this.outcome = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    // It may fail before anybody listens.
    this.outcome.catch(() => undefined);
    this.follow(options.signal);
    if (!this.isOver) this.startTimers();
  }

  /** Runs once the wait has ended, before anybody hears of it. */
  onOver(cleanUp: () => void): void {
    if (this.isOver) cleanUp();
    else this.cleanups.push(cleanUp);
  }

  private follow(signal?: AbortSignal): void {
    const { abortError = (reason: unknown) => reason } = this.options;
    const onAbort = () => this.fail(abortError(signal!.reason));
    if (signal?.aborted) onAbort();
    else signal?.addEventListener('abort', onAbort);
    this.onOver(() => signal?.removeEventListener('abort', onAbort));
  }

  private startTimers(): void {
    const { limit, atLimit, question, startTimer = startLimit } = this.options;
    const start = (ms: number, run: () => void) => this.onOver(startTimer(ms, run));
    for (const ms of question?.at ?? []) start(ms, () => void this.ask(question!));
    if (limit === undefined) return;
    start(limit, () => {
      if (atLimit) new Promise<R>((resolve) => resolve(atLimit())).then(this.end, this.fail);
      else this.fail(new TimeoutError(`no report within ${limit}ms`));
    });
  }

  /** A machine that doesn't answer may still report. */
  private async ask(question: MachineQuestion<R>): Promise<void> {
    const report = await question.ask().catch(() => undefined);
    if (report !== undefined) this.end(report);
  }

  /** A report has come. Answers whether it is the one that is waited for. */
  take = (report: R): boolean => {
    if (this.isOver || this.options.condition?.(report) === false) return false;
    this.end(report);
    return true;
  };

  end = (report: R): void => {
    if (this.leave()) this.resolve(report);
  };

  fail = (reason: unknown): void => {
    if (this.leave()) this.reject(reason);
  };

  /** Nobody waits any more, and the outcome stays open. Answers whether somebody did. */
  leave(): boolean {
    if (this.isOver) return false;
    this.isOver = true;
    for (const cleanUp of this.cleanups) cleanUp();
    return true;
  }
}
