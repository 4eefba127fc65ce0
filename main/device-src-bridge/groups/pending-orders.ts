import type { Ext } from '@/ext-framework/contract/ext';

type Order = 'frame' | 'job';

const followed = new WeakSet<Ext>();
const pending: Record<Order, WeakMap<Ext, AbortController>> = { frame: new WeakMap(), job: new WeakMap() };

/**
 * Aborts with the next cancel for the machine. Frames and jobs take a while to prepare and to check; what is
 * cancelled meanwhile must not start, and its machine does not know of it yet.
 */
export function untilCancelled(ext: Ext, order: Order): AbortSignal {
  if (!followed.has(ext)) {
    followed.add(ext);
    // The user may cancel on a page of the extension as well.
    ext.on('ORDERS_WITHDRAWN', (withdrawn) => cancelPending(ext, withdrawn));
  }
  const controller = pending[order].get(ext) ?? new AbortController();
  pending[order].set(ext, controller);
  return controller.signal;
}

/** Belongs ahead of the cancel that goes to the machine. */
export function cancelPending(ext: Ext, ...orders: Order[]): void {
  for (const order of orders) {
    pending[order].get(ext)?.abort(new Error(`the ${order} was cancelled`));
    pending[order].delete(ext);
  }
}
