import { hasPassed, pause } from '@/common/timing';
import { isRefusal } from '../errors/order-failures';

const AGAIN_MS = 3000;
/** Then the first request fails, and its user hears of it. */
const LONGEST_MS = 12_000;

/**
 * A machine that is busy for a moment may lose a stop, and whoever stands beside it has tapped only once: it is told again
 * until it answers. Only the first request makes it fail: who is slow to obey that one may refuse the others.
 */
export async function tellUntilAnswered<T>(tell: () => Promise<T>, isWanted: () => boolean): Promise<T> {
  const start = Date.now();
  let isOver = false;
  let refusal: unknown;
  const later = new Promise<T>((resolve) => {
    const tellAgain = async () => {
      await pause(AGAIN_MS);
      if (isOver || !isWanted() || hasPassed(LONGEST_MS, start)) return;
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
    throw refusal ?? error;
  } finally {
    isOver = true;
  }
}
