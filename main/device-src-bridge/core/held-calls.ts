import { watchForSleep } from '@/common/sleep-watch';
import { hasPassed } from '@/common/timing';
import { ORDER_LAPSED } from '@/ext-framework/contract/orders';
import { findBySn, findMeant } from './device-access';

/**
 * Calls that had to wait while the page was suspended arrive at once when it runs again. A new tap of the user takes longer
 * than this.
 */
const ARRIVAL_MS = 500;

let check = () => {};
let wokenAt = Number.NEGATIVE_INFINITY;

/** Returns a function that ends the watch. */
export function watchForHeldCalls(): () => void {
  const watch = watchForSleep(() => {
    wokenAt = Date.now();
  });
  check = watch.check;
  return watch.end;
}

/**
 * To be called before calls that are marked with `begins`. Fails if the call was made before the phone slept, as by now
 * somebody may have a hand in the machine. A hidden page is not checked, as its timers are always late.
 */
export function assertNotHeld(payload: unknown): void {
  check();
  if (hasPassed(ARRIVAL_MS, wokenAt) || globalThis.document?.hidden) return;
  const { snCode } = (payload ?? {}) as { snCode?: string };
  // With a serial number the call may also mean a machine that the user has left.
  const ext = snCode ? findBySn(snCode) : findMeant(() => true);
  ext?.orders.refuseLapsed(() => ext.appContext.formatMsg(ORDER_LAPSED));
}
