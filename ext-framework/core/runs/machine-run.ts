import type { Borrowed } from './borrowed';
import type { Turn } from './turns';

export interface Borrowing {
  signal: AbortSignal;
  /** The run has borrowed the state already, and only changes its value. */
  isAgain: boolean;
  /** Asked right before the change is sent, which may first have to wait for the answer to another one. */
  isWanted(): boolean;
}

/** The kind of a run that only moves the head. Jobs, frames and calibrations wait until it has ended. */
export const MOVE = 'move';

/**
 * The machine has stopped by itself, which also ends the runs. It may refuse every stop then, and the user already sees its
 * alarm.
 */
export class StoppedByItself extends Error {}

/** What a run needs from the `MachineRuns` of its machine. */
export interface Lender {
  lend<T>(state: Borrowed<T>, value: T, borrowing: Borrowing): Promise<void>;
  takeBack(name: string): Promise<void>;
  forget(name: string): void;
  leave(run: MachineRun): void;
}

/**
 * A calibration, a measurement or a photo, from its first change of the machine to its last. Its begin and its end are
 * separate calls, as native screens lead the user through some of them step by step.
 */
export class MachineRun {
  private readonly controller = new AbortController();
  private held: string[] = [];
  private ending?: Promise<void>;

  constructor(
    readonly kind: string,
    private readonly lender: Lender,
    /** Only for a run that makes the machine do something. */
    readonly turn?: Turn,
  ) {}

  /** Aborts when the run is cancelled, the connection is lost, a lid is opened, or the user switches to another machine. */
  get signal(): AbortSignal {
    return this.controller.signal;
  }

  holds(name: string): boolean {
    return this.held.includes(name);
  }

  /** Changes a state of the machine until the end of the run. Throws after that, as nobody would restore it. */
  async borrow<T>(state: Borrowed<T>, value: T, isWanted = () => true): Promise<void> {
    this.signal.throwIfAborted();
    if (this.ending) throw new Error(`the ${this.kind} is over`);
    const isAgain = this.holds(state.name);
    if (!isAgain) this.held.push(state.name);
    await this.lender.lend(state, value, { signal: this.signal, isAgain, isWanted });
  }

  /** The state isn't restored at the end, for values that the run has measured. */
  keep(name: string): void {
    this.drop(name);
    this.lender.forget(name);
  }

  /** Leaves the state to the next connection, as a late order from the lost one may still change it. */
  owe(name: string): void {
    this.drop(name);
  }

  /** Restores one state before the end of the run. */
  async giveBack(name: string): Promise<void> {
    this.drop(name);
    await this.lender.takeBack(name);
  }

  private drop(name: string): void {
    this.held = this.held.filter((held) => held !== name);
  }

  cancel(reason: unknown): void {
    this.controller.abort(reason);
  }

  /**
   * Restores all other states, the last change first. If one can't be restored now, this throws, and it is restored later.
   */
  end(): Promise<void> {
    this.ending ??= this.giveAllBack();
    return this.ending;
  }

  private async giveAllBack(): Promise<void> {
    const failures: unknown[] = [];
    for (const name of this.held.splice(0).reverse()) {
      await this.lender.takeBack(name).catch((error) => failures.push(error));
    }
    this.lender.leave(this);
    if (failures.length > 0) throw failures[0];
  }
}
