import type { CanvasContext } from '../core/canvas-context';
import { byOrder, orderStep, topOrder } from '../core/display-order';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { LayerOrderAction } from '../vocab/tools';

/** What the order of a display depends on. */
export type Ordered = Pick<Display, 'zOrder' | 'groupTag'>;

/** A list in the direction of a move: upwards from the bottom, downwards from the top. */
interface Move<D extends Ordered> {
  list: D[];
  selected: ReadonlySet<D>;
  wholeGroups: ReadonlySet<string>;
  /** Whether the first one lies farther in the direction of the move. */
  isBeyond(one: D, other: D): boolean;
  /** From these places on nobody is left to pass, by group; the empty text stands for all that isn't bound to one. */
  ends: Map<string, number>;
}

const putBehind = <D>(list: D[], item: D, neighbour: D) => {
  if (item === neighbour) return;
  list.splice(list.indexOf(item), 1);
  list.splice(list.indexOf(neighbour) + 1, 0, item);
};

/** A member of a group that isn't selected as a whole moves inside of its group only. */
const isBound = (wholeGroups: ReadonlySet<string>, { groupTag }: Ordered) =>
  isGroupTag(groupTag) && !wholeGroups.has(groupTag);

/** One place farther; a group in the way is passed whole. Those that lie farther have moved already. */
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

/** To the end, each behind the one before: of its group, or of everything. */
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

/** The displays from the bottom up as they lie after the selected ones have moved. */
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

/** Moves the selection up or down by one place, to the top or to the end. */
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
  /** The displays join the target's group. */
  isJoining?: boolean;
  /** The displays stay in their groups, also when they leave other members behind. */
  isKeeping?: boolean;
  isAbove?: boolean;
}

/** Puts displays right below the target and its group, right above it, or on top when there is none. */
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
