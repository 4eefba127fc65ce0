import { startLimit } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';

/**
 * A machine may tell to be idle between two steps of its work as it does at its end: for a while nobody knows whether the
 * next one follows.
 */
export class StepRest {
  private stopLimit?: () => void;

  /** What rests for longer has ended its work untold. */
  constructor(private readonly longestMs = LONGEST_REST_MS) {}

  /** The next step may follow. */
  get isOpen(): boolean {
    return this.stopLimit !== undefined;
  }

  /** The machine tells to be idle. Of one rest the first word counts. */
  begin(onOver: () => void): void {
    this.stopLimit ??= startLimit(this.longestMs, () => {
      this.stopLimit = undefined;
      onOver();
    });
  }

  /** It goes on, or has told how its work has ended. */
  end(): void {
    this.stopLimit?.();
    this.stopLimit = undefined;
  }
}
