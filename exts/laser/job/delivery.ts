import { sleep } from '@/common/timing';
import { UploadAttempt } from '@/ext-framework/processing/upload-attempt';

/** How long a cancelled order may still be on its way before the machine is stopped all the same. */
const LATE_ORDER_MS = 3000;

/**
 * A program on its way to the machine. From its order on the machine may run it, whatever the app hears of it:
 * a cancel then also has to stop the machine, and a newer delivery waits until that is done.
 */
export class Delivery extends UploadAttempt {
  /** The machine may have this program, or that of a delivery whose place this one took. */
  isOrdered: boolean;
  /** There from the order on. Settles when the machine has the program or was stopped; fails when it could not be. */
  outcome?: Promise<void>;
  private isSettled = false;
  private readonly before?: Delivery;

  constructor(previous?: Delivery) {
    super(previous);
    this.isOrdered = previous?.isOrdered ?? false;
    this.before = previous?.open;
  }

  /** What a stop that the machine has just confirmed has to wait for: an older failure says nothing about it. */
  get openOutcome(): Promise<void> | undefined {
    return this.open?.outcome;
  }

  /** The last delivery up to this one whose order may still be on its way. */
  private get open(): Delivery | undefined {
    if (!this.outcome) return this.before?.open;
    return this.isSettled ? undefined : this;
  }

  /** Sends what makes the machine take the program. */
  async order<T>(send: () => Promise<T>, stop: () => Promise<unknown>): Promise<T> {
    await this.before?.openOutcome?.catch(() => undefined);
    this.throwIfCancelled();
    this.isOrdered = true;
    const answer = send();
    this.outcome = this.settle(answer, stop);
    await this.outcome;
    this.throwIfCancelled();
    return answer;
  }

  /** The stop that came with the cancel may have reached the machine before the program did. */
  private async settle(answer: Promise<unknown>, stop: () => Promise<unknown>): Promise<void> {
    const waited = new Promise((resolve) => {
      this.signal.addEventListener('abort', () => resolve(sleep(LATE_ORDER_MS)), { once: true });
    });
    await Promise.race([answer.catch(() => undefined), waited]);
    try {
      if (this.isCancelled) await stop();
    } finally {
      this.isSettled = true;
    }
  }
}
