import { failureText } from '@/common/failure-text';
import { isSameData } from '@/common/plain-data';
import { AsyncQueue } from '@/common/queue';
import { hasPassed, startLimit } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, raiseCommonError } from '../checks/common-error';
import type { Borrowed } from './borrowed';
import { LateNews } from './late-news';
import { type Loan, Loans } from './loans';
import type { Borrowing } from './machine-run';

/** Between two attempts to give something back; longer after each failure. */
const RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;
/** After a gap of the network a change may reach the machine this late, even after the next connection. */
export const HELD_BACK_MS = 60_000;

const unansweredAt = (loan?: Loan): number | undefined => (loan?.before ? loan.at : loan?.unansweredAt);

/**
 * The settings of one machine that runs have changed for a while: they have "borrowed" them. However a run ends, the machine
 * gets its old values back, at the latest after the next connection.
 */
export abstract class LentStates {
  private readonly loans: Loans;
  private readonly states: Map<string, Borrowed>;
  /** The changes of one state run in order, or an older one could come last. */
  private readonly queues = new Map<string, AsyncQueue>();
  /** When a borrowed mode was first seen to last longer than its run can. */
  private readonly doubtfulSince = new Map<string, number>();
  private readonly news = new LateNews();
  private stopRetry?: () => void;
  private pause = RETRY_MS;

  constructor(
    protected readonly ext: DeviceExtBase,
    states: readonly Borrowed[] = [],
  ) {
    this.loans = new Loans(ext);
    this.states = new Map(states.map((state) => [state.name, state]));
  }

  /** Whether a run that is under way has borrowed this state. */
  protected abstract isHeld(name: string): boolean;

  /** Whether a run was cut off and has left this state changed. */
  owes(name: string): boolean {
    return this.loans.find(name) !== undefined && !this.isHeld(name);
  }

  lend<T>(state: Borrowed<T>, value: T, { signal, isAgain, isWanted }: Borrowing): Promise<void> {
    const { name } = state;
    this.states.set(name, state);
    return this.inOrder(name, async () => {
      signal.throwIfAborted();
      const loan = this.loans.find(name);
      // A value that an earlier run has left behind is not the one to give back.
      const isLent = loan && (isAgain || (await this.isAsSet(state, loan)));
      const from = isLent ? loan.from : await this.news.newest(name, state.former());
      signal.throwIfAborted();
      if (!isWanted()) return;
      // Another phone may have begun a job since the run was allowed.
      if ((state.isFixedInJobs || state.isUrgent) && this.ext.isHeadAtJob) raiseCommonError(CommonError.BUSY);
      const isUrgent = state.isUrgent || state.isDangerous;
      const lent: Loan = { from, to: value, at: Date.now(), isUrgent, unansweredAt: unansweredAt(loan) };
      const before = isLent ? [...(loan.before ?? []), loan.to] : [];
      this.loans.note(name, { ...lent, before });
      await this.write(state, value, isLent ? loan.to : from);
      if (this.loans.find(name)) this.loans.note(name, lent);
    });
  }

  /** The user has changed the state himself, so it stays as it is, unless a run has changed it after `changedAt`. */
  forget(name: string, changedAt = Number.POSITIVE_INFINITY): void {
    const { at = 0 } = this.loans.find(name) ?? {};
    // A time in the future means that the clock was set back since: it can't be compared.
    if (at > changedAt && at <= Date.now()) return;
    this.drop(name);
    this.news.forget(name);
  }

  private drop(name: string): void {
    this.loans.forget(name);
    this.doubtfulSince.delete(name);
  }

  /** `byItsRun` is true when the run that has borrowed the state gives it back at its end, and false long afterwards. */
  takeBack(name: string, { byItsRun = true } = {}): Promise<void> {
    const taken = this.inOrder(name, async () => {
      const loan = this.loans.find(name);
      const state = this.states.get(name);
      if (!loan) return;
      if (!state) return this.forget(name);
      if (this.isHeld(name)) return;
      try {
        if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
        await this.giveBack(state, loan, byItsRun);
        // A change that the machine has not answered may still be on its way, and would set the state once more.
        const isOnItsWay = !hasPassed(HELD_BACK_MS, unansweredAt(loan) ?? 0);
        // A busy machine may confirm that its alarm is on again and leave it off, so it is looked at once more.
        const isUnseen = byItsRun && state.current !== undefined;
        if (loan.isUrgent && (isOnItsWay || isUnseen)) this.tryAgainLater();
        else this.drop(name);
      } catch (error) {
        this.tryAgainLater();
        throw error;
      }
    });
    if (byItsRun) this.endDanger(name);
    return taken;
  }

