import type { Borrowed } from './borrowed';
import type { Turn } from './turns';

export interface Borrowing {
  signal: AbortSignal;
  /** The run has it already, and only changes it once more. */
  isAgain: boolean;
  /** Asked right ahead of the change, which may have to wait for the answer to another one. */
  isWanted(): boolean;
}

/** The kind of a run that only moves the head: whatever the machine is ordered to make waits for its end. */
export const MOVE = 'move';

/** The reason for which runs end with their machine. It may refuse every stop then, and its user has an alarm. */
export class StoppedByItself extends Error {}

/** What a run asks of the machine's runs. */
export interface Lender {
  lend<T>(state: Borrowed<T>, value: T, borrowing: Borrowing): Promise<void>;
  takeBack(name: string): Promise<void>;
  forget(name: string): void;
  leave(run: MachineRun): void;
}

/**
 * A calibration, a measurement or a photo, from its first change of the machine to its last. Begun and ended by calls of
 * its own, since native screens lead some of them step by step.
 */
export class MachineRun {
  private readonly controller = new AbortController();
  private held: string[] = [];
  private ending?: Promise<void>;

  constructor(
    readonly kind: string,
    private readonly lender: Lender,
    /** Of a run that has the machine act. */
    readonly turn?: Turn,
  ) {}

  /** Aborts with a cancel, a lost link, an opened lid, or when the user turns to another machine. */
  get signal(): AbortSignal {
    return this.controller.signal;
  }

  holds(name: string): boolean {
    return this.held.includes(name);
  }

  /** Changes the machine's state until the end of the run. Nobody would give back what is borrowed behind it. */
  async borrow<T>(state: Borrowed<T>, value: T, isWanted = () => true): Promise<void> {
    this.signal.throwIfAborted();
    if (this.ending) throw new Error(`the ${this.kind} is over`);
    const isAgain = this.holds(state.name);
    if (!isAgain) this.held.push(state.name);
    await this.lender.lend(state, value, { signal: this.signal, isAgain, isWanted });
  }

  /** What the run has measured stays in the machine. */
  keep(name: string): void {
    this.drop(name);
    this.lender.forget(name);
  }

  /** The next connection gives it back: what a lost one has left on its way may set it once more. */
  owe(name: string): void {
    this.drop(name);
  }

  /** Gives one state back ahead of the end. */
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

  /** Gives the rest back, the last change first. What fails is given back later, and fails this call. */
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
