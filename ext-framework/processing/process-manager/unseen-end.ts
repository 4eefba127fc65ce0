import { escapeHtml } from '@/common/escape-html';
import { singleFlight, sleep } from '@/common/timing';
import { begunStages, endStages, LONGEST_REST_MS, workingStages } from '../../contract/job-stages';
import type { MachineState } from '../../contract/machine-state';
import type { ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isRefusal } from '../../core/errors/order-failures';
import { LONG_ENOUGH } from '../../core/messages/native-warning';
import type { AskState } from '../delivery/ask-state';

/** A machine that was just connected may still report its old state. */
const SETTLE_MS = 3000;

const FREE: readonly string[] = [...endStages, 'SLEEP'];
/** States without a running job. In the last one, the next print of a queue waits to be started. */
const WITHOUT_IT: readonly string[] = [...FREE, 'WAIT_START'];

const atWork: readonly string[] = [...begunStages, ...workingStages];

const TEXT = 'device.message.task_ended_unseen';

interface Told {
  ask?: AskState;
  isToldOtherwise?: () => boolean;
  /** The machine works on the job of another phone by now, so nobody may reach into it. */
  isAtOthers?: () => boolean;
}

/** Notes the end of a job. Answers false if its end was noted already, so that the user is only told once. */
export function endRecord(
  store: ProcessingTaskStore,
  taskId: string,
  stage: MachineState = 'IDLE',
): Promise<boolean> {
  return changeTasks(async () => {
    const job = await store.get(taskId);
    if (!job || !begunStages.includes(job.stage)) return false;
    await store.put({ ...job, stage, updatedAt: Date.now() });
    return true;
  });
}

/**
 * A job of this phone had begun, but the machine has none now: the job has ended without a connection. The user is told, as
 * only he can see whether it was finished or stopped.
 */
export async function tellUnseenEnd(
  ext: DeviceExtBase,
  { taskId, stage }: ProcessingTaskRecord,
  store: ProcessingTaskStore,
  { ask, isToldOtherwise = () => false, isAtOthers }: Told = {},
): Promise<void> {
  if (!begunStages.includes(stage)) return;
  const isNews = async () => (await endRecord(store, taskId)) && !isToldOtherwise();
  await tellOnceFree(ext, isNews, ask, isAtOthers);
}

interface Watched extends Omit<Told, 'isToldOtherwise'> {
  isToldOtherwise?: () => Promise<boolean>;
  /** The machine reports how each job has ended. If it is only found idle, the report got lost with its connection. */
  reportsEnds?: boolean;
}

/**
 * The same for machines whose jobs have no such record. Only works if the page stays open while the machine is disconnected.
 */
export function watchForUnseenEnd(
  ext: DeviceExtBase,
  isOwnJob: () => boolean | undefined,
  { isToldOtherwise = async () => false, reportsEnds = false, ask, isAtOthers }: Watched = {},
): () => void {
  /** "untold": the end may still be reported. */
  let job: 'none' | 'atWork' | 'lost' | 'untold' = 'none';
  const hasNews = () => job === 'lost' || job === 'untold';
  const takeNews = async () => {
    const isNews = hasNews();
    job = 'none';
    return isNews && !(await isToldOtherwise());
  };
  const tell = singleFlight(() => tellOnceFree(ext, takeNews, ask, isAtOthers));
  const follow = () => {
    const { currentStatus = '' } = ext.deviceInfo;
    if (currentStatus === 'DISCONNECT') {
      if (job === 'atWork') job = 'lost';
      return;
    }
    if (atWork.includes(currentStatus)) {
      // At the end of a job, the task may be gone before the state changes.
      job = (isOwnJob() ?? job !== 'none') ? 'atWork' : 'none';
      return;
    }
    if (reportsEnds && job === 'atWork' && currentStatus === 'IDLE') job = 'untold';
    const isTold =
      currentStatus === 'FINISH_PROCESS' || (job === 'untold' && currentStatus === 'CANCEL_PROCESS');
    if (!isTold && hasNews()) tell().catch((error) => ext.logError('unseen end', error));
    else if (FREE.includes(currentStatus)) job = 'none';
  };
  ext.on('UPDATE_DEVICE_INFO', follow);
  return () => ext.off('UPDATE_DEVICE_INFO', follow);
}

/**
 * Waits until the machine has been idle for longer than between two steps. When it works meanwhile, the time begins again.
 */
async function restForLong(ext: DeviceExtBase, isIdle: () => boolean | undefined): Promise<void> {
  let wasBusy = false;
  const follow = () => {
    wasBusy ||= !isIdle();
  };
  ext.on('UPDATE_DEVICE_INFO', follow);
  do {
    wasBusy = false;
    await sleep(LONGEST_REST_MS - SETTLE_MS);
  } while (wasBusy && isIdle());
  ext.off('UPDATE_DEVICE_INFO', follow);
}

async function isAnswered(ext: DeviceExtBase, ask: AskState): Promise<boolean> {
  try {
    await ask();
    return true;
  } catch (error) {
    ext.logError('unseen end', error);
    return isRefusal(error);
  }
}

/**
 * Tells the user when the machine has really no job any more. Between two steps it may answer that it is idle, so it is
 * asked once more.
 */
async function tellOnceFree(
  ext: DeviceExtBase,
  takeNews: () => Promise<boolean>,
  ask?: AskState,
  isAtOthers = () => false,
): Promise<void> {
  const isFree = () => ext.deviceInfo.connected && WITHOUT_IT.includes(ext.deviceInfo.currentStatus ?? '');
  // If the machine has reported an end meanwhile, that stays on the screen.
  const isIdle = () => isFree() && ext.deviceInfo.currentStatus === 'IDLE';
  do await sleep(SETTLE_MS);
  while (ext.deviceInfo.connected && isAtOthers());
  if (ask && isIdle()) {
    // A user who is told will look at his job. He might reach into a laser that still goes on.
    await restForLong(ext, isIdle);
    // If the phone has slept meanwhile, it may have missed the next step.
    while (isIdle() && !(await isAnswered(ext, ask))) await sleep(SETTLE_MS);
  }
  if (!isFree() || !(await takeNews())) return;
  const { shownName: name } = ext;
  const text = ext.formatMsg(TEXT);
  ext.logInfo('tellUnseenEnd', { currentStatus: ext.deviceInfo.currentStatus });
  const contentI18nKey = `${escapeHtml(name)}: ${text}`;
  ext.showMessage({ key: TEXT, contentI18nKey, type: 'info', options: { duration: LONG_ENOUGH } });
  ext.emitExtMsg('ext:native:toast', { text: `${name}: ${text}`, type: 'warning' });
}
