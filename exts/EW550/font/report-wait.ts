import { type FailureRecord, fontFailure } from './font-errors';

const TIMEOUT_MS = 90_000;
const POLL_MS = [15_000, 45_000];

/** The machine's word on a supplement that it was told to take. */
export interface FontReport {
  fontSeq: number;
  /** 0 once the supplement is active. */
  result: number;
  detail?: string;
  activeSeq?: number;
  glyphCount?: number;
}

/** In ms. */
export interface ReportTimes {
  reportTimeoutMs?: number;
  /** When the machine is asked meanwhile. */
  reportPollDelaysMs?: readonly number[];
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
}

export interface ReportWaitOptions extends ReportTimes {
  /** Asks the machine which supplement is active. */
  askActiveSeq(): Promise<number>;
  logWarn(text: string, data: object): void;
}

/** Waits for the report on one supplement. Reports get lost, so the machine is also asked. */
export class ReportWait {
  readonly outcome: Promise<FontReport>;
  isOver = false;
  private resolve!: (report: FontReport) => void;
  private reject!: (failure: FailureRecord) => void;
  private readonly timers: unknown[];
  private readonly clearTimer: (timer: unknown) => void;

  constructor(
    readonly fontSeq: number,
    private readonly options: ReportWaitOptions,
  ) {
    this.outcome = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    // It may fail before anybody waits for it.
    this.outcome.catch(() => undefined);
    const { reportTimeoutMs: limit = TIMEOUT_MS, reportPollDelaysMs: polls = POLL_MS } = options;
    const {
      setTimer = (run: () => void, ms: number): unknown => setTimeout(run, ms),
      clearTimer = (timer: unknown) => clearTimeout(timer as number),
    } = options;
    this.clearTimer = clearTimer;
    const delays = [...polls.filter((ms) => ms > 0 && ms < limit), limit];
    this.timers = delays.map((ms) => setTimer(() => this.ask(ms === limit), ms));
  }

  end(outcome: FontReport | FailureRecord): void {
    if (this.isOver) return;
    this.isOver = true;
    for (const timer of this.timers) this.clearTimer(timer);
    if ('fontSeq' in outcome) this.resolve(outcome);
    else this.reject(outcome);
  }

  private async ask(isLast: boolean): Promise<void> {
    const { fontSeq, options } = this;
    let activeSeq: number;
    try {
      activeSeq = await options.askActiveSeq();
    } catch {
      if (isLast) this.end(fontFailure('REPORT_TIMEOUT', 'report timeout and fallback query failed'));
      return;
    }
    if (this.isOver) return;
    if (activeSeq >= fontSeq) {
      const text = isLast
        ? 'EW550 字库 REPORT 超时但 GET 显示已生效，按成功处理'
        : 'EW550 字库中途轮询发现已生效（REPORT 疑似丢帧），提前收尾';
      options.logWarn(text, { fontSeq, activeSeq });
      this.end({ fontSeq, result: 0, activeSeq });
    } else if (isLast) {
      const message = `report timeout, device activeSeq=${activeSeq} < ${fontSeq}`;
      this.end(fontFailure('REPORT_TIMEOUT', message));
    }
  }
}
