import { askTwice } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { filesOf } from './phone';

interface Owner {
  readonly fileHelper: FileHelper;
}

/** Full paths, also from phones that answer names. */
export async function listFolder(ext: Owner, folder: string): Promise<string[]> {
  const files = filesOf(ext);
  // There is none before the first print.
  if (!(await files.exists(folder))) return [];
  // Of one lost answer a folder would look empty: what was drawn for minutes would be thrown away.
  const names = await askTwice(() => files.readdirSync(folder)).catch(() => []);
  return names.map((name) => (name.includes('/') ? name : `${folder}/${name}`));
}

export const lastPart = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** A phone may answer a copy without having made one. */
export async function copyFile(ext: Owner, source: string, target: string): Promise<void> {
  const files = filesOf(ext);
  await writeWhole(files, target, async () => {
    await files.copy(source, target);
    if (!(await files.exists(target))) throw new Error(`The phone has not copied ${lastPart(source)}.`);
  });
}
