import { persistedStages, terminalStages, workingStages } from '../../contract/job-stages';
import type { MinimizedTaskState, ProcessingStateSnapshot } from '../../contract/processing-state';
import type { ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasksQuietly } from '../../contract/task-writes';

/**
 * Keeps the record of a task up to date with its job. A record is only created when an upload begins, or for a minimized
 * job. A job that this app doesn't follow yet keeps its record until its end, as only the record knows how long the job has
 * run.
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
    // A cancel only belongs to the run for which it was given.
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

/** Removes the records of earlier jobs of this machine. They are over, as it takes no job while it has another. */
export function dropOthers(
  store: ProcessingTaskStore,
  job: Pick<ProcessingTaskRecord, 'snCode' | 'taskId'>,
): void {
  changeTasksQuietly(async () => {
    const isOther = ({ snCode, taskId }: typeof job) => snCode === job.snCode && taskId !== job.taskId;
    await store.delete(...(await store.getAll()).filter(isOther).map(({ taskId }) => taskId));
  });
}
