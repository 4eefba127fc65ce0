import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { withTimeout } from '@/common/timing';
import { begunStages, endStages, workingStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isNotTaken, isRefusal, UnansweredError } from '../../core/errors/order-failures';
import { whileConnected } from '../controller/machine-requests';
import type { JobRequests, OnWhole, Order } from './job-requests';
import { MachineHalts, SECOND_HALT_MS } from './machine-halts';
import { OpenOrder } from './open-order';
import { leaveAnswer } from './phone-transfer';
import { settleCopies } from './roads';

/** Sends orders to a machine, and follows what becomes of them. */
export class MachineLine extends MachineHalts {
  private readonly logger: Logger;

  constructor(ext: DeviceExtBase, requests: JobRequests) {
    super(ext, requests);
    this.logger = ext.createLogger('[machineLine]');
  }

  /**
   * Sends what makes the machine begin. Once the machine may have all of it, a withdrawn order fails only after the machine
   * has been stopped.
   */
  async transfer<T>(order: Order, send: (onWhole: OnWhole) => Promise<T>): Promise<T> {
    const { signal, kind } = order;
    const turn = this.ext.turns.begin('make', { waits: true, queue: kind });
    // After a cancel another order may take the place of this one at once.
    signal.addEventListener('abort', turn.end, { once: true });
    try {
      await turn.comes(signal);
      await this.settleLastStop(kind);
      // If the order is withdrawn, its turn ends.
      await Promise.race([settleCopies(this.ext, { isPatient: true }), turn.over]);
      return await this.transferNow(order, send);
    } finally {
      signal.removeEventListener('abort', turn.end);
      turn.end();
    }
  }

  private async transferNow<T>(order: Order, send: (onWhole: OnWhole) => Promise<T>): Promise<T> {
    const { signal, kind } = order;
    const endSending = this.ext.orders.send(kind, signal);
    this.newest = order;
    this.tasks.noteOrder(order);
    // A machine that is still being paused reports what it did before.
    const wasAtWork = !this.halting.has('pause') && workingStages.includes(this.tasks.lastState);
    this.tasks.hasWorked = wasAtWork;

    const { formerPrograms } = this;
    const open = new OpenOrder(order, new Set(this.tasks.jobs.named));
    this.open.add(open);
    const stop = () => queueMicrotask(() => this.stopWithdrawn(open));
    signal.addEventListener('abort', stop, { once: true });
    try {
      const noteWhole: OnWhole = (moment) => {
        if (moment?.isAhead) {
          signal.throwIfAborted();
          this.ext.orders.assertAwake(kind);
        }
        open.isWhole = true;
      };
      const answer = await whileConnected(this.ext, 'disconnect', () => send(noteWhole));
      // A second tap to continue may come after a pause, and the machine goes on only now.
      if (wasAtWork && this.tasks.lastState === 'PAUSE_PROCESS') this.tasks.hasWorked = false;
      open.settle(true);
      this.tasks.settleOrder(order, false);
      if (!signal.aborted) {
        if (kind === 'job') for (const each of formerPrograms) this.open.delete(each);
        return answer;
      }
      // The phone may not have told that the machine had the whole order, and nobody has stopped or replaced that since.
      if (!this.isStopping && this.newest.signal.aborted) this.tasks.haltWhenSeen(open.work);
    } catch (error) {
      const isCertain = !open.isWhole || isNotTaken(error);
      open.settle(isCertain);
      this.tasks.settleOrder(order, isCertain);
      if (!signal.aborted && isCertain) this.failAtOnce(open, error);
      if (!signal.aborted && (await this.takeBack(open))) throw new UnansweredError(error);
    } finally {
      endSending();
      this.open.delete(open);
      signal.removeEventListener('abort', stop);
    }
    await this.halting.get('stop');
    throw signal.reason;
  }

  /**
   * Cancelled orders for which the machine was stopped before the next job. Once it has that job, another stop would end it,
   * so these are only stopped if they begin all the same. Without starts, which may already be those of the next job.
   */
  private get formerPrograms(): OpenOrder[] {
    return [...this.open].filter(({ isWhole, order }) => isWhole && order.signal.aborted && !order.undo);
  }

  /** For a withdrawn order. Whoever withdraws it usually stops the machine at the same moment. */
  private stopWithdrawn(open: OpenOrder): void {
    // Otherwise a phone that has lost the answer would send the job again by itself.
    if (this.hasBegun(open)) leaveAnswer(open.order.signal);
    if (!open.isWhole || this.isStopping) return;
    this.halt('stop', open.order.kind).catch((error) => {
      this.logger.error('stop', failureText(error));
      // The machine may be too busy with the transfer, and nobody may be there to tap once more.
      if (isRefusal(error)) this.tasks.haltWhenSeen(open.work);
    });
  }

  /** The machine has nothing to begin. Only if the connection was just lost, it may have got the end of the transfer. */
  private failAtOnce(open: OpenOrder, error: unknown): never {
    if (!this.ext.connected && !isNotTaken(error)) this.tasks.haltWhenSeen({ ...open.work, undo: 'stop' });
    throw error;
  }

  /**
   * The caller is told that the order has failed, but the machine may have begun, so it is stopped or paused. Answers false
   * if the order was cancelled meanwhile.
   */
  private async takeBack(open: OpenOrder): Promise<boolean> {
    const { ext, tasks, requests } = this;
    const { signal, kind } = open.order;
    const isTold = kind === 'job' && ext.connected && (await tasks.hearState());
    if (signal.aborted) return false;
    this.open.delete(open);
    // A job that was reported as waiting may have begun since.
    const isStale = kind === 'job' && !isTold && !begunStages.includes(tasks.lastState);
    const isHalting = tasks.haltWhenSeen(open.work, 'unanswered', { isStale });
    const taskId = requests.taskAtWork();
    const isTaken = tasks.isOthers(taskId) && !open.namedBefore.has(taskId);
    // A disconnected machine reports its work when it is connected again. And another phone may have been faster.
    if (isHalting || !ext.connected || isTaken) return true;
    const isAtRest = isTold && endStages.includes(tasks.lastState);
    // If the machine doesn't report that it rests, it may have begun unnoticed.
    const halt = kind === 'frame' || isAtRest ? 'stop' : 'pause';
    this.carryOut(halt, kind).catch((error) => this.logger.error(halt, failureText(error)));
    return true;
  }

  /** Settles when the transfers that were broken off have ended. */
  async settleTransfers(): Promise<void> {
    const ends = [...this.open]
      .filter(({ order }) => order.signal.aborted)
      .map(({ isAnswered }) => isAnswered);
    await withTimeout(Promise.all(ends), SECOND_HALT_MS).catch(() => undefined);
  }
}
