import type { Order, Work } from './job-requests';

/** An order that is on its way to the machine. */
export class OpenOrder {
  /** The machine may have all that it needs to begin. */
  isWhole = false;
  /** Settles when the answer is no longer waited for. */
  readonly isAnswered: Promise<boolean>;
  settle!: (isAnswered: boolean) => void;

  constructor(
    readonly order: Order,
    /** All tasks that the machine had named before the order. */
    readonly namedBefore: ReadonlySet<string>,
  ) {
    this.isAnswered = new Promise((resolve) => {
      this.settle = resolve;
    });
  }

  /** The work to take back. After a cancel it is stopped, not only paused. */
  get work(): Work {
    const { kind, taskId, signal, undo = 'revoke' } = this.order;
    return { kind, taskId, undo: signal.aborted ? 'stop' : undo };
  }
}
