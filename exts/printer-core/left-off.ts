import { sleep } from '@/common/timing';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';

const LOOK_MS = 500;
/** The head may end its pass first. */
const LOOKS = 16;

/** For a printer that has answered a stop or a pause: fails when it prints on all the same. */
export async function assertLeftOff(isPrinting: () => Promise<boolean>): Promise<void> {
  for (let looks = 1; await isPrinting(); looks++) {
    if (looks === LOOKS) throw new UnansweredError('it prints on');
    await sleep(LOOK_MS);
  }
}
