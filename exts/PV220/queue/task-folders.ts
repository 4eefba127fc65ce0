import { isSafePathPart } from '@/common/ids';
import { uvFolders } from '../model/files';
import type { UvPrinter } from '../uv-printer';

const deviceFolder = ({ basePath, id }: Pick<UvPrinter, 'basePath' | 'id'>) => `${basePath}/${id}`;

/** What has to be the same for every printer's job. */
export const calibrationFile = (ext: UvPrinter, name: string) =>
  `${deviceFolder(ext)}/${uvFolders.calibration}/${name}`;

/** The printer gives the ids, and folders of that name are emptied. */
export const isTaskId = (taskId: unknown): taskId is string =>
  typeof taskId === 'string' && taskId.trim() !== '' && isSafePathPart(taskId);

/** Where the phone packs it, or keeps what it was made of. Fails for an id that would lead elsewhere. */
export function taskFolder(ext: UvPrinter, kind: 'task' | 'resume', taskId: string): string {
  if (!isTaskId(taskId)) throw new Error(`not a task id: ${JSON.stringify(taskId)}`);
  return `${deviceFolder(ext)}/${uvFolders[kind]}/${taskId}`;
}
