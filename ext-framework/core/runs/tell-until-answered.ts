import { failureText } from '@/common/failure-text';
import { hasPassed, pause } from '@/common/timing';
import type { DeviceExtBase } from '../base/device-ext-base';
import { isRefusal, mayBeRefusal } from '../errors/order-failures';

const AGAIN_MS = 3000;
/** Then the first request fails, and its user hears of it. */
const LONGEST_MS = 12_000;
/** Later the machine has come to the end of its way, and somebody else may use it. */
const GAP_MS = 30_000;

/**
 * A machine that is busy for a moment may lose a stop, and whoever stands beside it has tapped only once: it is told again
 * until it answers. Only the first request makes it fail: who is slow to obey that one may refuse the others.
 */
export async function tellUntilAnswered<T>(tell: () => Promise<T>, isWanted = () => true): Promise<T> {
  const start = Date.now();
  let isOver = false;
  let refusal: unknown;
  const later = new Promise<T>((resolve) => {
    const tellAgain = async () => {
      await pause(AGAIN_MS);
      // A clock that is set back meanwhile ends no stop.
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
    // The first one may still be obeyed, or was never heard.
    throw refusal === undefined ? error : new Error(failureText(error), { cause: refusal });
  } finally {
    isOver = true;
  }
}

/**
 * The same for a stop that names nothing: told again, it would also end what this app has ordered since. One that was lost
 * with its link is told once that is back. `isStateTold` is for machines that tell only behind their connection what they are
 * at: by then that may be another phone's job.
 */
export async function tellUntilNextOrder<T>(
  ext: Pick<DeviceExtBase, 'once' | 'turns'>,
  tell: () => Promise<T>,
  isWanted = () => true,
  isStateTold = async () => true,
): Promise<T> {
  const { turns } = ext;
  const { count } = turns;
  const start = Date.now();
  const isMeant = () => turns.count === count && isWanted();
  try {
    return await tellUntilAnswered(tell, isMeant);
  } catch (error) {
    const tellLate = async () => {
      const isDue = !hasPassed(GAP_MS, start) && (await isStateTold());
      if (isDue && isMeant()) tell().catch(() => undefined);
    };
    if (!mayBeRefusal(error)) ext.once('connected', () => void tellLate());
    throw error;
  }
}
