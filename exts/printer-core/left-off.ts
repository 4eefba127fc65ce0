import { hasPassed, sleep, startLimit, withTimeout } from '@/common/timing';
import { isRefusal, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { Road } from '@/ext-framework/processing/delivery/roads';

const LOOK_MS = 500;
/** The head may first finish its pass. */
const PASS_MS = 8000;
/** After this time, a printer that has confirmed an order and forgotten it is told again. */
const AGAIN_MS = 3000;
/** For a user who has already waited for an answer, and should soon hear that there is none. */
const SOON_MS = 2000;
/** How long one question waits: a printer at work may be slow, and so may the cloud. */
export const LOOK_LIMIT_MS = 5000;
/**
 * The longest rest between two steps of a print. A printer that rests for longer has broken the print off, though its queue
 * may still list it as begun.
 */
export const LONGEST_PRINT_REST_MS = 180_000;

/**
 * How a printer has reacted to a cancel or a pause. While it is "resting" between two steps, it may not have known which
 * print was meant, and may go on with it.
 */
export type HaltOutcome = 'obeyed' | 'ignored' | 'resting' | 'untold';

/**
 * For a cancel that has failed: the print may have ended just then, or only the answer is late or lost. Answers by which
 * road the end is known. Fails as the cancel did when the printer still has the task or doesn't answer soon.
 */
export async function assertGivenUp(
  failure: unknown,
  findOutcome: () => Promise<HaltOutcome>,
): Promise<Road> {
  const outcome = await withTimeout(findOutcome, SOON_MS).catch((): HaltOutcome => 'untold');
  const isRefused = isRefusal(failure);
  // The printer may have refused only because it knew of no print at that moment.
  if (isRefused && outcome === 'untold') throw new UnansweredError(failure);
  if (outcome !== 'obeyed' && !(isRefused && outcome === 'resting')) throw failure;
  return isRefused ? 'own' : 'cloud';
}

/**
 * For a printer that has answered a stop or a pause: fails when it goes on all the same, or doesn't tell. The user may be
 * about to reach into it.
 */
export async function assertLeftOff(
  findOutcome: () => Promise<HaltOutcome>,
  tellAgain?: () => Promise<unknown>,
): Promise<void> {
  let isLate = false;
  let toldAt = Date.now();
  const endLimit = startLimit(PASS_MS, () => {
    isLate = true;
  });
  try {
    for (let outcome = await findOutcome(); outcome !== 'obeyed'; outcome = await findOutcome()) {
      if (isLate)
        throw new UnansweredError(
          outcome === 'untold' ? 'it does not tell whether it prints' : 'it has not done it',
        );
      if (tellAgain && outcome === 'ignored' && hasPassed(AGAIN_MS, toldAt)) {
        toldAt = Date.now();
        tellAgain().catch(() => undefined);
      }
      await sleep(LOOK_MS);
    }
  } finally {
    endLimit();
  }
}
