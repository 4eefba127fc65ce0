/** Each colour is a layer of its own, and the layer's tag is the colour as text. */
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
  /** If false, all members are locked. */
  enableTransform: boolean;
  /** The place of the group's topmost member. */
  zOrder?: number;
}
export type GroupMap = Record<string, GroupEntry>;

export function createGroupEntry(groupTag: string): GroupEntry {
  return { groupName: '', groupTag, visible: true, enableTransform: true, zOrder: undefined };
}

/** Displays of a group share a tag with this prefix. A display without a group has a tag of its own without the prefix. */
export const GROUP_TAG_PREFIX = 'g-';

export const isGroupTag = (tag: unknown): tag is string =>
  typeof tag === 'string' && tag.startsWith(GROUP_TAG_PREFIX);
