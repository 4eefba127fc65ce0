import { failureText } from '@/common/failure-text';
import { hasPassed, pause } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';
import { isNotTaken, isRefusal, mayBeRefusal, UnansweredError } from '../errors/order-failures';

const AGAIN_MS = 3000;
/** While the phone changes its network, requests fail within this time, and the next one gets through. */
const CHANGE_MS = 1000;
/** After this time the first request fails, and the user is told. */
const LONGEST_MS = 12_000;
/** After this time the machine has reached the end of its way, and somebody else may use it. */
const GAP_MS = 30_000;

/** Sends a stop or a pause once more if it fails at once. If the second one is refused, the machine may have got the first. */
export async function tellThroughChange<T>(tell: () => Promise<T>, isWanted = () => true): Promise<T> {
  const start = Date.now();
  try {
    return await tell();
  } catch (error) {
    const isKnown = isNotTaken(error) || mayBeRefusal(error);
    if (isKnown || hasPassed(CHANGE_MS, start) || !isWanted()) throw error;
    await pause(CHANGE_MS);
    if (!isWanted()) throw error;
    return tell().catch((reason) => {
      throw isNotTaken(reason) ? new UnansweredError(reason) : reason;
    });
  }
}

/**
 * A busy machine may lose a stop, and the user beside it has tapped only once. So the stop is repeated until the machine
 * answers. Only the first request can make this fail: a machine that is slow to obey it may refuse the others.
 */
export async function tellUntilAnswered<T>(tell: () => Promise<T>, isWanted = () => true): Promise<T> {
  const start = Date.now();
  let isOver = false;
  let refusal: unknown;
  const later = new Promise<T>((resolve) => {
    const tellAgain = async () => {
      await pause(AGAIN_MS);
      // If the clock is set back meanwhile, the stop is still repeated.
      if (isOver || !isWanted() || Date.now() - start >= LONGEST_MS) return;
      tell().then(resolve, (error) => {
        if (isRefusal(error)) refusal = error;
      });
      void tellAgain();
    };
    void tellAgain();
  });
  try {
    return await Promise.race([tell(), later]);
  } catch (error) {
    // The machine may still obey the first request, or it has never got it. So the error is not a plain refusal.
    throw refusal === undefined ? error : new Error(failureText(error), { cause: refusal });
  } finally {
    isOver = true;
  }
}

/**
 * The same for a stop that doesn't name what it ends: if it was repeated later, it would also end what this app has ordered
 * since. If the connection was lost, the stop is sent once more when it is back. `isStateTold` is for machines that only
 * report what they do after the connection: it may be another phone's job by then.
 */
export async function tellUntilNextOrder<T>(
  ext: Pick<DeviceExtBase, 'connected' | 'once' | 'turns'>,
  tell: () => Promise<T>,
  isWanted = () => true,
  isStateTold = async () => true,
): Promise<T> {
  const { turns } = ext;
  const { count } = turns;
  const start = Date.now();
  const isMeant = () => turns.count === count && isWanted();
  const isDueSoon = () => ext.connected && isMeant();
  try {
    return await tellThroughChange(() => tellUntilAnswered(tell, isMeant), isDueSoon);
  } catch (error) {
    const tellLate = async () => {
      const isDue = !hasPassed(GAP_MS, start) && (await isStateTold());
      if (isDue && isMeant()) tell().catch(() => undefined);
    };
    if (!mayBeRefusal(error)) ext.once('connected', () => void tellLate());
    throw error;
  }
}
