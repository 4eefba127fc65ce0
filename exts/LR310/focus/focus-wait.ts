import { ReportWait } from '@/ext-framework/core/reports/report-wait';

const OUTCOME_MS = 60_000;

/** How a move of the head ended, or why nobody waits for its end any more. */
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
    /** So many reports of an end still belong to the moves before it. */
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

  /** The machine reports the end of a move. False when that was an older one. */
  take(outcome: 'finished' | 'stopped'): boolean {
    return this.report.take(outcome);
  }

  /** Only the first call counts. */
  settle(outcome: FocusOutcome): void {
    this.report.end(outcome);
  }
}
