import { watch } from 'vue';
import { hasPassed, pause, startLimit } from '@/common/timing';
import { LONGEST_REST_MS } from '../../contract/job-stages';
import { isNotTaken } from '../errors/order-failures';

/** So long an order may be on its way whose answer is lost or comes only at its end. No machine takes one up later. */
export const ON_ITS_WAY_MS = 15_000;
/** Two orders that belong together follow each other so soon. */
const TOGETHER_MS = 500;
/** Between two stops of what may have begun unseen. */
const UNTOLD_MS = 5000;
/** So long behind its stop a machine may still tell that it is at it. */
const REST_MS = 3000;

/** The phone has slept since. A clock that was set back meanwhile ends no stop. */
const isLate = (since: number) => Date.now() - since >= ON_ITS_WAY_MS;

interface Rest {
  /** The machine tells that it goes on. */
  isMissing(): boolean;
  warn(): void;
}

interface LateWorkOptions {
  /** Of whatever else this phone has had the machine do. */
  countOrders?(): number;
  /** Moves begin with each order; a print that is ordered twice begins once. */
  beginsEach?: boolean;
  /** For what somebody may reach into once he has stopped it. */
  rest?: Rest;
  /** The machine may tell to be idle between two steps of it: a stop has nothing to end there, and the next one follows. */
  hasSteps?: boolean;
}

/**
 * A machine that is slow may answer an order at once, or not at all, and begin seconds later: behind its stop, which has then
 * met nothing. As soon as it tells that it is at it, it is stopped again, unless this phone has ordered something since.
 */
export class LateWork {
  /** Until the last order has been seen to begin. */
  private endWatch = () => {};
  private awaitedSince = 0;
  /** What was ordered last has been seen under way, and not been stopped since. */
  private hasBegun = false;
  private stopAgain?: () => void;

  constructor(
    /** Nothing where the machine doesn't tell: there it is stopped again and again, until it has surely begun. */
    private readonly isUnderWay: () => boolean | undefined,
    private readonly options: LateWorkOptions = {},
  ) {}

  /**
   * What is refused never begins, and what is reported to have ended may have begun unseen: somebody else's work would be
   * stopped in its place, or the machine on its way home.
   */
  noteOrder(answer: Promise<unknown>, report?: Promise<unknown>): void {
    const start = Date.now();
    const { beginsEach = true } = this.options;
    // What is seen first may be the order right before.
    let unseen = beginsEach && !hasPassed(TOGETHER_MS, this.awaitedSince) ? 2 : 1;
    this.endWatch();
    this.awaitedSince = start;
    const { hasBegun } = this;
    this.hasBegun = this.isUnderWay() === true;
    this.stopAgain = undefined;
    const stopWatching = watch(this.isUnderWay, (isSo) => {
      // That was the end of what came before.
      if (!isSo) return;
      this.hasBegun = true;
      if (--unseen === 0) end();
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
    const stopLimit = startLimit(ON_ITS_WAY_MS, end);
    this.endWatch = end;
    answer.catch((error) => {
      if (!isNotTaken(error)) return;
      // What is under way may be somebody else's.
      this.hasBegun &&= hasBegun;
      end();
    });
    // Behind a stop it may be the report of that.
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

  /** The machine has told its end: nothing follows that a stop could miss. */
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
      // Behind a sleep of the phone it may be somebody else's.
      if (Date.now() - start < LONGEST_REST_MS) this.stopAgain?.();
    });
    const stopLimit = startLimit(LONGEST_REST_MS, end);
  }

  /** What goes on behind its stop is stopped once more, and then whoever stands beside it has to know. */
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
      // Behind a sleep of the phone it may be somebody else's.
      if (hasRested || !isMeant() || isLate(start)) break;
      step();
    }
    stopWatching();
  }
}
