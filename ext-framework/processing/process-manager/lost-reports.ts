import { singleFlight, sleep } from '@/common/timing';
import { endStages, jobStages, STEP_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCloudOnlyLink } from '../../core/checks/common-check-rules';
import { isRefusal } from '../../core/errors/order-failures';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { readStageByCloud } from '../delivery/ask-state';

/** Between two steps it may move its head first, or warm up: behind each of these it is asked once more. In ms. */
const LOOKS = [STEP_REST_MS, 5000, 10_000, 20_000];
/** Between two questions to a machine that only the cloud reaches. */
const FROM_AFAR_MS = 30_000;

export type ReportingExt = Pick<
  DeviceExtBase,
  'config' | 'connected' | 'connector' | 'deviceInfo' | 'off' | 'on' | 'orders'
> & { readonly delivery?: { readonly frames?: { readonly isHeld: boolean }; leaveJob?(): void } };

/**
 * Has the machine asked where its next report, such as that of a job's start or end, may be missing: it need not tell it
 * again. `ask` answers whether that has settled it.
 */
export function watchForLostReports(ext: ReportingExt, ask: () => Promise<boolean>): void {
  let isAtJob = false;
  /** Its first state since it was connected is still to come. */
  let isNew = false;
  /** The rest behind which the machine is asked. */
  let rest: object | undefined;
  const stage = () => currentProcessingState(ext) ?? '';
  // A frame that the opened lid holds passes for idle, and gives way to whatever is begun.
  const isIdle = () => stage() === 'IDLE' && !ext.delivery?.frames?.isHeld;

  /** Behind a rest in the middle of a job it may report nothing more: the job would stay hidden. */
  const lookAgain = async (look = ask) => {
    const asked = {};
    rest = asked;
    const isResting = () => rest === asked && ext.connected && isIdle();
    for (const ms of LOOKS) {
      await sleep(ms);
      while (isResting() && !(await look())) await sleep(STEP_REST_MS);
      if (!isResting()) break;
    }
    if (rest === asked) rest = undefined;
  };
  /** The machine doesn't know the task yet that is being sent, and would answer another one. */
  const askUnlessOrdered = async () => {
    if (!ext.orders.isOpen) await ask();
    // Most rest by rights: an answer that is lost is made up for by the next look.
    return true;
  };

  const followRest = () => {
    // It keeps its job meanwhile, and wakes or comes back as an idle one.
    if (['SLEEP', 'DISCONNECT', ''].includes(stage())) return;
    const wasAtJob = isAtJob;
    const wasNew = isNew;
    isAtJob = jobStages.includes(stage()) || isFramingState(ext);
    isNew = false;
    if (!isIdle()) return;
    if (wasAtJob) void lookAgain();
    else if (wasNew && !rest) void lookAgain(askUnlessOrdered);
  };

  /** The cloud may lose a single report. */
  const askFromAfar = singleFlight(async () => {
    for (;;) {
      await sleep(FROM_AFAR_MS);
      if (!ext.connected) return;
      if (isCloudOnlyLink(ext) && (await hasMissedReport(ext))) await ask();
    }
  });

  ext.on('UPDATE_DEVICE_INFO', (_info, news) => {
    if (news?.currentStatus) followRest();
  });
  ext.on('connected', () => {
    isNew = true;
    followRest();
    void askFromAfar();
  });
}

/** Pages leave a job as soon as its machine passes for idle, and would not come back to it with the next step. */
async function hasMissedReport(ext: ReportingExt): Promise<boolean> {
  const isOver = (stage = '') => endStages.includes(stage);
  try {
    const stage = await readStageByCloud(ext);
    const known = currentProcessingState(ext);
    // How the last job has ended stays on the screen.
    if (stage === known || (isOver(stage) && isOver(known))) return false;
    if (stage !== 'IDLE') return true;
    await sleep(STEP_REST_MS);
    return (await readStageByCloud(ext)) === 'IDLE';
  } catch (error) {
    // Some lines know only a question of their own.
    return isRefusal(error);
  }
}
