import { sleep } from '@/common/timing';

const AGAIN_MS = 500;

/** A printer may leave a print out of its queue once, and make it all the same: where one is missing it is asked again. */
export async function askWholeQueue<T>(
  ask: () => Promise<T>,
  lacksPrint: (answer: T) => boolean,
): Promise<T> {
  const answer = await ask();
  if (!lacksPrint(answer)) return answer;
  await sleep(AGAIN_MS);
  return ask();
}
