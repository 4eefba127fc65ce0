import { watch } from 'vue';
import { hasPassed, startLimit } from '@/common/timing';
import { isNotTaken } from '../errors/order-failures';

/** So long an order may be on its way whose answer is lost or comes only at its end. No machine takes one up later. */
export const ON_ITS_WAY_MS = 15_000;
/** Two orders that belong together follow each other so soon. */
const TOGETHER_MS = 500;
/** Between two stops of what may have begun unseen. */
const UNTOLD_MS = 5000;

/**
 * A machine that is slow may answer an order at once, or not at all, and begin seconds later: behind its stop, which has then
 * met nothing. As soon as it tells that it is at it, it is stopped again, unless this phone has ordered something since.
 */
export class LateWork {
  /** Until the last order has been seen to begin. */
  private endWatch = () => {};
  private awaitedSince = 0;
  private stopAgain?: () => void;

  constructor(
    /** Nothing where the machine doesn't tell: there it is stopped again and again, until it has surely begun. */
    private readonly isUnderWay: () => boolean | undefined,
    /** Of whatever else this phone has had the machine do. */
    private readonly countOrders = () => 0,
    /** Moves begin with each order; a print that is ordered twice begins once. */
    private readonly beginsEach = true,
  ) {}

  /**
   * What is refused never begins, and what is reported to have ended may have begun unseen: somebody else's work would be
   * stopped in its place, or the machine on its way home.
   */
  noteOrder(answer: Promise<unknown>, report?: Promise<unknown>): void {
    const start = Date.now();
    // What is seen first may be the order right before.
    let unseen = this.beginsEach && !hasPassed(TOGETHER_MS, this.awaitedSince) ? 2 : 1;
    this.endWatch();
    this.awaitedSince = start;
    this.stopAgain = undefined;
    const stopWatching = watch(this.isUnderWay, (isSo) => {
      // That was the end of what came before.
      if (!isSo) return;
      if (--unseen === 0) end();
      this.stopAgain?.();
    });
    const stopUntold = setInterval(() => {
      if (this.isUnderWay() === undefined && !hasPassed(ON_ITS_WAY_MS, start)) this.stopAgain?.();
    }, UNTOLD_MS);
    const end = () => {
      this.awaitedSince = 0;
      stopWatching();
      clearInterval(stopUntold);
      stopLimit();
    };
    const stopLimit = startLimit(ON_ITS_WAY_MS, end);
    this.endWatch = end;
    answer.catch((error) => isNotTaken(error) && end());
    // Behind a stop it may be the report of that.
    report?.then(
      () => !this.stopAgain && end(),
      () => undefined,
    );
  }

  noteStop(tell: () => Promise<unknown>): void {
    const orders = this.countOrders();
    this.stopAgain = () => {
      if (orders === this.countOrders()) tell().catch(() => undefined);
    };
  }
}
