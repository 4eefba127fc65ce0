import { workingStages } from '../../contract/job-stages';
import type { KeptCancel, ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';

/** Somebody who opens the app later than that has come for something else. */
const WISH_MS = 600_000;
/** Machines tell whole seconds, and the report of a start takes its time. */
const SAME_MS = 3000;

const runSince = (workedMs: number) => Date.now() - workedMs;

/** Outlasts the app: whoever presses cancel and closes it expects the machine to stop. */
export function keepCancel(store: ProcessingTaskStore, taskId: string, workedMs: number): void {
  writeCancel(store, taskId, { at: Date.now(), runSince: runSince(workedMs) });
}

export const dropCancel = (store: ProcessingTaskStore, taskId: string): void => writeCancel(store, taskId);

function writeCancel(store: ProcessingTaskStore, taskId: string, cancel?: KeptCancel): void {
  changeTasksQuietly(async () => {
    const job = await store.get(taskId);
    if (job) await store.put({ ...job, cancel });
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
  return Math.abs(runSince(await readWorkedMs()) - cancel.runSince) < SAME_MS;
}
