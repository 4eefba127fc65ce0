import { isSafePathPart } from '@/common/ids';

/** The name of a folder for the files of one printer. */
export function ownFolderName({ snCode = '' }: { snCode?: string }): string {
  return snCode && isSafePathPart(snCode) ? snCode : 'unknown';
}
