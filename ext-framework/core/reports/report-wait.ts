import { startLimit, TimeoutError } from '@/common/timing';

/** A question to the machine during the wait, as reports may get lost. */
export interface MachineQuestion<R> {
  /** The times of the question, in ms after the start of the wait. */
  readonly at: readonly number[];
  /** Undefined lets the wait go on. */
  ask(): Promise<R | undefined>;
}

export interface ReportWaitOptions<R> {
  /** Reports for which this is false are ignored. */
  condition?(report: R): boolean;
  /** In ms. Without a limit, the caller has to end the wait. */
  limit?: number;
  /** Gives the result when the time is over. If it throws, the wait fails. While it runs, a report still counts. */
  atLimit?(): R | Promise<R>;
  signal?: AbortSignal;
  /** The error for an aborted signal. By default the signal's reason. */
  abortError?(reason: unknown): unknown;
  question?: MachineQuestion<R>;
  /** Starts a timer, and answers a function that stops it. */
  startTimer?(ms: number, run: () => void): () => void;
}

/** A wait for a report of the machine. Whatever ends it first counts. */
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
    // The wait may fail before anybody listens, which must not count as unhandled.
    this.outcome.catch(() => undefined);
    this.follow(options.signal);
    if (!this.isOver) this.startTimers();
  }

  /** Runs when the wait has ended, before its result is known to others. */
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

  /** If the machine doesn't answer, its report may still come. */
  private async ask(question: MachineQuestion<R>): Promise<void> {
    const report = await question.ask().catch(() => undefined);
    if (report !== undefined) this.end(report);
  }

  /** To be called for each report. Answers whether it is the expected one. */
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

  /** Ends the wait without a result. Answers whether it was still running. */
  leave(): boolean {
    if (this.isOver) return false;
    this.isOver = true;
    for (const cleanUp of this.cleanups) cleanUp();
    return true;
  }
}
