import { sleep } from '@/common/timing';
import { FRAMING_STATES, jobStages, unpausedStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { UnansweredError } from '../../core/errors/order-failures';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { ReportWait } from '../../core/reports/report-wait';
import { type AskedExt, type AskState, askState, isUnheard, readStageByCloud } from './ask-state';

type Reporting = AskedExt & Pick<DeviceExtBase, 'config'>;

interface Halted {
  isAtIt(ext: Reporting): boolean;
  /** How long the machine may go on, in ms. */
  limit: number;
  /** When the machine is asked, as its report may get lost. By default at the limit. */
  asksAt?: readonly number[];
  /** What was known before the machine's answer doesn't count. */
  needsNews?: boolean;
}

/**
 * A machine that has stopped reports it in less time. A job that still waits there would begin when its button is pressed.
 */
const stopped: Halted = {
  isAtIt: (ext) => isFramingState(ext) || jobStages.includes(currentProcessingState(ext) ?? ''),
  limit: 2000,
};
/** Before it pauses, the machine may burn its line to the end. After that somebody may reach into it. */
const paused: Halted = {
  isAtIt: (ext) => unpausedStages.includes(currentProcessingState(ext) ?? ''),
  limit: 10_000,
  asksAt: [0, 2000, 5000],
};

/** False when the machine still goes on, also by its own answer. Fails when nobody can tell. */
function isSeenToLeave(
  ext: Reporting,
  { isAtIt, limit, asksAt = [], needsNews = false }: Halted,
  ask?: AskState,
): Promise<boolean> {
  const wait = new ReportWait<boolean>({
    limit,
    async atLimit() {
      // A machine that refuses the question has not refused to stop.
      await askState(ext, ask).catch((error) => Promise.reject(new UnansweredError(error)));
      look(true);
      return false;
    },
    question: { at: asksAt, ask: () => askState(ext, ask).then(() => look(true)) },
  });
  function look(isNew: boolean): undefined {
    // The last report of a disconnected machine says nothing about now.
    if (!ext.connected) wait.fail(new UnansweredError('the link is lost'));
    // Nor does a machine that was just connected again and has not reported anything yet.
    else if (isNew && currentProcessingState(ext) !== 'DISCONNECT' && !isAtIt(ext)) wait.end(true);
  }
  const follow = (_info: object, news?: { currentStatus?: string }) =>
    look(!needsNews || news?.currentStatus !== undefined);
  ext.on('UPDATE_DEVICE_INFO', follow);
  wait.onOver(() => ext.off('UPDATE_DEVICE_INFO', follow));
  look(!needsNews);
  return wait.outcome;
}

/** For a machine whose reports no longer arrive. Its answers are not stored, as they would pass for live afterwards. */
async function isReadToEnd(ext: Reporting): Promise<boolean> {
  const isAtRest = async () => {
    const stage = await readStageByCloud(ext);
    return stage !== undefined && !jobStages.includes(stage) && !FRAMING_STATES.includes(stage);
  };
  try {
    if (await isAtRest()) return true;
    await sleep(stopped.limit);
    return await isAtRest();
  } catch (error) {
    throw new UnansweredError(error);
  }
}

/** For a machine that has confirmed a stop: false when it goes on all the same. */
export const isSeenToEnd = (ext: Reporting, ask?: AskState): Promise<boolean> =>
  isUnheard(ext) ? isReadToEnd(ext) : isSeenToLeave(ext, stopped, ask);

/** The same for a pause. Only what the machine has told since then counts. */
export const isSeenToPause = (ext: Reporting, hasReported: boolean, ask?: AskState): Promise<boolean> =>
  isSeenToLeave(ext, { ...paused, needsNews: !hasReported }, ask);
