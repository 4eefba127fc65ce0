import { type DeviceApis, operationOf } from '../../contract/device-api';
import { workingStages } from '../../contract/job-stages';
import type { KeptCancel, ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';
import { isRefusal } from '../../core/errors/order-failures';
import type { DeliveringExt } from '../delivery/delivering-ext';

/** Somebody who opens the app later than that has come for something else. */
const WISH_MS = 600_000;
/** Machines tell whole seconds, and the report of a start takes its time. */
const SAME_MS = 3000;

/**
 * Outlasts the app: whoever presses cancel and closes it expects the machine to stop. The record tells how long the job
 * had run also when the link is lost by now.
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
    // Of a refused one the user knows that the job goes on.
    isAnswered = isRefusal(error);
    throw error;
  } finally {
    if (isAnswered) void forgetCancel(store, taskId, ext);
  }
}

/** The same task may be started again. Until then a machine that only rests may go on, also unheard behind a lost link. */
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
 * Whether the machine is still at the run that was cancelled. Somebody who has held it or started it anew since then
 * wants it.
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
