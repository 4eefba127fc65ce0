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
 * Whether a printer goes on with a print behind an order. "hidden" is one that its queue lacks, as it may between two steps.
 * Nothing when it does not tell.
 */
export type Ignored = boolean | 'hidden' | undefined;

/**
 * For a cancel that has failed: the print may have ended just then, or only the answer is late or lost. Answers by which
 * road that is known, and fails as the cancel did when the printer still has the task or does not tell soon.
 */
export async function assertGivenUp(failure: unknown, hasIgnored: () => Promise<Ignored>): Promise<Road> {
  const answer = await withTimeout(hasIgnored, SOON_MS).catch(() => undefined);
  // It has refused only because it knew of no print just then.
  const isTooEarly = answer === 'hidden' && isRefusal(failure);
  // The same may be so where it doesn't tell.
  if (answer === undefined && isRefusal(failure)) throw new UnansweredError(failure);
  if (answer !== false && !isTooEarly) throw failure;
  return isRefusal(failure) ? 'own' : 'cloud';
}

/**
 * For a printer that has answered a stop or a pause: fails when it goes on all the same, and when it does not tell.
 * Somebody may reach into it.
 */
export async function assertLeftOff(hasIgnored: () => Promise<Ignored>): Promise<void> {
  let isLate = false;
  const endLimit = startLimit(PASS_MS, () => {
    isLate = true;
  });
  try {
    for (let answer = await hasIgnored(); answer !== false; answer = await hasIgnored()) {
      if (isLate)
        throw new UnansweredError(answer ? 'it has not done it' : 'it does not tell whether it prints');
      await sleep(LOOK_MS);
    }
  } finally {
    endLimit();
  }
}
