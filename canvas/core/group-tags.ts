import type { Display } from '../displays/display';
import { createGroupEntry, GROUP_TAG_PREFIX, type GroupMap } from './tables';

export const newGroupTag = (newId: () => string) => `${GROUP_TAG_PREFIX}${newId()}`;

/**
 * Gives each group a new tag, so that copies don't join the original group. `target` receives the groups' settings under the
 * new tags.
 */
export function regroupWithNewTags(
  displays: readonly Display[],
  groups: GroupMap,
  target: GroupMap,
  newId: () => string,
): void {
  const newTags = new Map<string, string>();
  for (const display of displays) {
    const { groupTag } = display;
    let newTag = newTags.get(groupTag);
    if (!newTag) {
      newTag = newGroupTag(newId);
      newTags.set(groupTag, newTag);
      target[newTag] = { ...(groups[groupTag] ?? createGroupEntry(newTag)), groupTag: newTag };
    }
    display.groupTag = newTag;
  }
}
