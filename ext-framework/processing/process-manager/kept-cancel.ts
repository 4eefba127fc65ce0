import { type DeviceApis, operationOf } from '../../contract/device-api';
import { workingStages } from '../../contract/job-stages';
import type { KeptCancel, ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';
import { isRefusal } from '../../core/errors/order-failures';
import type { DeliveringExt } from '../delivery/delivering-ext';

/** After this time a kept cancel is not repeated: somebody who opens the app that late has come for something else. */
const WISH_MS = 600_000;
/** Machines tell whole seconds, and the report of a start takes its time. */
const SAME_MS = 3000;

/**
 * Keeps a cancel in the task's record until the machine has answered: somebody who cancels a job and closes the app expects
 * the machine to stop. The record also tells how long the job had run, in case the link is lost.
 */
export async function keepCancel<T>(
  store: ProcessingTaskStore,
  taskId: string | undefined,
  cancel: () => Promise<T>,
  ext: Pick<DeliveringExt, 'connected' | 'delivery'>,
): Promise<T> {
  if (!taskId) return cancel();
  writeCancel(store, taskId, ({ updatedAt, elapsedTimeMs }) => ({
    at: Date.now(),
    runSince: updatedAt - elapsedTimeMs,
  }));
  let isAnswered = true;
  try {
    return await cancel();
  } catch (error) {
    // When the machine refuses the cancel, the user is told that the job goes on.
    isAnswered = isRefusal(error);
    throw error;
  } finally {
    if (isAnswered) void forgetCancel(store, taskId, ext);
  }
}

/**
 * Removes the cancel from the record, as the same task may be started again. But first waits while the machine only rests
 * and may go on. If the link is lost by then, the cancel stays.
 */
async function forgetCancel(
  store: ProcessingTaskStore,
  taskId: string,
  ext: Pick<DeliveringExt, 'connected' | 'delivery'>,
): Promise<void> {
  const rest = ext.delivery.whenRestOver();
  await rest;
  if (!rest || ext.connected) writeCancel(store, taskId, () => undefined);
}

function writeCancel(
  store: ProcessingTaskStore,
  taskId: string,
  cancelOf: (job: ProcessingTaskRecord) => KeptCancel | undefined,
): void {
  changeTasksQuietly(async () => {
    const job = await store.get(taskId);
    if (job) await store.put({ ...job, cancel: cancelOf(job) });
  });
}

/**
 * Whether the machine still works on the run that was cancelled. If somebody has paused or restarted the job since, it is
 * wanted.
 */
export async function isStillCancelled(
  { cancel, stage }: ProcessingTaskRecord,
  readWorkedMs: () => Promise<number>,
): Promise<boolean> {
  if (!cancel || !workingStages.includes(stage) || !(Math.abs(Date.now() - cancel.at) < WISH_MS))
    return false;
  return Math.abs(Date.now() - (await readWorkedMs()) - cancel.runSince) < SAME_MS;
}

/** How long the job has run, without its pauses. NaN when the machine does not tell. */
export async function readWorkedMs(apis: DeviceApis | null | undefined): Promise<number> {
  const progress = await operationOf(apis, 'processing')?.<{ time?: unknown } | undefined>();
  return Number(progress?.time ?? Number.NaN) * 1000;
}
