import type { FileHelper } from '../../contract/file-service';

/** Copies the named files from one folder to another; both end with a slash. What is missing is skipped. */
export async function copyFilesIfPresent(
  files: Pick<FileHelper, 'exists' | 'copy'>,
  names: readonly string[],
  source: string,
  target: string,
): Promise<void> {
  for (const name of names) {
    if (await files.exists(source + name)) await files.copy(source + name, target + name);
  }
}
