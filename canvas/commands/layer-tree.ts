/*
 * Turns displays into plain rows for a layer panel. A display is first reduced to a fixed set of
 * fields, then rows that share a group tag are gathered under one group row. The selection flags
 * are added during that merge, so rows that skip it carry none. A group tag without an entry in
 * the scene's group map gets one on the way, so building a tree can write to the scene.
 */
import type { CanvasContext } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import { createGroupEntry, type GroupEntry, isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { indexByGroup } from '../selection/units';

const ITEM_FIELDS = [
  'id',
  'name',
  'groupTag',
  'layerColor',
  'layerTag',
  'type',
  'zOrder',
  'enableTransform',
  'lockState',
  'visible',
  'visibleState',
  'isCompoundPath',
  'text',
] as const;

type DisplayFields = Pick<Display, Exclude<(typeof ITEM_FIELDS)[number], 'isCompoundPath' | 'text'>> & {
  isCompoundPath?: boolean;
  text?: string;
};

export interface DisplayItem extends DisplayFields {
  selected?: boolean;
  isLastSelected?: boolean;
  children?: undefined;
}

export interface GroupItem extends GroupEntry {
  type: 'GROUP';
  selected: boolean;
  isLastSelected: boolean;
  children: DisplayItem[];
  /** All members of the group, also those that aren't among the given displays. */
  allChildren?: DisplayItem[];
}

/** One row of a layer panel. */
export type TreeItem = DisplayItem | GroupItem;

export function displayItem(display: Display): DisplayItem {
  // A field that the display lacks is still set, to undefined.
  const item = Object.fromEntries(ITEM_FIELDS.map((field) => [field, display[field as keyof Display]]));
  return { ...item, name: display.name || '' } as DisplayItem;
}

/** Joins the members of each group to one item, at the place of the first member. */
export function mergeGroups(
  { scene, selection }: CanvasContext,
  items: readonly DisplayItem[],
  { needAllChildren = false }: { needAllChildren?: boolean } = {},
): TreeItem[] {
  const selectedIds = new Set(selection.ids);
  const groups = new Map<string, GroupItem>();
  // Keeps the order of the items. If c and a are in one group and b is alone, the items c, b, a
  // give the group with c and a, then b.
  const tree: TreeItem[] = [];
  for (const source of items) {
    const item = { ...source, name: source.name || '', selected: selectedIds.has(source.id) };
    const { groupTag: tag, zOrder } = item;
    if (!isGroupTag(tag)) {
      tree.push({ ...item, isLastSelected: selection.lastKey === item.id, children: undefined });
      continue;
    }
    let group = groups.get(tag);
    if (!group) {
      // A new entry takes the zOrder of the first member met, which in `treeOf` is the topmost
      // one.
      const entry = scene.groupMap[tag] ?? scene.setGroup(tag, { ...createGroupEntry(tag), zOrder });
      const selected = selection.groupTags.includes(tag);
      const state = { selected, isLastSelected: selection.lastKey === tag };
      // A new object, so that the flags and children don't end up in the scene's entry.
      group = { ...entry, ...state, groupName: entry.groupName || '', type: 'GROUP', children: [] };
      groups.set(tag, group);
      tree.push(group);
    }
    group.children.push(item);
  }
  if (needAllChildren && groups.size > 0) {
    // Indexed once for all groups, rather than searching the scene again for each.
    const members = indexByGroup(scene.query());
    for (const [tag, group] of groups) group.allChildren = (members.get(tag) ?? []).map(displayItem);
  }
  return tree;
}

/** From the top to the bottom. */
export function treeOf(context: CanvasContext, displays: readonly Display[]): TreeItem[] {
  // `sort` works in place, so it gets a copy of the caller's array.
  const items = [...displays].sort(byOrder).reverse().map(displayItem);
  return mergeGroups(context, items, { needAllChildren: true });
}

/** The parts of each component, by the component's id. */
export function componentParts(components: readonly Display[]): Record<string, DisplayItem[]> {
  const parts = (component: Display) => (component as Partial<Component>).getFlattenDisplay?.() ?? [];
  return Object.fromEntries(
    components.map((component) => [
      component.id,
      parts(component).map((part) => ({
        ...displayItem(part),
        processId: part.processId,
        componentId: component.id,
      })),
    ]),
  );
}

interface Component {
  getFlattenDisplay(): Display[];
}
