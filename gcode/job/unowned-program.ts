import { pageState } from '@/common/page-state';
import { GcodeFileLayout } from './file-layout';

interface Files {
  statFile(path: string): Promise<{ size: number } | undefined>;
  calculateMd5(path: string): Promise<string>;
}

const unowned = () => pageState('unowned-programs', () => new Set<string>());

/** Size and checksum of a file. Times don't tell two files apart: some phones give whole seconds. */
export async function contentOf(
  files: Files,
  appDataPath: string,
  path: string,
): Promise<string | undefined> {
  const file = await files.statFile(path);
  if (!file) return undefined;
  // A program of several gigabytes may take the phone too long; then its size has to do.
  const checksum = await files.calculateMd5(`${appDataPath}/${path}`).catch(() => '');
  return `${file.size} ${checksum}`;
}

/** Where the phone could not tell the checksum of one of the two, their size has to do. */
export function isSameContent(one = '', other = ''): boolean {
  const [size, checksum] = one.split(' ');
  const [otherSize, otherChecksum] = other.split(' ');
  return size === otherSize && (!checksum || !otherChecksum || checksum === otherChecksum);
}

/** The last program was made without a machine. It may be for another model, and no machine gets it. */
export async function disownProgram(files: Files, appDataPath: string): Promise<void> {
  const content = await contentOf(files, appDataPath, GcodeFileLayout.gcodePath);
  if (content) unowned().add(content);
}

export const isUnowned = (content: string): boolean =>
  [...unowned()].some((known) => isSameContent(known, content));
