import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';

/** What a machine can be told to begin. */
export type OrderKind = 'job' | 'frame';

/**
 * The user's own cancel has ended an order, or a stop of the machine for which he has an alarm. This says nothing about how
 * much of the order the machine has got.
 */
class OrderWithdrawn extends Error {
  override readonly name = 'OrderWithdrawn';
}

const withdrawalOf = (kind: OrderKind) => new OrderWithdrawn(`the ${kind} was cancelled`);

/** Also true for errors of modules that were built separately, which have a class of their own. */
export const isOrderWithdrawn = (error: unknown): error is OrderWithdrawn =>
  error instanceof Error && error.name === 'OrderWithdrawn';

/** What the user reads when his phone has slept over an order. */
export const ORDER_LAPSED = 'device.message.order_lapsed_asleep';

/** The phone has slept before the machine got the order. Somebody may have a hand in the machine by now. */
class OrderLapsed extends Error {
  override readonly name = 'OrderLapsed';
  readonly toast: { text: string; type: 'warning' };

  constructor(text: string) {
    super(text);
    this.toast = { text, type: 'warning' };
  }
}

export const isOrderLapsed = (error: unknown): error is OrderLapsed =>
  error instanceof Error && error.name === 'OrderLapsed';

/**
 * Why an order has ended when its own error doesn't tell: the user's cancel, a sleep of the phone, or the loss of the
 * machine. Undefined when it has failed by itself.
 */
export function orderEndOf(error: unknown, ordered: AbortSignal): unknown {
  const { cause } = (error ?? {}) as { cause?: unknown };
  return ordered.aborted ? ordered.reason : isOrderLapsed(cause) ? cause : undefined;
}

interface StandingOrder {
  controller: AbortController;
  /** The last order of this kind has not reached the machine yet. */
  isUnsent: boolean;
  /** The phone has slept since the last order of this kind. */
  hasSlept: boolean;
}

/** The orders for one machine, from any page or screen, that have not been withdrawn. */
export class Orders {
  private readonly standing = new Map<OrderKind, StandingOrder>();
  private readonly programs = new Map<OrderKind, AbortController>();
  /** The kinds that the user has withdrawn and not ordered again since. */
  private readonly withdrawn = new Map<OrderKind, AbortSignal>();
  /** Transfers that the machine has not answered yet, withdrawn or not. */
  private readonly transfers = new Set<{ kind: OrderKind; signal: AbortSignal }>();
  /** The text that tells the user of a sleep. Without it, no order lapses. */
  private describeSleep?: () => string;
  private watch?: SleepWatch;
  /** How many orders have begun. One that was refused stays open until the next, so this tells whether there is a new one. */
  count = 0;

  /** From now on, orders that have not reached the machine lapse when that is lost, or when the phone sleeps for longer. */
  letLapse(describeSleep: () => string): void {
    this.describeSleep = describeSleep;
  }

  /**
   * To be called before all that an order takes, such as checks and preparation. The signal aborts when the user withdraws
   * orders of this kind meanwhile. No other order is ended.
   */
  begin(kind: OrderKind): AbortSignal {
    this.count++;
    this.withdrawn.delete(kind);
    const { controller } = this.standing.get(kind) ?? { controller: new AbortController() };
    this.standing.set(kind, { controller, isUnsent: true, hasSlept: false });
    if (this.describeSleep) this.watch ??= watchForSleep(() => this.noteSleep());
    return controller.signal;
  }

  /**
   * The same for a program that is only being made: it is ended neither by a sleep, nor by a pause, nor by the loss of the
   * machine.
   */
  beginProgram(kind: OrderKind): AbortSignal {
    const program = this.programs.get(kind) ?? new AbortController();
    this.programs.set(kind, program);
    return program.signal;
  }

  /** Begins a change of what the machine does. If that was withdrawn or is over, the signal has already aborted. */
  beginChange(kind: OrderKind, isOver = false): AbortSignal {
    if (isOver) return AbortSignal.abort(new OrderWithdrawn(`the ${kind} is over`));
    return this.withdrawn.get(kind) ?? this.begin(kind);
  }

