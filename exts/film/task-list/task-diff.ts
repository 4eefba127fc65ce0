import { isSameData, pickFields } from '@/common/plain-data';
import type { FilmTaskRecord } from './film-task';

/** Two tasks with the same values in these fields count as equal. */
export const taskDiffFields = [
  'currentPrintPass',
  'estimatedTime',
  'frameIndex',
  'index',
  'printNum',
  'processingTime',
  'status',
  'currentPrintLength',
  'totalPrintPass',
  'heatProgress',
  'heatStatus',
  'heatFrame',
  'updateAt',
  'total',
] as const;

interface TaskDiff<T> {
  /** New or changed tasks, as the printer reports them. */
  sourceChangeTasks: T[];
  /** Tasks that the printer no longer has. */
  removeTasks: { id: string }[];
}

/** The differences between the printer's list and the phone's. */
export function diffTaskLists<T extends FilmTaskRecord>(
  local: readonly FilmTaskRecord[],
  device: readonly T[],
  fields: readonly string[] = taskDiffFields,
): TaskDiff<T> {
  const project = (task: FilmTaskRecord) => pickFields(task, fields);
  const known = new Map(local.map((task) => [task.id, project(task)]));
  const listed = new Set(device.map(({ id }) => id));
  return {
    sourceChangeTasks: device.filter((task) => !isSameData(known.get(task.id), project(task))),
    removeTasks: local.filter(({ id }) => !listed.has(id)).map((task) => ({ ...project(task), id: task.id })),
  };
}
