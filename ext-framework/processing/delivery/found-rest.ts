import { StepRest } from '../../core/runs/step-rest';

/** A machine that is idle as it is found may only rest between two steps of a job of which this app knows nothing. */
export class FoundRest {
  private readonly rest = new StepRest();
  /** The user has cancelled, and has ordered nothing since. */
  private isMeant?: () => boolean;

  /** The next step of a cancelled job may follow. */
  get isCancelled(): boolean {
    return this.rest.isOpen && this.isMeant?.() === true;
  }

  /** The machine is connected. */
  begin(): void {
    // A short loss of the link takes no cancel back.
    if (this.isCancelled) return;
    this.end();
    this.rest.begin(() => {});
  }

  /** Answers whether the cancel may have met a rest. */
  cancel(isMeant: () => boolean): boolean {
    if (this.rest.isOpen) this.isMeant = isMeant;
    return this.isCancelled;
  }

  /** Answers whether the machine goes on with what was cancelled: with a new job it waits before it begins. */
  follow(state: string): boolean {
    if (['', 'IDLE', 'DISCONNECT'].includes(state)) return false;
    const goesOn = state === 'START_PROCESS' && this.isCancelled;
    this.end();
    return goesOn;
  }

  end(): void {
    this.rest.end();
    this.isMeant = undefined;
  }
}
