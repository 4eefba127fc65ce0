import { lastPart, listFolder } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { PrintFile } from './file-names';

/** The phone has their files already, but no list has them yet. */
const newTasks = new Set<string>();

/** Where the phone puts the pictures of each task. */
export const previewsOf = ({ basePath, id }: Pick<FilmPrinter, 'basePath' | 'id'>) =>
  `${basePath}/${id}/task-preview`;

/** The address of a kept preview as of now: iOS moves the app's folder with each update. */
export const previewHere = (basePath: string, url?: string): string | undefined =>
  url?.replace(/^file:.*(?=\/task\/|\/[^/]+\/task-preview\/)/, () => `file://${basePath}`);

export async function whileNew(taskId: string, register: () => Promise<void>): Promise<void> {
  newTasks.add(taskId);
  try {
    await register();
  } finally {
    newTasks.delete(taskId);
  }
}

/** The printer has the archive, and "print again" a copy of its own. Of the task only the pictures are shown. */
export async function removeSentArchive(
  ext: Pick<FilmPrinter, 'basePath' | 'id' | 'fileHelper' | 'logError'>,
  taskId: string,
): Promise<void> {
  const path = `${previewsOf(ext)}/${taskId}/${PrintFile.ARCHIVE}`;
  try {
    if (await ext.fileHelper.exists(path)) await filesOf(ext).removeSync(path);
  } catch (error) {
    ext.logError('the archive of a print stays', path, error);
  }
}

/** Removes the pictures of tasks that are in no list any more. All printers of the model have theirs there. */
export async function removeOldPreviews(
  ext: Pick<FilmPrinter, 'basePath' | 'id' | 'fileHelper'>,
  readListed: () => Promise<string[]>,
): Promise<void> {
  const paths = await listFolder(ext, previewsOf(ext));
  // In this order no task escapes that is registered meanwhile.
  const known = new Set(newTasks);
  for (const id of await readListed()) known.add(id);
  for (const path of paths) {
    if (!known.has(lastPart(path.replace(/\/+$/, '')))) await filesOf(ext).removeSync(path);
  }
}
