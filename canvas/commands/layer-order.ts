import type { CanvasContext } from '../core/canvas-context';
import { byOrder, orderStep, topOrder } from '../core/display-order';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { LayerOrderAction } from '../vocab/tools';

/** The fields that decide about a display's place in the order. */
export type Ordered = Pick<Display, 'zOrder' | 'groupTag'>;

/** `list` runs in the direction of the move: from the bottom for a move upwards, from the top for one downwards. */
interface Move<D extends Ordered> {
  list: D[];
  selected: ReadonlySet<D>;
  wholeGroups: ReadonlySet<string>;
  /** Whether the first display lies farther in the direction of the move. */
  isBeyond(one: D, other: D): boolean;
  /**
   * For each group, the place from which on there is nothing left to pass. The key '' stands for displays that can leave
   * their group.
   */
  ends: Map<string, number>;
}

const putBehind = <D>(list: D[], item: D, neighbour: D) => {
  if (item === neighbour) return;
  list.splice(list.indexOf(item), 1);
  list.splice(list.indexOf(neighbour) + 1, 0, item);
};

/** If a group isn't selected as a whole, its members can only be moved inside of it. */
const isBound = (wholeGroups: ReadonlySet<string>, { groupTag }: Ordered) =>
  isGroupTag(groupTag) && !wholeGroups.has(groupTag);

/** Moves an item by one place. A group in its way is passed as a whole. Items that lie farther have already moved. */
function step<D extends Ordered>(move: Move<D>, item: D): void {
  const { list, selected, wholeGroups, isBeyond, ends } = move;
  const isOwnGroup = isBound(wholeGroups, item);
  const isInWay = (other: D) => {
    if (!isBeyond(other, item)) return false;
    if (isOwnGroup) return other.groupTag === item.groupTag && !selected.has(other);
    return !selected.has(other) || isBound(wholeGroups, other);
  };
  const place = list.indexOf(item);
  const scope = isOwnGroup ? item.groupTag : '';
  const end = ends.get(scope) ?? list.length;
  let at = place + 1;
  while (at < end && !isInWay(list[at]!)) at++;
  if (at >= end) {
    ends.set(scope, place);
    return;
  }
  const next = list[at]!;
  const isPassedWhole = !isOwnGroup && isGroupTag(next.groupTag);
  putBehind(list, item, isPassedWhole ? list.findLast(({ groupTag }) => groupTag === next.groupTag)! : next);
}

/** Moves the items to the end of the list, or to the end of their group if they can't leave it. They keep their order. */
function toEnd<D extends Ordered>(move: Move<D>, items: D[]): void {
  const { list, selected, wholeGroups, isBeyond } = move;
  const placed = new Map<string, D>();
  for (const item of items) {
    if (!isBound(wholeGroups, item)) {
      putBehind(list, item, list.at(-1)!);
      continue;
    }
    const last = list.findLast((other) => other.groupTag === item.groupTag && !selected.has(other));
    if (!last || !isBeyond(last, item)) continue;
    putBehind(list, item, placed.get(item.groupTag) ?? last);
    placed.set(item.groupTag, item);
  }
}

/** Returns all displays from the bottom up, after the selected ones have moved. */
export function reorder<D extends Ordered>(
  displays: readonly D[],
  selected: readonly D[],
  wholeGroups: readonly string[],
  action: LayerOrderAction,
): D[] {
  const isUpwards = action === LayerOrderAction.UP || action === LayerOrderAction.TOP;
  const sign = isUpwards ? 1 : -1;
  const forwards = (one: D, other: D) => sign * (one.zOrder - other.zOrder);
  const list = [...displays].sort(forwards);
  const items = [...selected].sort(forwards);
  const move: Move<D> = {
    list,
    selected: new Set(selected),
    wholeGroups: new Set(wholeGroups),
    isBeyond: (one, other) => forwards(one, other) > 0,
    ends: new Map(),
  };
  if (action === LayerOrderAction.TOP || action === LayerOrderAction.END) toEnd(move, items);
  else for (const item of items.reverse()) step(move, item);
  return isUpwards ? list : list.reverse();
}

/** Moves the selection up or down by one place, or to the very top or bottom. */
export function changeSelectedLayer(
  { changes, scene, selection }: CanvasContext,
  action: LayerOrderAction,
  needRecord = true,
): void {
  if (!Object.hasOwn(LayerOrderAction, action)) return;
  const displays = scene.query();
  const there = new Set(displays);
  const selected = selection.displays.filter((display) => there.has(display));
  changes.run({ displays, attributes: 'zOrder', needRecord }, () => {
    reorder(displays, selected, selection.groupTags, action).forEach((display, index) => {
      display.zOrder = index + 1;
    });
    scene.renumber();
  });
}

export interface PlaceOptions {
  /** Adds the displays to the target's group. */
  isJoining?: boolean;
  /** The displays keep their groups, even if other members stay behind. */
  isKeeping?: boolean;
  isAbove?: boolean;
}

/** Moves displays directly below the target and its group, directly above it, or to the top if there is no target. */
export function placeDisplays(
  { changes, scene, selection }: CanvasContext,
  ids: readonly string[],
  targetId?: string,
  { isJoining = false, isKeeping = false, isAbove = false }: PlaceOptions = {},
): void {
  const wanted = new Set(ids);
  const displays = scene.query();
  const moved = displays.filter(({ id }) => wanted.has(id)).sort(byOrder);
  const target = displays.find(({ id }) => id === targetId);
  if (moved.length === 0 || (targetId && !target)) return;
  const tag = target?.groupTag ?? '';

  changes.run({ displays, attributes: 'zOrder' }, () => {
    let base = target?.zOrder ?? topOrder(displays);
    if (target && !isAbove) {
      const isPassedWhole = isGroupTag(tag) && !isJoining;
      const passed = isPassedWhole ? displays.filter(({ groupTag }) => groupTag === tag) : [target];
      base = Math.min(...passed.map(({ zOrder }) => zOrder)) - 1;
    }
    const counts = countMembers(displays);
    const movedCounts = countMembers(moved);
    const distance = orderStep(moved.length);
    moved.forEach((display, index) => {
      const { groupTag } = display;
      const count = movedCounts.get(groupTag)!;
      const isLeaving = count < counts.get(groupTag)! || count === 1;
      display.zOrder = base + (index + 1) * distance;
      if (isJoining) display.groupTag = tag;
      else if (isLeaving && !isKeeping && isGroupTag(groupTag) && !selection.groupTags.includes(groupTag)) {
        display.groupTag = '';
      }
    });
    scene.refreshAttributes(moved);
    scene.renumber();
    scene.dropUnusedGroups();
  });
}

function countMembers(displays: readonly Ordered[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { groupTag } of displays) counts.set(groupTag, (counts.get(groupTag) ?? 0) + 1);
  return counts;
}
