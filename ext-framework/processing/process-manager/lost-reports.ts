import { singleFlight, sleep } from '@/common/timing';
import { endStages, jobStages, measuringStages, STEP_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCloudOnlyLink } from '../../core/checks/common-check-rules';
import { isRefusal } from '../../core/errors/order-failures';
import { currentProcessingState, isFramingState } from '../../core/job/processing-state';
import { readStageByCloud } from '../delivery/ask-state';

/**
 * When to ask a machine that rests between two steps, in ms. It may move its head or warm up first, so it is asked several
 * times.
 */
const LOOKS = [STEP_REST_MS, 5000, 10_000, 20_000];
/** The pause between two questions to a machine that only the cloud reaches. */
const FROM_AFAR_MS = 30_000;

export type ReportingExt = Pick<
  DeviceExtBase,
  'config' | 'connected' | 'connector' | 'deviceInfo' | 'off' | 'on' | 'orders'
> & { readonly delivery?: { readonly frames?: { readonly isHeld: boolean }; leaveJob?(): void } };

/**
 * Asks the machine for its state when a report may be missing, such as that of a job's start or end, as the machine may not
 * repeat it. `ask` answers whether the question is settled.
 */
export function watchForLostReports(ext: ReportingExt, ask: () => Promise<boolean>): void {
  let isAtJob = false;
  /** The machine was connected again, and has not reported its state since. */
  let isNew = false;
  /** The rest during which the machine is being asked. */
  let rest: object | undefined;
  const stage = () => currentProcessingState(ext) ?? '';
  // A frame that an opened lid has paused is reported as idle. Any other work may replace it.
  const isIdle = () => stage() === 'IDLE' && !ext.delivery?.frames?.isHeld;

  /** After a rest during a job, the next report may be missing, and the job would not be shown again. */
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
  /** Not while a job is being sent: the machine doesn't know that task yet, and would answer another one. */
  const askUnlessOrdered = async () => {
    if (!ext.orders.isOpen) await ask();
    // Mostly the machine is really idle. If this answer gets lost, the next question makes up for it.
    return true;
  };

  const followRest = () => {
    // The machine keeps its job meanwhile, and may report that it is idle afterwards. A head is focused during a job if a phone
    // has heard of that too late.
    if (['SLEEP', 'DISCONNECT', '', ...measuringStages].includes(stage())) return;
    const wasAtJob = isAtJob;
    const wasNew = isNew;
    isAtJob = jobStages.includes(stage()) || isFramingState(ext);
    isNew = false;
    if (!isIdle()) return;
    if (wasAtJob) void lookAgain();
    else if (wasNew && !rest) void lookAgain(askUnlessOrdered);
  };

  /** Asks regularly, as the cloud may lose a single report. */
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

/**
 * Whether the known state is out of date. "Idle" has to be confirmed by a second answer: pages leave a job as soon as its
 * machine counts as idle, and don't return with its next step.
 */
async function hasMissedReport(ext: ReportingExt): Promise<boolean> {
  const isOver = (stage = '') => endStages.includes(stage);
  try {
    const stage = await readStageByCloud(ext);
    const known = currentProcessingState(ext);
    // The result of the last job stays on the screen.
    if (stage === known || (isOver(stage) && isOver(known))) return false;
    if (stage !== 'IDLE') return true;
    await sleep(STEP_REST_MS);
    return (await readStageByCloud(ext)) === 'IDLE';
  } catch (error) {
    // Some lines of machines don't know this question, but have one of their own, which `ask` uses.
    return isRefusal(error);
  }
}