  /**
   * While a change waits for its answer, the next one waits, too. If the answer is lost, a laser that stands still would burn
   * all that time.
   */
  private endDanger(name: string): void {
    const loan = this.loans.find(name);
    const state = this.states.get(name);
    const isWaiting = Boolean(this.queues.get(name)?.length);
    if (!loan || !state?.isDangerous || !isWaiting || this.isHeld(name)) return;
    const ended = state.write(loan.from).catch(() => undefined);
    // The next run waits for it, or its own light could go out.
    void this.inOrder(name, () => ended);
  }

  /**
   * To be called before a job, which is made with one fixed value of each of these states. Fails while the machine keeps
   * that of a run.
   */
  async takeBackForJob(): Promise<void> {
    for (const name of this.loans.names) if (this.states.get(name)?.isFixedInJobs) await this.takeBack(name);
  }

  private async giveBack(state: Borrowed, loan: Loan, byItsRun: boolean): Promise<void> {
    // The machine did not tell its old value, and might refuse an empty one for ever.
    if (loan.from === undefined || loan.from === null) return;
    // Such a mode refuses everybody else while it lasts, so it can only be that of this run: it is ended without asking.
    const isSure = byItsRun && state.longestMs !== undefined;
    if (!isSure && !(await this.isStillLent(state, loan))) {
      this.news.forget(state.name);
      return;
    }
    // The machine may have begun other work while it was asked.
    if ((!byItsRun || state.isFixedInJobs) && this.isNeeded(state)) raiseCommonError(CommonError.BUSY);
    // The next run of this app may have borrowed the state meanwhile, and still needs it.
    const isTaken = () => this.isHeld(state.name);
    if (!byItsRun && isTaken()) raiseCommonError(CommonError.BUSY);
    const write = () => this.write(state, loan.from, loan.to);
    await write().catch((error) => {
      if (isTaken()) throw error;
      return write();
    });
  }

  private async write<T>(state: Borrowed<T>, is: T, was: unknown): Promise<void> {
    await state.write(is);
    if (state.isToldLate) this.news.noteChange(state.name, was, is);
  }

  /**
   * To be called after each connection: the last one may have been lost, or the app closed, in the middle of a run. Leaves
   * what a run under way has borrowed, and what a job of another phone may need.
   */
  settle(): Promise<void> {
    this.pause = RETRY_MS;
    return this.takeAllBack();
  }

  private async takeAllBack(): Promise<void> {
    this.stopRetry?.();
    this.stopRetry = undefined;
    for (const name of this.loans.names) {
      if (this.isHeld(name) || !this.ext.connected) continue;
      try {
        if (await this.mayTakeBack(name)) await this.takeBack(name, { byItsRun: false });
        else this.tryAgainLater();
      } catch (error) {
        this.ext.logError('runs: not given back yet', name, failureText(error));
        this.pause = Math.min(2 * this.pause, LONGEST_RETRY_MS);
        this.tryAgainLater();
      }
    }
  }

  private isNeeded({ isUrgent, isNeeded }: Borrowed): boolean {
    return !isUrgent && (isNeeded?.() ?? this.ext.isInProcessing);
  }

  private async mayTakeBack(name: string): Promise<boolean> {
    const loan = this.loans.find(name);
    const state = this.states.get(name);
    if (!loan || !state) return true;
    if (this.isNeeded(state)) return false;
    const { longestMs } = state;
    if (longestMs === undefined || Date.now() - loan.at <= longestMs) return true;
    if (!(await this.isAsSet(state, loan))) return true;
    const since = this.doubtfulSince.get(name) ?? Date.now();
    this.doubtfulSince.set(name, since);
    return Date.now() - since > longestMs;
  }

  /** A safety alarm that may be off is switched on again, even when the machine doesn't answer. */
  private isStillLent(state: Borrowed, loan: Loan): Promise<boolean> {
    const answer = this.isAsSet(state, loan);
    return state.isUrgent ? answer.catch(() => true) : answer;
  }

  private async isAsSet({ name, current }: Borrowed, { to, before = [] }: Loan): Promise<boolean> {
    const value = await this.news.newest(name, current?.());
    // Old firmware may report a switch as a number. Values of different types can't be compared.
    const isTold = value !== null && typeof value === typeof to;
    return !isTold || [to, ...before].some((set) => isSameData(value, set));
  }

  private tryAgainLater(): void {
    // After a sleep of the phone the machine may be at a job that needs the state. Its report is read first.
    this.stopRetry ??= startLimit(this.pause, () => void this.takeAllBack());
  }

  private inOrder<T>(name: string, change: () => Promise<T>): Promise<T> {
    const queue = this.queues.get(name) ?? new AsyncQueue();
    this.queues.set(name, queue);
    return queue.pushAsync(change);
  }

  dispose(): void {
    this.stopRetry?.();
  }
}
