import { sleep } from '@/common/timing';
import { begunStages, endStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { ProcessingTaskRecord, ProcessingTaskStore } from './task-store';
import { changeTasks } from './task-writes';

/** A machine that has just come back may still tell that it is at work. */
const SETTLE_MS = 3000;

const FREE: readonly string[] = [...endStages, 'SLEEP'];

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
  await sleep(SETTLE_MS);
  const { connected, currentStatus = '', name = '' } = ext.deviceInfo;
  if (!connected || !FREE.includes(currentStatus)) return;
  const isNews = await changeTasks(async () => {
    const job = await store.get(taskId);
    if (!job || !begunStages.includes(job.stage)) return false;
    await store.put({ ...job, stage: 'IDLE', updatedAt: Date.now() });
    return true;
  });
  if (!isNews || isToldOtherwise()) return;
  const text = `${name}: ${ext.formatMsg(TEXT)}`;
  ext.logInfo('tellUnseenEnd', { taskId, currentStatus });
  ext.message.info(text);
  ext.emitExtMsg('ext:native:toast', { text, type: 'warning' });
}
