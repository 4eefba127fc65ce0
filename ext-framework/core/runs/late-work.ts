import { watch } from 'vue';
import { startLimit } from '@/common/timing';
import { isNotTaken } from '../../processing/delivery/job-requests';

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
    /** Of whatever else this phone has had the machine do. */
    private readonly countOrders = () => 0,
  ) {}

  /** What is refused never begins: somebody else's work would be stopped in its place. */
  noteOrder(answer: Promise<unknown>): void {
    this.endWatch();
    this.stopAgain = undefined;
    const stopWatching = watch(this.isUnderWay, (isSo) => {
      // That was the end of what came before.
      if (!isSo) return;
      end();
      this.stopAgain?.();
    });
    const end = () => {
      stopWatching();
      stopLimit();
    };
    const stopLimit = startLimit(LATE_MS, end);
    this.endWatch = end;
    answer.catch((error) => isNotTaken(error) && end());
  }

  /** Without `tell` it is the last stop: behind that the machine may move by itself, such as home. */
  noteStop(tell?: () => Promise<unknown>): void {
    const orders = this.countOrders();
    this.stopAgain = () => {
      if (orders === this.countOrders()) tell?.().catch(() => undefined);
    };
  }
}
