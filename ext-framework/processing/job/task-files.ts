import { allEnded } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import type { FileHelper } from '../../contract/file-service';

type CopyingFiles = Pick<FileHelper, 'copy' | 'getFileSize' | 'removeSync'>;

/** A full phone may answer as if it had copied everything, so the sizes are compared. Without sizes the answer counts. */
export async function isCutOff(
  files: Pick<FileHelper, 'getFileSize'>,
  source: string,
  copy: string,
): Promise<boolean> {
  const sizeOf = async (path: string) =>
    Number.parseFloat(String(await files.getFileSize?.(path).catch(() => undefined)));
  const [whole, copied] = await Promise.all([sizeOf(source), sizeOf(copy)]);
  return copied < whole;
}

/** Throws for an incomplete copy: half a program would be burnt like a whole one. */
export const copyWhole = (files: CopyingFiles, source: string, target: string): Promise<unknown> =>
  writeWhole(files, target, async () => {
    const answer = await files.copy(source, target);
    return (await isCutOff(files, source, target)) ? false : answer;
  });

/** Copies the named files from one folder to another. Both paths end with a slash. Missing files are skipped. */
export async function copyFilesIfPresent(
  files: CopyingFiles & Pick<FileHelper, 'exists'>,
  names: readonly string[],
  source: string,
  target: string,
): Promise<void> {
  const isPresent = await Promise.all(names.map((name) => files.exists(source + name)));
  const [first, ...others] = names.filter((_, at) => isPresent[at]);
  if (first === undefined) return;
  const copy = (name: string) => copyWhole(files, source + name, target + name);
  // It may create the folder, which not every phone can do for several copies at once.
  await copy(first);
  await allEnded(others.map(copy));
}

/** Removes files that are no longer needed. Those that can't be removed now are removed another time. */
export async function removeOldFiles(
  files: Pick<FileHelper, 'exists' | 'readdirSync' | 'removeSync'>,
  folder: string,
  isOld: (name: string) => boolean,
): Promise<void> {
  try {
    if (!(await files.exists(folder))) return;
    for (const name of (await files.readdirSync(folder)).filter(isOld)) {
      await files.removeSync(`${folder}/${name}`);
    }
  } catch {
    // The file only takes up space.
  }
}
