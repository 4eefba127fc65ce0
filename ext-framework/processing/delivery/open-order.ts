import type { Order, Work } from './job-requests';

/** One that is on its way to the machine. */
export class OpenOrder {
  /** The machine may have all that it needs to begin. */
  isWhole = false;
  /** Settles when nobody waits for its answer any more. */
  readonly isAnswered: Promise<boolean>;
  settle!: (isAnswered: boolean) => void;

  constructor(
    readonly order: Order,
    /** All tasks that the machine had named until then. */
    readonly namedBefore: ReadonlySet<string>,
  ) {
    this.isAnswered = new Promise((resolve) => {
      this.settle = resolve;
    });
  }

  /** As it is taken back: who has cancelled it wants more than a pause. */
  get work(): Work {
    const { kind, taskId, signal, undo = 'revoke' } = this.order;
    return { kind, taskId, undo: signal.aborted ? 'stop' : undo };
  }

  complete(): void {
    this.isWhole = true;
  }
}
