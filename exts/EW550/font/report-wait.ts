import { ReportWait } from '@/ext-framework/core/reports/report-wait';
import { fontFailure } from './font-errors';

const TIMEOUT_MS = 90_000;
const POLL_MS = [15_000, 45_000];

/** The machine's report on a supplement that it was told to use. */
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
  /** When to ask the machine while its report is awaited. */
  reportPollDelaysMs?: readonly number[];
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
}

export interface FontWaitOptions extends ReportTimes {
  /** Asks the machine which supplement is active. */
  askActiveSeq(): Promise<number>;
  logWarn(text: string, data: object): void;
}

/** Waits for the report on one supplement. Reports get lost, so the machine is also asked. */
export function waitForFont(fontSeq: number, options: FontWaitOptions): ReportWait<FontReport> {
  const { reportTimeoutMs: limit = TIMEOUT_MS, reportPollDelaysMs: polls = POLL_MS } = options;
  const { askActiveSeq, logWarn, setTimer, clearTimer } = options;
  const taken = (activeSeq: number, text: string): FontReport | undefined => {
    if (wait.isOver || activeSeq < fontSeq) return undefined;
    logWarn(text, { fontSeq, activeSeq });
    return { fontSeq, result: 0, activeSeq };
  };
  const wait: ReportWait<FontReport> = new ReportWait<FontReport>({
    question: {
      at: polls.filter((ms) => ms > 0 && ms < limit),
      ask: async () =>
        taken(await askActiveSeq(), 'EW550 字库中途轮询发现已生效（REPORT 疑似丢帧），提前收尾'),
    },
    limit,
    async atLimit() {
      const activeSeq = await askActiveSeq().catch(() => {
        throw fontFailure('REPORT_TIMEOUT', 'report timeout and fallback query failed');
      });
      const report = taken(activeSeq, 'EW550 字库 REPORT 超时但 GET 显示已生效，按成功处理');
      if (report) return report;
      throw fontFailure('REPORT_TIMEOUT', `report timeout, device activeSeq=${activeSeq} < ${fontSeq}`);
    },
    startTimer:
      setTimer &&
      ((ms, run) => {
        const timer = setTimer(run, ms);
        return () => clearTimer?.(timer);
      }),
  });
  return wait;
}
