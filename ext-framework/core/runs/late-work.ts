import { watch } from 'vue';
import { startLimit } from '@/common/timing';

/** No machine takes an order up later. */
const LATE_MS = 15_000;

/**
 * A machine that is slow may answer an order at once, or not at all, and begin seconds later: behind its stop, which has then
 * met nothing. As soon as it tells that it is at it, it is stopped again, unless this phone has ordered something since.
 */
export class LateWork {
  /** Until the last order has been seen to begin. */
  private endWatch = () => {};
  private stopAgain?: () => void;

  constructor(
    private readonly isUnderWay: () => boolean,
    /** Of whatever this phone has had the machine do. */
    private readonly countOrders: () => number,
  ) {}

  noteOrder(): void {
    this.endWatch();
    this.stopAgain = undefined;
    const stopWatching = watch(this.isUnderWay, (isSo) => {
      // Another order of the same work was stopped at once.
      if (!isSo) return;
      this.endWatch();
      this.stopAgain?.();
    });
    const stopLimit = startLimit(LATE_MS, () => this.endWatch());
    this.endWatch = () => {
      stopWatching();
      stopLimit();
    };
  }

  noteStop(tell: () => Promise<unknown>): void {
    const orders = this.countOrders();
    this.stopAgain = () => {
      if (orders === this.countOrders()) tell().catch(() => undefined);
    };
  }
}
