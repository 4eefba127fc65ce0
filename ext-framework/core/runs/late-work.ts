import { watch } from 'vue';
import { hasPassed, pause, startLimit } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';
import { isNotTaken } from '../errors/order-failures';

/**
 * How long an order without an answer may be on its way. No machine begins it later. What `JobDelivery` sends has a longer
 * limit of its own.
 */
export const ON_ITS_WAY_MS = 15_000;
/** Orders that belong together follow each other within this time, such as quick taps on a button that moves the head. */
const TOGETHER_MS = 2000;
/** The pause between two stops for work that the machine doesn't report. */
const UNTOLD_MS = 5000;
/** For how long after its stop a machine may still report that it is working. */
const REST_MS = 3000;

/** The phone has slept since. If the clock was set back meanwhile, the stop still counts. */
const isLate = (since: number) => Date.now() - since >= ON_ITS_WAY_MS;

interface Rest {
  /** Whether the machine reports that it still goes on. */
  isMissing(): boolean;
  warn(): void;
}

interface LateWorkOptions {
  /** Counts other orders of this phone to the machine. */
  countOrders?(): number;
  /**
   * True if each order starts something, as with moves. False for a print, which begins once even if it is ordered twice.
   */
  beginsEach?: boolean;
  /** For machines into which somebody may reach after the stop. */
  rest?: Rest;
  /**
   * The machine may report that it is idle between two steps. A stop has no effect then, and the next step would still
   * follow.
   */
  hasSteps?: boolean;
}

/**
 * A slow machine may answer an order at once or not at all, but begin only seconds later. A stop that comes before that has
 * no effect. So the stop is repeated as soon as the machine reports that it has begun, unless this phone has ordered
 * something else since.
 */
export class LateWork {
  /** Ends the watch for the begin of the last order. */
  private endWatch = () => {};
  private awaitedSince = 0;
  /** The orders that were not seen to begin, the oldest first. */
  private readonly unseen = new Set<unknown>();
  /** The last order was seen to begin, and has not been stopped since. */
  private hasBegun = false;
  private stopAgain?: () => void;

  constructor(
    /** Answers undefined if the machine doesn't report it. Then the stop is repeated until the order can no longer begin. */
    private readonly isUnderWay: () => boolean | undefined,
    private readonly options: LateWorkOptions = {},
  ) {}

  /**
   * Notes an order. The watch for its begin ends when the order is refused, or when its end is reported: it may have begun
   * unnoticed. Otherwise a stop could be repeated for another phone's work, or for the machine's way home.
   */
  noteOrder(answer: Promise<unknown>, report?: Promise<unknown>): void {
    const start = Date.now();
    const { beginsEach = true } = this.options;
    // The work that is seen first may belong to the orders right before.
    if (!beginsEach || hasPassed(TOGETHER_MS, this.awaitedSince)) this.unseen.clear();
    this.unseen.add(answer);
    this.endWatch();
    this.awaitedSince = start;
    const { hasBegun } = this;
    this.hasBegun = this.isUnderWay() === true;
    this.stopAgain = undefined;
    const stopWatching = watch(this.isUnderWay, (isSo) => {
      // This is the end of earlier work.
      if (!isSo) return;
      this.hasBegun = true;
      const [oldest] = this.unseen;
      forget(oldest);
      this.stopAgain?.();
    });
    const stopUntold = setInterval(() => {
      if (this.isUnderWay() === undefined && !isLate(start)) this.stopAgain?.();
    }, UNTOLD_MS);
    const end = () => {
      this.awaitedSince = 0;
      stopWatching();
      clearInterval(stopUntold);
      stopLimit();
    };
    const forget = (order: unknown) => {
      this.unseen.delete(order);
      if (this.unseen.size === 0) this.endWatch();
    };
    const stopLimit = startLimit(ON_ITS_WAY_MS, end);
    this.endWatch = end;
    answer.catch((error) => {
      if (!isNotTaken(error)) return;
      // The order was refused, so the running work may belong to somebody else.
      this.hasBegun &&= hasBegun;
      forget(answer);
    });
    // After a stop, the report may be about the stop.
    report?.then(
      () => !this.stopAgain && end(),
      () => undefined,
    );
  }

  noteStop(tell: () => Promise<unknown>): void {
    const { countOrders = () => 0 } = this.options;
    const orders = countOrders();
    const isMeant = () => this.stopAgain === stopAgain && orders === countOrders();
    const again = () => void tell().catch(() => undefined);
    const stopAgain = () => {
      if (!isMeant()) return;
      again();
      void this.watchRest(isMeant, again);
    };
    this.stopAgain = stopAgain;
    void this.watchRest(isMeant, again);
    if (this.options.hasSteps && this.hasBegun && !this.isUnderWay()) this.awaitNextStep();
    this.hasBegun = false;
  }

  /** The machine has reported the end, so no further step follows that a stop could miss. */
  noteEnd(): void {
    this.hasBegun = false;
  }

  private awaitNextStep(): void {
    const start = Date.now();
    const end = () => {
      stopWatching();
      stopLimit();
    };
    const stopWatching = watch(this.isUnderWay, () => {
      end();
      // If the phone has slept meanwhile, the work may belong to somebody else.
      if (Date.now() - start < LONGEST_REST_MS) this.stopAgain?.();
    });
    const stopLimit = startLimit(LONGEST_REST_MS, end);
  }

  /** If the machine goes on after its stop, it is stopped once more. If that doesn't help, the user beside it is warned. */
  private async watchRest(isMeant: () => boolean, stop: () => void): Promise<void> {
    const { rest } = this.options;
    if (!rest?.isMissing()) return;
    const start = Date.now();
    let hasRested = false;
    const stopWatching = watch(rest.isMissing, () => {
      hasRested = true;
    });
    for (const step of [stop, rest.warn]) {
      await pause(REST_MS);
      // If the phone has slept meanwhile, the work may belong to somebody else.
      if (hasRested || !isMeant() || isLate(start)) break;
      step();
    }
    stopWatching();
  }
}
