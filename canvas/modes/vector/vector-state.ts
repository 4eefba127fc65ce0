import { replaceAnchors } from '../../geometry/anchor-edits';
import {
  type AnchorLists,
  type AnchorPlace,
  anchorAfter,
  anchorBefore,
  findAnchor,
  HandleSlot,
  handleTag,
  isOpenEnd,
  moveAnchor,
  moveHandle,
  visibleHandle,
} from '../../geometry/anchors';
import type { Point } from '../../geometry/types';
import type { VectorEditModel } from '../../vocab/tools';

/** The ids of anchors. With a slot, that handle of the only anchor is selected. */
export interface NodeSelection {
  readonly ids: readonly string[];
  readonly slot?: HandleSlot;
}

export const NOTHING_SELECTED: NodeSelection = { ids: [] };

/** The state of the vector editor that undo and redo restore. */
export interface VectorState {
  readonly mode: VectorEditModel;
  readonly lists: AnchorLists;
  readonly selection: NodeSelection;
}

export function selectionTags({ ids, slot }: NodeSelection): string[] {
  return slot === undefined ? [...ids] : ids.map((id) => handleTag(id, slot));
}

/** The part of the selection that still exists. */
export function existing({ ids, slot }: NodeSelection, lists: AnchorLists): NodeSelection {
  const there = new Set(lists.flatMap(({ anchors }) => anchors.map(({ id }) => id)));
  const kept = ids.filter((id) => there.has(id));
  return kept.length > 0 ? { ids: kept, slot } : NOTHING_SELECTED;
}

/** The end at which a pen would continue: an open end, if it is the only selected anchor. */
export function openEnd({ lists, selection: { ids, slot } }: VectorState): AnchorPlace | undefined {
  if (ids.length !== 1 || slot !== undefined) return undefined;
  const place = findAnchor(lists, ids[0]!);
  return place && isOpenEnd(place) ? place : undefined;
}

export interface ShownHandle {
  id: string;
  slot: HandleSlot;
  anchor: Point;
  position: Point;
}

/** The handles of the selected anchors, and their neighbours' handles on the same segments. */
export function shownHandles({ lists, selection }: VectorState): ShownHandle[] {
  const selected = new Set(selection.ids);
  const shown = new Map<string, ShownHandle>();
  if (selected.size === 0) return [];
  for (const list of lists) {
    for (const [index, anchor] of list.anchors.entries()) {
      if (!selected.has(anchor.id)) continue;
      const candidates = [
        [anchor, HandleSlot.IN],
        [anchor, HandleSlot.OUT],
        [anchorBefore(list, index), HandleSlot.OUT],
        [anchorAfter(list, index), HandleSlot.IN],
      ] as const;
      for (const [owner, slot] of candidates) {
        const position = owner && visibleHandle(owner, slot);
        if (!position) continue;
        const { id, position: anchorPosition } = owner;
        shown.set(handleTag(id, slot), { id, slot, anchor: anchorPosition, position });
      }
    }
  }
  return [...shown.values()];
}

/** The selection moved by the offset. */
export function moveSelected({ lists, selection }: VectorState, offset: Point): AnchorLists {
  return placeSelected({ lists, selection }, ({ x, y }) => ({ x: x + offset.x, y: y + offset.y }));
}

/** Moves each selected point to the place that the function returns. */
export function placeSelected(
  { lists, selection: { ids, slot } }: Pick<VectorState, 'lists' | 'selection'>,
  place: (position: Point, index: number) => Point,
): AnchorLists {
  const order = new Map(ids.map((id, index) => [id, index]));
  const changed = [];
  for (const { anchors } of lists) {
    for (const anchor of anchors) {
      const index = order.get(anchor.id);
      if (index === undefined) continue;
      if (slot === undefined) changed.push(moveAnchor(anchor, place(anchor.position, index)));
      else
        changed.push(moveHandle(anchor, slot, place(anchor.controlPoints?.[slot] ?? anchor.position, index)));
    }
  }
  return replaceAnchors(lists, changed);
}

/** The places of the selected points, in the order of the selection. */
export function selectedPositions({ lists, selection: { ids, slot } }: VectorState): Point[] {
  const places = new Map(lists.flatMap(({ anchors }) => anchors.map((anchor) => [anchor.id, anchor])));
  return ids.flatMap((id) => {
    const anchor = places.get(id);
    const position = slot === undefined ? anchor?.position : anchor?.controlPoints?.[slot];
    return position ?? [];
  });
}

/** The places of the anchors that stay when the selection moves. */
export function restingPositions({
  lists,
  selection: { ids, slot },
}: Pick<VectorState, 'lists' | 'selection'>): Point[] {
  const moved = new Set(slot === undefined ? ids : []);
  return lists.flatMap(({ anchors }) =>
    anchors.filter(({ id }) => !moved.has(id)).map(({ position }) => position),
  );
}

/** The added anchors that can join the selection: those on the contours of the selected ones, or all if none is selected. */
export function sameContours(
  lists: AnchorLists,
  selected: readonly string[],
  added: readonly string[],
): string[] {
  if (selected.length === 0) return [...added];
  const chosen = new Set(selected);
  const allowed = new Set(
    lists
      .filter(({ anchors }) => anchors.some(({ id }) => chosen.has(id)))
      .flatMap(({ anchors }) => anchors.map(({ id }) => id)),
  );
  return added.filter((id) => allowed.has(id));
}
