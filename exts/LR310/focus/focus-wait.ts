import { ReportWait } from '@/ext-framework/core/reports/report-wait';

const OUTCOME_MS = 60_000;

/** How a move of the head has ended, or why its end is no longer waited for. */
export type FocusOutcome = 'finished' | 'stopped' | 'timeout' | 'superseded' | 'aborted';

/** The one move of the head whose end is waited for. */
export class FocusWait {
  sawStarted = false;
  homeFinished = false;
  panelPressed = false;
  private readonly report = new ReportWait<FocusOutcome>({
    condition: () => !this.dropStale(),
    limit: OUTCOME_MS,
    atLimit: () => 'timeout',
  });
  readonly outcome = this.report.outcome;

  constructor(
    readonly isInitOrigin: boolean,
    /** How many reports of an end still belong to earlier moves. */
    public staleDone: number,
    onSettled: (wait: FocusWait) => void,
  ) {
    this.report.onOver(() => onSettled(this));
  }

  get settled(): boolean {
    return this.report.isOver;
  }

  private dropStale(): boolean {
    if (this.staleDone === 0) return false;
    this.staleDone--;
    return true;
  }

  /** For the machine's report that a move has ended. Answers false if that was an earlier one. */
  take(outcome: 'finished' | 'stopped'): boolean {
    return this.report.take(outcome);
  }

  /** Only the first call counts. */
  settle(outcome: FocusOutcome): void {
    this.report.end(outcome);
  }
}
