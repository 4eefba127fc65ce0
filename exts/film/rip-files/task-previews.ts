import { lastPart, listFolder } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { PrintFile } from './file-names';

/** Tasks whose files are on the phone already, but which are in no list yet. */
const newTasks = new Set<string>();

/** Where the phone puts the pictures of each task. */
export const previewsOf = ({ basePath, id }: Pick<FilmPrinter, 'basePath' | 'id'>) =>
  `${basePath}/${id}/task-preview`;

/** The present address of a stored preview: iOS moves the app's folder with each update. */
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

/** The printer has the archive, and "print again" uses its own copy. The task itself only needs its pictures. */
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

/** Removes the pictures of tasks that are in no list any more. The folder is shared by all printers of the model. */
export async function removeOldPreviews(
  ext: Pick<FilmPrinter, 'basePath' | 'id' | 'fileHelper'>,
  readListed: () => Promise<string[]>,
): Promise<void> {
  const paths = await listFolder(ext, previewsOf(ext));
  // Read in this order, a task that is registered meanwhile is in one of the two.
  const known = new Set(newTasks);
  for (const id of await readListed()) known.add(id);
  for (const path of paths) {
    if (!known.has(lastPart(path.replace(/\/+$/, '')))) await filesOf(ext).removeSync(path);
  }
}
