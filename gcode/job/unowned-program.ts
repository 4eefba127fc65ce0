import { pageState } from '@/common/page-state';
import { type ComparableFiles, contentOf, isSameContent } from './file-content';
import { GcodeFileLayout } from './file-layout';

const unowned = () => pageState('unowned-programs', () => new Set<string>());

/** For a program that was made without a machine. It may be for another model, so no machine may get it. */
export async function disownProgram(files: ComparableFiles, appDataPath: string): Promise<void> {
  const content = await contentOf(files, appDataPath, GcodeFileLayout.gcodePath);
  if (content) unowned().add(content);
}

export const isUnowned = (content: string): boolean =>
  [...unowned()].some((known) => isSameContent(known, content));
