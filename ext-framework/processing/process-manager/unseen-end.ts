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

/** A machine that has just come back may still tell that it is at work. */
const SETTLE_MS = 3000;

const FREE: readonly string[] = [...endStages, 'SLEEP'];
/** The next print of a queue waits to be started. */
const WITHOUT_IT: readonly string[] = [...FREE, 'WAIT_START'];

const atWork: readonly string[] = [...begunStages, ...workingStages];

const TEXT = 'device.message.task_ended_unseen';

interface Told {
  ask?: AskState;
  isToldOtherwise?: () => boolean;
  /** By now the machine is at the job of another phone, into which nobody may reach. */
  isAtOthers?: () => boolean;
}

/** Whether the record still had the job at work: its end is news only once. */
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
 * A job of this phone had begun, and now the machine has none: it has ended while nobody was connected. Whether it
 * was finished or stopped, only a look at it tells.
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
  /** It reports how each job has ended: one that is only found idle has ended on a road that was just lost. */
  reportsEnds?: boolean;
}

/** The same for a machine whose jobs have no record that tells it: it has to be lost and found by the same page. */
export function watchForUnseenEnd(
  ext: DeviceExtBase,
  isOwnJob: () => boolean | undefined,
  { isToldOtherwise = async () => false, reportsEnds = false, ask, isAtOthers }: Watched = {},
): () => void {
  /** "untold" is one whose end may still be reported. */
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
      // Its end may take the task away ahead of the state.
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

/** A job may have several rests, each of which counts by itself. */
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

/** Between two steps of a job a machine may answer that it is idle, and then report nothing: so it is asked once more. */
async function tellOnceFree(
  ext: DeviceExtBase,
  takeNews: () => Promise<boolean>,
  ask?: AskState,
  isAtOthers = () => false,
): Promise<void> {
  const isFree = () => ext.deviceInfo.connected && WITHOUT_IT.includes(ext.deviceInfo.currentStatus ?? '');
  // An end that it has reported meanwhile stays on the screen.
  const isIdle = () => isFree() && ext.deviceInfo.currentStatus === 'IDLE';
  do await sleep(SETTLE_MS);
  while (ext.deviceInfo.connected && isAtOthers());
  if (ask && isIdle()) {
    // Whoever is told looks at his job, and may reach into a laser that goes on.
    await restForLong(ext, isIdle);
    // A phone that has slept meanwhile may have missed the next step.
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
