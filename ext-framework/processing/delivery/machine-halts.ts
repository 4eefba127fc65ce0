import { sleep, succeeds, withTimeout } from '@/common/timing';
import type { OrderKind } from '../../contract/orders';
import { isRefusal, mayBeRefusal, UnansweredError } from '../../core/errors/order-failures';
import { isProcessingState } from '../../core/job/processing-state';
import type { Halt, Order } from './job-requests';
import { MachineStops } from './machine-stops';
import type { OpenOrder } from './open-order';

/** After this time, an order that is still on its way may have missed the first stop. */
export const SECOND_HALT_MS = 3000;
/** Longer than an order waits for its answer. */
const ANSWER_LIMIT_MS = 12_000;
/** How long an order waits for the stop before it. */
const STOP_LIMIT_MS = 15_000;

/**
 * Stops and pauses a machine. The machine may take up an order later than expected, so a stop is confirmed only when no order
 * is left without an answer.
 */
export class MachineHalts extends MachineStops {
  /** The orders that are on their way to the machine. */
  protected readonly open = new Set<OpenOrder>();
  /** The last order before the pause that is under way. */
  private pausedBehind?: Order;
  /**
   * A cancel has joined the stop of a frame. That doesn't wait for the job that is on its way, so the cancel is sent after
   * it.
   */
  private isCancelDue = false;

  /** The stops of the last user must not affect the next user's orders. */
  forget(): void {
    this.isStopConfirmed = true;
    this.tasks.forget();
  }

  /** Stops or pauses whatever the machine does or is about to do. Fails unless that is certain. */
  halt(halt: Halt, kind: OrderKind = 'job'): Promise<void> {
    const isCancel = halt === 'stop' && kind === 'job';
    if (isCancel && this.isStopping && !this.stopping.has('job')) {
      this.isCancelDue = [...this.open].some((each) => this.mayBeginLate(each));
      // The end of the frame leaves a job alone that the machine has not begun yet.
      this.tasks.haltUnseen('job');
    }
    if (halt === 'stop') this.stopping.add(kind);
    if (isCancel) this.tasks.unwanted.stopInsteadOfPause();
    return this.carryOut(halt, kind);
  }

  protected carryOut(halt: Halt, kind: OrderKind): Promise<void> {
    const running = this.halting.get(halt);
    return running ? this.joinHalt(running, halt, kind) : this.beginHalt(halt, kind);
  }

  /** Sends the request again: the user wants it now, and the first one may be lost. */
  private joinHalt(running: Promise<void>, halt: Halt, kind: OrderKind): Promise<void> {
    const { tasks } = this;
    this.ask(halt, kind).catch(() => undefined);
    // This may be a cancel that joins the stop of a frame.
    if (halt === 'stop' && tasks.isBetweenSteps) tasks.haltNextStep(this.nextStepOf(kind));
    return halt === 'pause' && this.pausedBehind !== this.newest ? this.pauseAnew(running) : running;
  }

  private beginHalt(halt: Halt, kind: OrderKind): Promise<void> {
    const halting = (halt === 'stop' ? this.stopWithCancel(kind) : this.pauseWithStart()).finally(() => {
      this.halting.delete(halt);
      if (halt === 'stop') this.stopping.clear();
    });
    this.halting.set(halt, halting);
    return halting;
  }

  /** Also pauses what the last tap to start or continue may begin only later. */
  private pauseWithStart(): Promise<void> {
    const { newest } = this;
    this.pausedBehind = newest;
    const hold = () => {
      if (newest === this.newest) this.holdLateStart();
    };
    return this.haltBehindOrders('pause', 'job').then(hold, (error) => {
      // There may be nothing to pause yet.
      if (mayBeRefusal(error)) hold();
      throw error;
    });
  }

  private async stopWithCancel(kind: OrderKind): Promise<void> {
    this.isCancelDue = false;
    const stopped = this.haltBehindOrders('stop', kind);
    await succeeds(stopped);
    return this.isCancelDue ? this.haltBehindOrders('stop', 'job') : stopped;
  }

  /** The user has continued the job since the first pause: the machine may do so after it has reported that pause. */
  private async pauseAnew(running: Promise<void>): Promise<void> {
    const { newest } = this;
    await running.catch(() => undefined);
    // By now the user may want the job to go on once more, or have cancelled it.
    const isMeant = newest === this.newest && this.isJobWanted;
    return isMeant ? this.carryOut('pause', 'job') : running;
  }

  private async haltBehindOrders(halt: Halt, kind: OrderKind): Promise<void> {
    // An order to begin may overtake a pause.
    const open = [...this.open].filter((each) =>
      halt === 'stop' ? this.mayBeginLate(each) : each.isWhole && each.order.kind === 'job',
    );
    // A stop is for whatever the machine reports by now: that may be the cancelled job under another task.
    const isMeant = halt === 'stop' ? () => true : this.watchPause();
    const again = async () => isMeant() && this.ask(halt, kind);
    const haltRunning = () => (halt === 'stop' ? this.stopRunning(kind, open) : this.pauseRunning());
    if (open.length === 0) return haltRunning();
    again().catch(() => undefined);
    const answers = Promise.all(open.map(({ isAnswered }) => isAnswered));
    const inTime = withTimeout(answers, ANSWER_LIMIT_MS).catch(() => [false]);
    const isLate = sleep(SECOND_HALT_MS).then(() => true);
    if (await Promise.race([answers.then(() => false), isLate])) again().catch(() => undefined);

    if ((await inTime).every(Boolean)) {
      if (!isMeant()) throw new Error('the job has ended or given way to another');
      return haltRunning();
    }
    // The machine may still work on what these orders were to replace.
    if (halt === 'stop' && !this.isStopConfirmed) this.keepStop(this.requests.taskAtWork());
    for (const { order } of open) this.tasks.haltWhenSeen({ ...order, undo: halt }, 'unanswered');
    again().catch(() => undefined);
    throw new UnansweredError(`${open.length} orders without an answer`);
  }

  /** The order was withdrawn, but the machine may still take it up. */
  private mayBeginLate(open: OpenOrder): boolean {
    return open.order.signal.aborted && !this.hasBegun(open);
  }

  /** The machine has begun the job, so no stop can arrive before it, even if the answer got lost. */
  protected hasBegun({ isWhole, order: { taskId = '' }, namedBefore }: OpenOrder): boolean {
    return isWhole && !namedBefore.has(taskId) && this.tasks.jobs.begun.has(taskId);
  }

  /** Fails while the machine may still work on something that was cancelled before. */
  async settleLastStop(kind: OrderKind): Promise<void> {
    const isReplaced = [...this.open].some((each) => each.isWhole && this.mayBeginLate(each));
    const stopping = this.halting.get('stop') ?? (isReplaced ? this.halt('stop', kind) : undefined);
    const settled = async () => {
      await stopping?.catch(() => undefined);
      // The stop was not meant for a job that another phone has begun since.
      const isTaken = isProcessingState(this.ext) && this.tasks.isOthers(this.requests.taskAtWork());
      if (!this.isStopConfirmed && !isTaken) await this.ask('stop', kind);
    };
    try {
      await withTimeout(settled, STOP_LIMIT_MS);
    } catch (error) {
      if (!isRefusal(error)) throw new Error('the machine has not confirmed the last stop', { cause: error });
      this.isStopConfirmed = true;
    }
  }
}
