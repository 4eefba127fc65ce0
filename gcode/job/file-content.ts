export interface ComparableFiles {
  statFile(path: string): Promise<{ size: number; mtimeMs?: number } | undefined>;
  calculateMd5(path: string): Promise<string>;
}

/** Size, checksum and time of a file. Times alone don't tell two files apart: some phones give whole seconds. */
export async function contentOf(
  files: ComparableFiles,
  appDataPath: string,
  path: string,
): Promise<string | undefined> {
  const file = await files.statFile(path);
  if (!file) return undefined;
  // A program of several gigabytes may take the phone too long. Some phones then don't fail, but answer nothing.
  const checksum = await files.calculateMd5(`${appDataPath}/${path}`).catch(() => '');
  return `${file.size} ${checksum || ''} ${file.mtimeMs ?? ''}`;
}

/** The same content in a file that was written at another time. */
export function contentAt(time: number | undefined, content: string): string {
  const [size, checksum] = content.split(' ');
  return `${size} ${checksum} ${time ?? ''}`;
}

/** If the phone could not tell one of the two checksums, size and time decide. */
export function isSameContent(one = '', other = ''): boolean {
  const [size, checksum, time] = one.split(' ');
  const [otherSize, otherChecksum, otherTime] = other.split(' ');
  if (size !== otherSize) return false;
  if (checksum && otherChecksum) return checksum === otherChecksum;
  return !time || !otherTime || time === otherTime;
}

/**
 * The content has changed, but not the time at which the file was written. So a phone that has lost its power has kept only a
 * part of it.
 */
export function isDamaged(now = '', noted = ''): boolean {
  const time = now.split(' ')[2];
  return Boolean(time) && time === noted.split(' ')[2] && !isSameContent(now, noted);
}
