import { createRestartableTimeout } from '@/common/timing';

const OUTCOME_MS = 60_000;

/** How a move of the head ended, or why nobody waits for its end any more. */
export type FocusOutcome = 'finished' | 'stopped' | 'timeout' | 'superseded' | 'aborted';

/** The one move of the head whose end is waited for. */
export class FocusWait {
  sawStarted = false;
  homeFinished = false;
  panelPressed = false;
  settled = false;
  readonly outcome: Promise<FocusOutcome>;
  private decide!: (outcome: FocusOutcome) => void;
  private readonly timer = createRestartableTimeout(() => this.settle('timeout'), OUTCOME_MS);

  constructor(
    readonly isInitOrigin: boolean,
    /** So many reports of an end still belong to the moves before it. */
    public staleDone: number,
    private readonly onSettled: (wait: FocusWait) => void,
  ) {
    this.outcome = new Promise((resolve) => {
      this.decide = resolve;
    });
    this.timer.start();
  }

  /** Only the first call counts. */
  settle(outcome: FocusOutcome): void {
    if (this.settled) return;
    this.settled = true;
    this.timer.stop();
    this.onSettled(this);
    this.decide(outcome);
  }
}
