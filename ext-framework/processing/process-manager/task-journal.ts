import { persistedStages, terminalStages, workingStages } from '../../contract/job-stages';
import type { MinimizedTaskState, ProcessingStateSnapshot } from '../../contract/processing-state';
import type { ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';

/**
 * Keeps a task's record up to date with its job. Only the start of an upload and a minimized job make a record.
 * A job that this app has not taken up again keeps its record until it ends: it holds the time that the job has
 * run, which nobody else knows.
 */
export function writeTaskState(
  store: ProcessingTaskStore,
  taskId: string,
  snapshot: ProcessingStateSnapshot,
  minimized: MinimizedTaskState | undefined,
): void {
  const { instanceId, snCode, stage, rawStatus, isConnected, elapsedTimeMs, estimatedTimeSec } = snapshot;
  const updatedAt = Date.now();
  if (stage === 'CANCEL_PROCESS') {
    changeTasksQuietly(() => store.delete(taskId));
    return;
  }
  if (!persistedStages.includes(stage)) return;
  if (!snapshot.isLocalTask && !terminalStages.includes(stage)) return;
  changeTasksQuietly(async () => {
    const known = await store.get(taskId);
    if (!known) return;
    // A cancel is for the run that it was given to.
    const { cancel, ...rest } = known;
    await store.put({
      ...rest,
      ...(workingStages.includes(stage) && cancel && { cancel }),
      instanceId,
      snCode,
      stage,
      rawStatus,
      isConnected,
      elapsedTimeMs: Math.max(elapsedTimeMs, known.elapsedTimeMs),
      estimatedTimeSec: estimatedTimeSec ?? known.estimatedTimeSec,
      isMinimized: Boolean(minimized),
      minimizedAt: minimized?.minimizedAt ?? null,
      updatedAt,
    });
  });
}

/** The jobs before this one are over: the machine takes none while it has another. */
export function dropOthers(
  store: ProcessingTaskStore,
  job: Pick<ProcessingTaskRecord, 'snCode' | 'taskId'>,
): void {
  changeTasksQuietly(async () => {
    const isOther = ({ snCode, taskId }: typeof job) => snCode === job.snCode && taskId !== job.taskId;
    await store.delete(...(await store.getAll()).filter(isOther).map(({ taskId }) => taskId));
  });
}
