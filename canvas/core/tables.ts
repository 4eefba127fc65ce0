/** A layer is a colour: its tag is the colour's text. */
export interface LayerEntry {
  name?: string;
  order: number;
  visible: boolean;
}
export type LayerMap = Record<string, LayerEntry>;

export interface GroupEntry {
  groupName: string;
  groupTag: string;
  visible: boolean;
  /** False locks every member. */
  enableTransform: boolean;
  /** That of the group's top member. */
  zOrder?: number;
}
export type GroupMap = Record<string, GroupEntry>;

export function createGroupEntry(groupTag: string): GroupEntry {
  return { groupName: '', groupTag, visible: true, enableTransform: true, zOrder: undefined };
}

/** Displays that belong together share such a tag; a display on its own has one without the prefix. */
export const GROUP_TAG_PREFIX = 'g-';

export const isGroupTag = (tag: unknown): tag is string =>
  typeof tag === 'string' && tag.startsWith(GROUP_TAG_PREFIX);