  /**
   * To be called right before a transfer to the machine. Fails when the order has ended. A transfer is not ended by a sleep
   * of the phone. Call the result when it is over.
   */
  send(kind: OrderKind, signal: AbortSignal): () => void {
    this.watch?.check();
    signal.throwIfAborted();
    const order = this.standing.get(kind);
    if (!order) return () => {};
    order.isUnsent = false;
    const transfer = { kind, signal: order.controller.signal };
    this.transfers.add(transfer);
    this.endIdleWatch();
    return () => {
      this.watch?.check();
      this.transfers.delete(transfer);
      this.endIdleWatch();
    };
  }

  /**
   * To be called before anything that makes the machine begin with what it was sent. Fails when the phone has slept since.
   */
  assertAwake(kind: OrderKind): void {
    this.watch?.check();
    if (this.standing.get(kind)?.hasSlept) this.refuseLapsed();
  }

  /** If the machine's orders don't lapse, nothing is refused, unless the caller has a text for it. */
  refuseLapsed(describeOthers?: () => string): void {
    const describe = this.describeSleep ?? describeOthers;
    if (describe) throw new OrderLapsed(describe());
  }

  /**
   * The machine may begin at any moment. A slow one may do so even after a stop: `orWithdrawn` also counts transfers that
   * were withdrawn.
   */
  isSending(kind?: OrderKind, { orWithdrawn = false } = {}): boolean {
    return [...this.transfers].some(
      (sent) => (kind ?? sent.kind) === sent.kind && (orWithdrawn || !sent.signal.aborted),
    );
  }

  /** An order is being checked, made or sent. For printers also the one that was sent last. */
  get isOpen(): boolean {
    return this.isSending() || [...this.standing.values()].some(({ isUnsent }) => isUnsent);
  }

  /** To be called before the stop is sent, as the machine may not know of the order yet. */
  withdraw(...kinds: OrderKind[]): void {
    this.withdrawOrders(kinds);
    for (const kind of kinds) {
      const program = this.programs.get(kind);
      this.programs.delete(kind);
      program?.abort(withdrawalOf(kind));
    }
  }

  /** The same for a pause: what the machine has, or is being sent, stays. Answers whether there was anything else. */
  withdrawUnsent(kind: OrderKind): boolean {
    const isUnsent = this.unsent.includes(kind);
    if (isUnsent) this.withdrawOrders([kind]);
    return isUnsent;
  }

  private withdrawOrders(kinds: OrderKind[]): void {
    for (const kind of kinds) this.withdrawn.set(kind, AbortSignal.abort(withdrawalOf(kind)));
    this.end(kinds, withdrawalOf);
  }

  private noteSleep(): void {
    for (const order of this.standing.values()) order.hasSlept = true;
    this.lapse(new OrderLapsed(this.describeSleep!()));
  }

  /**
   * Ends orders that have not reached the machine: somebody who has switched it off must not find it at work when it is on
   * again. If the machine's orders don't lapse, nothing ends.
   */
  lapse(reason: unknown, kinds: readonly OrderKind[] = ['job', 'frame']): void {
    if (!this.describeSleep) return;
    const lapsed = this.unsent.filter((kind) => kinds.includes(kind));
    this.end(lapsed, () => reason);
  }

  /** The kinds of which nothing is on its way to the machine yet. */
  private get unsent(): OrderKind[] {
    return [...this.standing]
      .filter(([kind, { isUnsent }]) => isUnsent && !this.isSending(kind))
      .map(([kind]) => kind);
  }

  private end(kinds: OrderKind[], reason: (kind: OrderKind) => unknown): void {
    for (const kind of kinds) {
      const order = this.standing.get(kind);
      this.standing.delete(kind);
      order?.controller.abort(reason(kind));
    }
    this.endIdleWatch();
  }

  private endIdleWatch(): void {
    if (this.isOpen) return;
    this.watch?.end();
    this.watch = undefined;
  }
}
