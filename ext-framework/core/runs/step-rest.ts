import { startLimit } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';

/**
 * Between two steps of its work a machine may report that it is idle, just as at the end. For a while nobody knows whether
 * the next step follows.
 */
export class StepRest {
  private stopLimit?: () => void;

  /** After a longer rest the work counts as over, though the machine has not reported its end. */
  constructor(private readonly longestMs = LONGEST_REST_MS) {}

  /** The next step may follow. */
  get isOpen(): boolean {
    return this.stopLimit !== undefined;
  }

  /** The machine reports that it is idle. Repeated reports don't extend the rest. */
  begin(onOver: () => void): void {
    this.stopLimit ??= startLimit(this.longestMs, () => {
      this.stopLimit = undefined;
      onOver();
    });
  }

  /** The machine works again, or has reported how its work has ended. */
  end(): void {
    this.stopLimit?.();
    this.stopLimit = undefined;
  }
}
