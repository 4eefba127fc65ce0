/** What a machine can be told to begin. */
export type OrderKind = 'job' | 'frame';

/** The user's own cancel has ended an order. It says nothing of what the machine has got of it. */
class OrderWithdrawn extends Error {
  override readonly name = 'OrderWithdrawn';
}

/** True also for those of separately built modules, which have a class of their own. */
export const isOrderWithdrawn = (error: unknown): error is OrderWithdrawn =>
  error instanceof Error && error.name === 'OrderWithdrawn';

/** What is ordered of one machine, on whatever page or screen, and has not been withdrawn. */
export class Orders {
  private readonly standing = new Map<OrderKind, AbortController>();

  /**
   * Belongs ahead of everything that an order takes, its checks and its preparation: the signal aborts when the
   * user withdraws the kind meanwhile. It ends no other order.
   */
  begin(kind: OrderKind): AbortSignal {
    const controller = this.standing.get(kind) ?? new AbortController();
    this.standing.set(kind, controller);
    return controller.signal;
  }

  /** Belongs ahead of the stop that goes to the machine, which may not know of the order yet. */
  withdraw(...kinds: OrderKind[]): void {
    for (const kind of kinds) {
      const controller = this.standing.get(kind);
      this.standing.delete(kind);
      controller?.abort(new OrderWithdrawn(`the ${kind} was cancelled`));
    }
  }
}
