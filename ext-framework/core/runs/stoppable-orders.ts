import { withTimeout } from '@/common/timing';
import { isRefusal } from '../errors/order-failures';
import { type LateWork, ON_ITS_WAY_MS } from './late-work';

/**
 * What a machine does until it is told to stop, such as a move or a calibration. An order that is still on its way may come
 * behind its stop, and would begin all the same: the machine is told once more then. What is ordered later goes on.
 */
export class StoppableOrders {
  private readonly onTheirWay = new Set<Promise<unknown>>();
  private starts = 0;
  private cancels = 0;

  constructor(private readonly late?: LateWork) {}

  /** Belongs ahead of what an order waits for. The result tells whether it was cancelled since. */
  watchCancel(): () => boolean {
    const { cancels } = this;
    return () => cancels !== this.cancels;
  }

  async send<T>(order: () => Promise<T>): Promise<T> {
    this.starts++;
    const answer = order();
    this.late?.noteOrder(answer);
    const arrival = withTimeout(answer, ON_ITS_WAY_MS);
    this.onTheirWay.add(arrival);
    const forget = () => this.onTheirWay.delete(arrival);
    arrival.catch(forget);
    try {
      return await answer;
    } finally {
      forget();
    }
  }

  cancel<T>(tell: () => Promise<T>): Promise<T> {
    this.cancels++;
    return this.stop(tell);
  }

  /** The same for a machine that is left: it takes nothing back that has not been sent yet. */
  async stop<T>(tell: () => Promise<T>): Promise<T> {
    const { starts, onTheirWay } = this;
    this.late?.noteStop(tell);
    if (onTheirWay.size === 0) return tell();
    const [told] = await Promise.allSettled([tell(), ...onTheirWay]);
    const isTold = told.status === 'fulfilled';
    try {
      if (starts === this.starts) return await tell();
    } catch (error) {
      // There may be nothing to stop any more.
      if (!isTold || !isRefusal(error)) throw error;
    }
    if (!isTold) throw told.reason;
    return told.value;
  }
}
