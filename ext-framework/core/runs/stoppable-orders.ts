import { withTimeout } from '@/common/timing';
import { isRefusal } from '../errors/order-failures';
import { type LateWork, ON_ITS_WAY_MS } from './late-work';

/**
 * Orders for work that goes on until it is stopped, such as a move or a calibration. An order that is still on its way may
 * arrive after the stop, and would begin all the same. So the stop is repeated then, unless something was ordered since.
 */
export class StoppableOrders {
  private readonly onTheirWay = new Set<Promise<unknown>>();
  private starts = 0;
  private cancels = 0;

  constructor(private readonly late?: LateWork) {}

  /**
   * To be called before waiting for something that an order needs. The result tells whether the user has cancelled since.
   */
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

  /** The same when the user leaves the machine. Orders that are not sent yet are not cancelled. */
  async stop<T>(tell: () => Promise<T>): Promise<T> {
    const { starts, onTheirWay } = this;
    this.late?.noteStop(tell);
    if (onTheirWay.size === 0) return tell();
    const [told] = await Promise.allSettled([tell(), ...onTheirWay]);
    const isTold = told.status === 'fulfilled';
    try {
      if (starts === this.starts) return await tell();
    } catch (error) {
      // A refused second stop is no failure: there may be nothing left to stop.
      if (!isTold || !isRefusal(error)) throw error;
    }
    if (!isTold) throw told.reason;
    return told.value;
  }
}
