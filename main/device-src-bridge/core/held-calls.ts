import { watchForSleep } from '@/common/sleep-watch';
import { hasPassed } from '@/common/timing';
import { ORDER_LAPSED } from '@/ext-framework/contract/orders';
import { findBySn, findMeant } from './device-access';

/** Calls that have waited for a page that stood still come at once when it goes on; no finger is that fast. */
const ARRIVAL_MS = 500;

let check = () => {};
let wokenAt = Number.NEGATIVE_INFINITY;

/** Answers what ends it. */
export function watchForHeldCalls(): () => void {
  const watch = watchForSleep(() => {
    wokenAt = Date.now();
  });
  check = watch.check;
  return watch.end;
}

/**
 * Belongs ahead of calls that are marked with `begins`: fails when this one was made before the phone slept. By now somebody
 * may have a hand in the machine. The timers of a hidden page are late: there nobody can tell.
 */
export function assertNotHeld(payload: unknown): void {
  check();
  if (hasPassed(ARRIVAL_MS, wokenAt) || globalThis.document?.hidden) return;
  const { snCode } = (payload ?? {}) as { snCode?: string };
  // Some calls also reach machines that their user has left.
  const ext = snCode ? findBySn(snCode) : findMeant(() => true);
  ext?.orders.refuseLapsed(() => ext.appContext.formatMsg(ORDER_LAPSED));
}
