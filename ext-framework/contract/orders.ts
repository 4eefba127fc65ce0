import { type SleepWatch, watchForSleep } from '@/common/sleep-watch';

/** What a machine can be told to begin. */
export type OrderKind = 'job' | 'frame';

/**
 * The user's own cancel has ended an order, or a stop of the machine, of which he has an alarm. It says nothing of what the
 * machine has got of it.
 */
class OrderWithdrawn extends Error {
  override readonly name = 'OrderWithdrawn';
}

const withdrawalOf = (kind: OrderKind) => new OrderWithdrawn(`the ${kind} was cancelled`);

/** True also for those of separately built modules, which have a class of their own. */
export const isOrderWithdrawn = (error: unknown): error is OrderWithdrawn =>
  error instanceof Error && error.name === 'OrderWithdrawn';

/** What the user reads of an order that his phone has slept over. */
export const ORDER_LAPSED = 'device.message.order_lapsed_asleep';

/** The phone has slept before the machine got the order: by now somebody may have a hand in it. */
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
 * What has ended an order whose own error doesn't say so: the user's cancel, a sleep of the phone, or the loss of the
 * machine. Nothing when it has failed by itself.
 */
export function orderEndOf(error: unknown, ordered: AbortSignal): unknown {
  const { cause } = (error ?? {}) as { cause?: unknown };
  return ordered.aborted ? ordered.reason : isOrderLapsed(cause) ? cause : undefined;
}

interface StandingOrder {
  controller: AbortController;
  /** Whoever has begun it last has not come to the machine yet. */
  isUnsent: boolean;
  /** The phone has slept since it was begun last. */
  hasSlept: boolean;
}

/** What is ordered of one machine, on whatever page or screen, and has not been withdrawn. */
export class Orders {
  private readonly standing = new Map<OrderKind, StandingOrder>();
  private readonly programs = new Map<OrderKind, AbortController>();
  /** Kinds of which nothing has been begun since the user withdrew them. */
  private readonly withdrawn = new Map<OrderKind, AbortSignal>();
  /** What the machine is being sent and has not answered yet, withdrawn or not. */
  private readonly transfers = new Set<{ kind: OrderKind; signal: AbortSignal }>();
  /** What the user reads of a sleep. Without it no order lapses. */
  private describeSleep?: () => string;
  private watch?: SleepWatch;

  /** From now on what has not reached the machine ends with the loss of that, or with a longer sleep of the phone. */
  letLapse(describeSleep: () => string): void {
    this.describeSleep = describeSleep;
  }

  /**
   * Belongs ahead of everything that an order takes, its checks and its preparation: the signal aborts when the
   * user withdraws the kind meanwhile. It ends no other order.
   */
  begin(kind: OrderKind): AbortSignal {
    this.withdrawn.delete(kind);
    const { controller } = this.standing.get(kind) ?? { controller: new AbortController() };
    this.standing.set(kind, { controller, isUnsent: true, hasSlept: false });
    if (this.describeSleep) this.watch ??= watchForSleep(() => this.noteSleep());
    return controller.signal;
  }

  /** The same for a program that is only made: neither a sleep, a pause nor the loss of the machine ends it. */
  beginProgram(kind: OrderKind): AbortSignal {
    const program = this.programs.get(kind) ?? new AbortController();
    this.programs.set(kind, program);
    return program.signal;
  }

  /** Begins a change of what the machine is at: once that is withdrawn or over, the signal has aborted already. */
  beginChange(kind: OrderKind, isOver = false): AbortSignal {
    if (isOver) return AbortSignal.abort(new OrderWithdrawn(`the ${kind} is over`));
    return this.withdrawn.get(kind) ?? this.begin(kind);
  }

  /**
   * Belongs right ahead of a transfer to the machine, and fails when the order has ended. What the machine is being
   * sent goes on whatever the phone does, until the result is called.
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

  /** Belongs ahead of what has a machine begin with what it was sent: fails when the phone has slept over that. */
  assertAwake(kind: OrderKind): void {
    this.watch?.check();
    if (this.standing.get(kind)?.hasSlept) this.refuseLapsed();
  }

  /** Of machines whose orders don't lapse nothing is refused, unless the caller has a text for it. */
  refuseLapsed(describeOthers?: () => string): void {
    const describe = this.describeSleep ?? describeOthers;
    if (describe) throw new OrderLapsed(describe());
  }

  /**
   * The machine may begin at any moment. A slow one may do so behind a stop: `orWithdrawn` also counts what was withdrawn
   * on its way.
   */
  isSending(kind?: OrderKind, { orWithdrawn = false } = {}): boolean {
    return [...this.transfers].some(
      (sent) => (kind ?? sent.kind) === sent.kind && (orWithdrawn || !sent.signal.aborted),
    );
  }

  /** Something is being checked, made or sent. Of printers also what was sent last. */
  get isOpen(): boolean {
    return this.isSending() || [...this.standing.values()].some(({ isUnsent }) => isUnsent);
  }

  /** Belongs ahead of the stop that goes to the machine, which may not know of the order yet. */
  withdraw(...kinds: OrderKind[]): void {
    this.withdrawOrders(kinds);
    for (const kind of kinds) {
      const program = this.programs.get(kind);
      this.programs.delete(kind);
      program?.abort(withdrawalOf(kind));
    }
  }

  /** The same for a pause: what the machine has or is being sent stands. Answers whether there was anything else. */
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
   * Ends what has not reached the machine: whoever has switched that off must not find it at his job when it is on again. Of
   * machines whose orders don't lapse nothing ends.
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
