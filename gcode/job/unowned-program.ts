import { pageState } from '@/common/page-state';
import { GcodeFileLayout } from './file-layout';

interface Files {
  statFile(path: string): Promise<{ size: number; mtimeMs?: number } | undefined>;
  calculateMd5(path: string): Promise<string>;
}

const unowned = () => pageState('unowned-programs', () => new Set<string>());

/** Size, checksum and time of a file. Times alone don't tell two files apart: some phones give whole seconds. */
export async function contentOf(
  files: Files,
  appDataPath: string,
  path: string,
): Promise<string | undefined> {
  const file = await files.statFile(path);
  if (!file) return undefined;
  // A program of several gigabytes may take the phone too long. Some phones don't fail, they answer nothing.
  const checksum = await files.calculateMd5(`${appDataPath}/${path}`).catch(() => '');
  return `${file.size} ${checksum || ''} ${file.mtimeMs ?? ''}`;
}

/** Where the phone could not tell the checksum of one of the two, their size and time have to do. */
export function isSameContent(one = '', other = ''): boolean {
  const [size, checksum, time] = one.split(' ');
  const [otherSize, otherChecksum, otherTime] = other.split(' ');
  if (size !== otherSize) return false;
  if (checksum && otherChecksum) return checksum === otherChecksum;
  return !time || !otherTime || time === otherTime;
}

/** The last program was made without a machine. It may be for another model, and no machine gets it. */
export async function disownProgram(files: Files, appDataPath: string): Promise<void> {
  const content = await contentOf(files, appDataPath, GcodeFileLayout.gcodePath);
  if (content) unowned().add(content);
}

export const isUnowned = (content: string): boolean =>
  [...unowned()].some((known) => isSameContent(known, content));
