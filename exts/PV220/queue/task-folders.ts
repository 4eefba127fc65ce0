import { isSafePathPart } from '@/common/ids';
import { uvFolders } from '../model/files';
import type { UvPrinter } from '../uv-printer';

const deviceFolder = ({ basePath, id }: Pick<UvPrinter, 'basePath' | 'id'>) => `${basePath}/${id}`;

/** A file in the folder for calibrations, which all printers of this model share. */
export const calibrationFile = (ext: UvPrinter, name: string) =>
  `${deviceFolder(ext)}/${uvFolders.calibration}/${name}`;

/** The ids come from the printer, and folders with these names are emptied, so an id must be a safe name. */
export const isTaskId = (taskId: unknown): taskId is string =>
  typeof taskId === 'string' && taskId.trim() !== '' && isSafePathPart(taskId);

/** The folder in which the phone packs a task, or keeps its source. Fails for an id that would lead elsewhere. */
export function taskFolder(ext: UvPrinter, kind: 'task' | 'resume', taskId: string): string {
  if (!isTaskId(taskId)) throw new Error(`not a task id: ${JSON.stringify(taskId)}`);
  return `${deviceFolder(ext)}/${uvFolders[kind]}/${taskId}`;
}
