import type { Order } from './job-requests';

/** One that is on its way to the machine. */
export class OpenOrder {
  /** The machine may have all that it needs to begin. */
  isWhole = false;
  /** Settles when nobody waits for its answer any more. */
  readonly isAnswered: Promise<boolean>;
  settle!: (isAnswered: boolean) => void;

  constructor(readonly order: Order) {
    this.isAnswered = new Promise((resolve) => {
      this.settle = resolve;
    });
  }

  complete(): void {
    this.isWhole = true;
  }
}
