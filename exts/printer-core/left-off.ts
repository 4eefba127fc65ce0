import { sleep, startLimit, withTimeout } from '@/common/timing';
import { isRefusal, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { Road } from '@/ext-framework/processing/delivery/roads';

const LOOK_MS = 500;
/** The head may end its pass first. */
const PASS_MS = 8000;
/** Who has been kept waiting for an answer already hears soon that there is none. */
const SOON_MS = 2000;
/** How long one question waits: a printer at work may be slow, and so may the cloud. */
export const LOOK_LIMIT_MS = 5000;
/** Between two steps of a print. Who rests for longer has broken it off, though the queue may keep it as begun. */
export const LONGEST_PRINT_REST_MS = 180_000;

/**
 * What a printer has made of a cancel or a pause. One that is "resting" between two steps may not have known which print was
 * meant, and go on with it.
 */
export type HaltOutcome = 'obeyed' | 'ignored' | 'resting' | 'untold';

/**
 * For a cancel that has failed: the print may have ended just then, or only the answer is late or lost. Answers by which
 * road that is known, and fails as the cancel did when the printer still has the task or does not tell soon.
 */
export async function assertGivenUp(
  failure: unknown,
  findOutcome: () => Promise<HaltOutcome>,
): Promise<Road> {
  const outcome = await withTimeout(findOutcome, SOON_MS).catch((): HaltOutcome => 'untold');
  const isRefused = isRefusal(failure);
  // It may have refused only because it knew of no print just then.
  if (isRefused && outcome === 'untold') throw new UnansweredError(failure);
  if (outcome !== 'obeyed' && !(isRefused && outcome === 'resting')) throw failure;
  return isRefused ? 'own' : 'cloud';
}

/**
 * For a printer that has answered a stop or a pause: fails when it goes on all the same, and when it does not tell.
 * Somebody may reach into it.
 */
export async function assertLeftOff(findOutcome: () => Promise<HaltOutcome>): Promise<void> {
  let isLate = false;
  const endLimit = startLimit(PASS_MS, () => {
    isLate = true;
  });
  try {
    for (let outcome = await findOutcome(); outcome !== 'obeyed'; outcome = await findOutcome()) {
      if (isLate)
        throw new UnansweredError(
          outcome === 'untold' ? 'it does not tell whether it prints' : 'it has not done it',
        );
      await sleep(LOOK_MS);
    }
  } finally {
    endLimit();
  }
}
