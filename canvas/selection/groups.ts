import type { CanvasContext } from '../core/canvas-context';
import { byOrder, orderStep, topOrder } from '../core/display-order';
import { GROUP_TAG_PREFIX, isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';

/** Whether the displays are exactly one whole group. */
export function isWholeGroup({ scene }: CanvasContext, displays: readonly Display[]): boolean {
  const tag = displays[0]?.groupTag;
  if (!isGroupTag(tag) || displays.some(({ groupTag }) => groupTag !== tag)) return false;
  return scene.query().filter(({ groupTag }) => groupTag === tag).length === displays.length;
}

/** Puts the displays into a new group, directly above the topmost of them. They keep their order. */
export function createGroup(
  { changes, scene, selection, services }: CanvasContext,
  given: readonly Display[],
  { needRecord = true, autoSelected = true }: { needRecord?: boolean; autoSelected?: boolean } = {},
): string | undefined {
  // Parts of a component are left out, as they already belong together.
  const displays = given.filter(({ isPart }) => !isPart);
  if (displays.length === 0) return undefined;
  const tag = `${GROUP_TAG_PREFIX}${services.newId()}`;
  const prevSelectedGroupTags = [...selection.groupTags];
  const record = { prevSelectedGroupTags, nextSelectedGroupTags: [tag] };
  changes.run({ displays, attributes: 'group', needRecord, record }, () => {
    scene.renumber();
    const ordered = [...displays].sort(byOrder);
    const top = ordered.at(-1)!;
    const base = scene.groupMap[top.groupTag]?.zOrder ?? top.zOrder;
    const step = orderStep(ordered.length);
    ordered.forEach((display, index) => {
      display.zOrder = base + (index + 1) * step;
      display.groupTag = tag;
    });
    scene.setGroup(tag);
    scene.renumber();
    scene.dropUnusedGroups();
    scene.refreshAttributes(ordered);
    if (autoSelected) selection.select(ordered, [tag]);
  });
  return tag;
}

/** Takes the displays out of their groups and selects them. */
export function breakGroup(
  { changes, scene, selection }: CanvasContext,
  displays: readonly Display[],
  { needEmit = true, needRecord = true }: { needEmit?: boolean; needRecord?: boolean } = {},
): void {
  const broken = new Set(displays.map(({ groupTag }) => groupTag));
  const prevSelectedGroupTags = [...selection.groupTags];
  const nextSelectedGroupTags = prevSelectedGroupTags.filter((tag) => !broken.has(tag));
  const record = { prevSelectedGroupTags, nextSelectedGroupTags };
  changes.run({ displays, attributes: 'group', needEmit, needRecord, record }, () => {
    for (const display of displays) display.groupTag = '';
    scene.refreshAttributes(displays);
    selection.select(displays, nextSelectedGroupTags);
    scene.dropUnusedGroups();
  });
}

/**
 * Moves the displays directly above `base`, in their present order, and groups them if there are several. For changes that
 * the caller records.
 */
export function createGroupByZOrder(
  { changes, scene, services }: CanvasContext,
  displays: readonly Display[],
  base = topOrder(scene.query()),
): string {
  if (displays.length === 0) return '';
  const tag = displays.length > 1 ? `${GROUP_TAG_PREFIX}${services.newId()}` : '';
  const step = tag ? orderStep(displays.length) : 1;
  changes.run({ displays, attributes: 'group', needRecord: false }, () => {
    const ordered = [...displays].sort(byOrder);
    ordered.forEach((display, index) => {
      display.zOrder = base + (index + 1) * step;
      if (tag) display.groupTag = tag;
    });
    if (tag) scene.setGroup(tag, { zOrder: ordered.at(-1)!.zOrder });
  });
  return tag;
}
