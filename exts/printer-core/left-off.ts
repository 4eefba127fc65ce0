import { sleep, startLimit } from '@/common/timing';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';

const LOOK_MS = 500;
/** The head may end its pass first. */
const PASS_MS = 8000;
/** How long one question waits: a printer at work may be slow, and so may the cloud. */
export const LOOK_LIMIT_MS = 5000;

/**
 * For a printer that has answered a stop or a pause: fails when it goes on all the same, and when it does not tell.
 * Somebody may reach into it.
 */
export async function assertLeftOff(hasIgnored: () => Promise<boolean | undefined>): Promise<void> {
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
