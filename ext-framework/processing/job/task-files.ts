import { writeWhole } from '@/common/whole-file';
import type { FileHelper } from '../../contract/file-service';

type CopyingFiles = Pick<FileHelper, 'copy' | 'getFileSize' | 'removeSync'>;

/** Half a program would be burnt like a whole one. */
export const copyWhole = (files: CopyingFiles, source: string, target: string): Promise<unknown> =>
  writeWhole(files, target, async () => {
    const answer = await files.copy(source, target);
    // A full phone may answer as if it had copied all of it. One that tells no sizes is believed.
    const sizeOf = async (path: string) =>
      Number.parseFloat(String(await files.getFileSize?.(path).catch(() => undefined)));
    const [whole, copied] = await Promise.all([sizeOf(source), sizeOf(target)]);
    return copied < whole ? false : answer;
  });

/** Copies the named files from one folder to another; both end with a slash. What is missing is skipped. */
export async function copyFilesIfPresent(
  files: CopyingFiles & Pick<FileHelper, 'exists'>,
  names: readonly string[],
  source: string,
  target: string,
): Promise<void> {
  for (const name of names) {
    if (await files.exists(source + name)) await copyWhole(files, source + name, target + name);
  }
}

/** Removes what lies in the folder and nobody needs any more. What can't be removed now goes another time. */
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
    // It only takes room.
  }
}
