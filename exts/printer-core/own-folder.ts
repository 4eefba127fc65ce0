import { isSafePathPart } from '@/common/ids';

/** The name of a folder for what belongs to one printer alone. */
export function ownFolderName({ snCode = '' }: { snCode?: string }): string {
  return snCode && isSafePathPart(snCode) ? snCode : 'unknown';
}
