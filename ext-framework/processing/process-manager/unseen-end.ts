import { escapeHtml } from '@/common/escape-html';
import { singleFlight, sleep } from '@/common/timing';
import { begunStages, endStages, workingStages } from '../../contract/job-stages';
import type { ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasks } from '../../contract/task-writes';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

/** A machine that has just come back may still tell that it is at work. */
const SETTLE_MS = 3000;

const FREE: readonly string[] = [...endStages, 'SLEEP'];
/** The next print of a queue waits to be started. */
const WITHOUT_IT: readonly string[] = [...FREE, 'WAIT_START'];

const atWork: readonly string[] = [...begunStages, ...workingStages];

const TEXT = 'device.message.task_ended_unseen';

/**
 * A job of this phone had begun, and now the machine has none: it has ended while nobody was connected. Whether it
 * was finished or stopped, only a look at it tells.
 */
export async function tellUnseenEnd(
  ext: DeviceExtBase,
  { taskId }: ProcessingTaskRecord,
  store: ProcessingTaskStore,
  isToldOtherwise: () => boolean = () => false,
): Promise<void> {
  const isNews = () =>
    changeTasks(async () => {
      const job = await store.get(taskId);
      if (!job || !begunStages.includes(job.stage)) return false;
      await store.put({ ...job, stage: 'IDLE', updatedAt: Date.now() });
      return !isToldOtherwise();
    });
  await tellOnceFree(ext, isNews);
}

interface Watched {
  isToldOtherwise?: () => Promise<boolean>;
  /** It reports how each job has ended: one that is only found idle has ended on a road that was just lost. */
  reportsEnds?: boolean;
}

/** The same for a machine whose jobs have no record that tells it: it has to be lost and found by the same page. */
export function watchForUnseenEnd(
  ext: DeviceExtBase,
  isOwnJob: () => boolean | undefined,
  { isToldOtherwise = async () => false, reportsEnds = false }: Watched = {},
): () => void {
  /** "untold" is one whose end may still be reported. */
  let job: 'none' | 'atWork' | 'lost' | 'untold' = 'none';
  const hasNews = () => job === 'lost' || job === 'untold';
  const takeNews = async () => {
    const isNews = hasNews();
    job = 'none';
    return isNews && !(await isToldOtherwise());
  };
  const tell = singleFlight(() => tellOnceFree(ext, takeNews));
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

async function tellOnceFree(ext: DeviceExtBase, takeNews: () => Promise<boolean>): Promise<void> {
  await sleep(SETTLE_MS);
  const { connected, currentStatus = '', name = '' } = ext.deviceInfo;
  if (!connected || !WITHOUT_IT.includes(currentStatus) || !(await takeNews())) return;
  const text = ext.formatMsg(TEXT);
  ext.logInfo('tellUnseenEnd', { currentStatus });
  ext.message.info(`${escapeHtml(name)}: ${text}`);
  ext.emitExtMsg('ext:native:toast', { text: `${name}: ${text}`, type: 'warning' });
}
