import { isSameData, pickFields } from '@/common/plain-data';
import type { FilmTaskRecord } from './film-task';

/** Tasks that agree in these are the same. */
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
  /** New or changed, as the printer tells them. */
  sourceChangeTasks: T[];
  /** The printer no longer has them. */
  removeTasks: { id: string }[];
}

/** What the printer tells otherwise than the phone remembers. */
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
