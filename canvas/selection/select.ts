import type { CanvasContext } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import {
  displaysNear,
  getDisplaysInSelectionRect,
  getMinAreaElement,
  hitTestDisplaysAtPoint,
  nearestDisplay,
} from './picking';
import { type Selected, selectWithGroups, toggleUnit } from './units';

/** In screen pixels. If a side of the area is shorter, it counts as a tap, and only the topmost display is selected. */
const TAP_PIXELS = 5;

function apply({ selection }: CanvasContext, { displays, groupTags, lastKey }: Selected): void {
  selection.lastKey = lastKey;
  selection.select(displays, groupTags);
}

/** The display that a press at a point of the world would select. */
export function pickAt(context: CanvasContext, point: Point, includeLocked = false): Display | undefined {
  const { config, modes, selection, view } = context;
  const { selectScope = 'displayLayer' } = modes.curSubEditMode ?? {};
  if (selectScope === 'displayLayer' && !view.displayLayer.interactiveChildren) return undefined;
  const targets = selection.targets({ excludeHidden: true, excludeLock: !includeLocked });
  return config.pointer.accuratePointSelectEnabled
    ? nearestDisplay(context, point, targets)
    : getMinAreaElement(hitTestDisplaysAtPoint(context, point, targets));
}

/** All displays that a press at the point could select, including hidden and locked ones. */
export function displaysBelow(context: CanvasContext, point: Point): Display[] {
  const { accuratePointSelectEnabled } = context.config.pointer;
  return (accuratePointSelectEnabled ? displaysNear : hitTestDisplaysAtPoint)(
    context,
    point,
    context.selection.targets(),
  );
}

/** Selects the display together with its group, unless the host has switched that off. */
export function selectUnit(context: CanvasContext, display: Display): void {
  if (context.config.pointer.groupSelectEnabled) {
    selectSameGroup(context, display);
    return;
  }
  context.selection.isPickedOneByOne = false;
  apply(context, { displays: [display], groupTags: [], lastKey: display.id });
}

export function selectSameGroup(context: CanvasContext, display: Display): void {
  context.selection.isPickedOneByOne = false;
  const targets = isGroupTag(display.groupTag) ? context.selection.targets() : [];
  apply(context, selectWithGroups([display], targets));
}

/** Adds the display and its group to the selection, or removes them if they are selected. */
export function toggleSelected(context: CanvasContext, display: Display): void {
  context.selection.isPickedOneByOne = true;
  const { displays, groupTags, lastKey } = context.selection;
  const current = { displays: [...displays], groupTags: [...groupTags], lastKey };
  apply(context, toggleUnit(current, display, context.selection.targets()));
}

/** Selects the displays in the rectangle between the points. With `isAdded`, each of them is toggled instead. */
export function selectAreaElements(context: CanvasContext, start: Point, end: Point, isAdded = false): void {
  const { selection, view } = context;
  selection.isPickedOneByOne = false;
  const targets = selection.targets();
  const candidates = targets.filter(({ visible, enableTransform }) => visible && enableTransform);
  let hits = getDisplaysInSelectionRect(context, pointsRect([start, end]), candidates);
  if (hits.length === 0) {
    if (!selection.isMulti) selection.clear();
    return;
  }
  const isTap =
    Math.abs(end.x - start.x) * view.zoom < TAP_PIXELS || Math.abs(end.y - start.y) * view.zoom < TAP_PIXELS;
  if (isTap) hits = [...hits].sort(byOrder).slice(-1);
  if (!isAdded) {
    apply(context, selectWithGroups(hits, targets));
    return;
  }
  const { displays, groupTags, lastKey } = selection;
  const seen = new Set<string>();
  let next: Selected = { displays: [...displays], groupTags: [...groupTags], lastKey };
  for (const display of hits) {
    if (seen.has(display.groupTag)) continue;
    seen.add(display.groupTag);
    next = toggleUnit(next, display, targets);
  }
  apply(context, next);
}
