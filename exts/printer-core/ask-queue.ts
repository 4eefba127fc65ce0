import { sleep } from '@/common/timing';

const AGAIN_MS = 500;

/**
 * A printer may once leave a print out of its queue although it makes it. If a print is missing, the queue is read again.
 */
export async function askWholeQueue<T>(
  ask: () => Promise<T>,
  lacksPrint: (answer: T) => boolean,
): Promise<T> {
  const answer = await ask();
  if (!lacksPrint(answer)) return answer;
  await sleep(AGAIN_MS);
  return ask();
}
