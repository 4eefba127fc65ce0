import { askTwice } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { isCutOff } from '@/ext-framework/processing/job/task-files';
import { filesOf } from './phone';

interface Owner {
  readonly fileHelper: FileHelper;
}

/** Answers full paths, also on phones that answer only names. */
export async function listFolder(ext: Owner, folder: string): Promise<string[]> {
  const files = filesOf(ext);
  // The folder doesn't exist before the first print.
  if (!(await files.exists(folder))) return [];
  // After a single lost answer the folder would look empty, and drawings that took minutes would be thrown away.
  const names = await askTwice(() => files.readdirSync(folder)).catch(() => []);
  return names.map((name) => (name.includes('/') ? name : `${folder}/${name}`));
}

export async function hasAll(ext: Owner, folder: string, names: readonly string[]): Promise<boolean> {
  const files = filesOf(ext);
  const found = await Promise.all(names.map((name) => files.exists(`${folder}/${name}`)));
  return found.every(Boolean);
}

export const lastPart = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** A phone may report success without having written anything. */
function writeChecked(ext: Owner, path: string, write: () => Promise<unknown>): Promise<void> {
  const files = filesOf(ext);
  return writeWhole(files, path, async () => {
    await write();
    if (!(await files.exists(path))) throw new Error(`The phone has not written ${lastPart(path)}.`);
  });
}

export const copyFile = (ext: Owner, source: string, target: string): Promise<void> =>
  writeChecked(ext, target, async () => {
    const files = filesOf(ext);
    await files.copy(source, target);
    if (await isCutOff(files, source, target)) throw new Error(`The copy of ${lastPart(source)} is cut off.`);
  });

/** The size of a folder doesn't tell whether its copy is complete. */
export const copyFolder = (ext: Owner, source: string, target: string): Promise<void> =>
  writeChecked(ext, target, () => filesOf(ext).copy(source, target));

/** Removes the old file first: a full phone may report a write that it hasn't done, and the old file would be printed. */
export async function writeAnew(ext: Owner, path: string, write: () => Promise<unknown>): Promise<void> {
  await filesOf(ext).removeSync(path);
  await writeChecked(ext, path, write);
}
