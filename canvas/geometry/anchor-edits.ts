import {
  type AnchorData,
  type AnchorList,
  type AnchorLists,
  type AnchorPlace,
  anchorAfter,
  anchorBefore,
  findAnchor,
  HandleSlot,
  type Handles,
  isOpenEnd,
  visibleHandle,
} from './anchors';
import { BezierNodeFitter } from './bezier-node-fitter';
import { calcNodeControlPoints, calcNodeControlPointsAsymmetric } from './node-handles';
import { AnchorType, anchorMirrorType } from './path-contours';
import { pointDistance } from './points';
import type { Point } from './types';

// Each function returns new lists and leaves the old ones unchanged. Contours that it doesn't touch are shared.

const { IN, OUT } = HandleSlot;

/** In millimetres on each axis. Ends of a contour that are this near to each other are joined. */
const SAME_END = 3;

/** The fewest anchors of a closed contour. Two anchors with handles can enclose an area, one can't. */
const FEWEST_CLOSED = 2;

function replaceList(lists: AnchorLists, at: number, ...by: AnchorList[]): AnchorLists {
  const kept = by.filter(({ anchors }) => anchors.length > 0);
  return [...lists.slice(0, at), ...kept, ...lists.slice(at + 1)];
}

export function replaceAnchors(lists: AnchorLists, changed: readonly AnchorData[]): AnchorLists {
  const byId = new Map(changed.map((anchor) => [anchor.id, anchor]));
  return lists.map((list) => {
    if (!list.anchors.some(({ id }) => byId.has(id))) return list;
    return { ...list, anchors: list.anchors.map((anchor) => byId.get(anchor.id) ?? anchor) };
  });
}

function withHandle(anchor: AnchorData, slot: HandleSlot, handle: Point | undefined): AnchorData {
  const [before, after] = anchor.controlPoints ?? [];
  const controlPoints: Handles = slot === IN ? [handle, after] : [before, handle];
  return { ...anchor, controlPoints };
}

/**
 * Adds an anchor on the segment that ends at the later anchor, at the place nearest to the point. The curve's shape stays.
 */
export function splitSegment(lists: AnchorLists, laterId: string, point: Point, id: string): AnchorLists {
  const place = findAnchor(lists, laterId);
  const earlier = place && anchorBefore(place.list, place.index);
  if (!earlier) return lists;
  const { list, listIndex, index } = place;
  const later = list.anchors[index]!;
  const leaving = earlier.controlPoints?.[OUT];
  const arriving = later.controlPoints?.[IN];
  const curve = [earlier.position, leaving, arriving, later.position].filter((part) => part !== undefined);
  const isCurve = curve.length > 2 && !BezierNodeFitter.isBezierDegenerateToLine(curve);

  let added: AnchorData = { id, position: { ...point }, cpType: AnchorType.STRAIGHT };
  const changed: AnchorData[] = [];
  if (isCurve) {
    const levels = BezierNodeFitter.calControlPOfNodeAdd(curve, point);
    const [first, second] = levels as [Point[], Point[]];
    const isCubic = curve.length === 4;
    const [before, after] = isCubic ? second : first;
    added = {
      ...added,
      position: levels.at(-1)![0]!,
      controlPoints: [before, after],
      cpType: AnchorType.MIRROR_ANGLE_AND_LENGTH,
    };
    if (isCubic) changed.push(withHandle(earlier, OUT, first[0]), withHandle(later, IN, first[2]));
    else if (leaving) changed.push(removeHandle(earlier, OUT));
    else changed.push(removeHandle(later, IN));
  }
  const anchors = [...list.anchors];
  anchors.splice(index === 0 ? anchors.length : index, 0, added);
  return replaceAnchors(
    replaceList(lists, listIndex, { ...list, anchors }),
    mergeSame(changed, earlier, later),
  );
}

/** If the contour has only one anchor, both of its handles change, so the two changes are merged. */
function mergeSame(changed: AnchorData[], earlier: AnchorData, later: AnchorData): AnchorData[] {
  const [leaving, arriving] = changed;
  if (earlier !== later || !leaving || !arriving) return changed;
  return [withHandle(leaving, IN, arriving.controlPoints?.[IN])];
}

/** Removes one handle and keeps the other. */
export function removeHandle(anchor: AnchorData, slot: HandleSlot): AnchorData {
  const other = anchor.controlPoints?.[1 - slot];
  if (!other) return withoutHandles(anchor);
  return { ...withHandle(anchor, slot, undefined), cpType: AnchorType.NO_MIRRORING };
}

function withoutHandles({ id, position }: AnchorData): AnchorData {
  return { id, position, cpType: AnchorType.STRAIGHT };
}

/** Removes anchors and joins their neighbours. */
export function removeAnchors(lists: AnchorLists, ids: Iterable<string>): AnchorLists {
  const removed = new Set(ids);
  const kept: AnchorList[] = [];
  for (const list of lists) {
    const anchors = list.anchors.filter(({ id }) => !removed.has(id));
    if (anchors.length === list.anchors.length) kept.push(list);
    else if (anchors.length > 0) kept.push({ ...list, anchors });
  }
  return kept;
}

/**
 * Removes the segment that ends at the anchor. At an open end, the end's anchor goes, too. In the middle, the contour
 * becomes two. A closed contour is opened.
 */
export function cutSegment(lists: AnchorLists, laterId: string): AnchorLists {
  const place = findAnchor(lists, laterId);
  const earlier = place && anchorBefore(place.list, place.index);
  if (!earlier) return lists;
  const { list, listIndex, index } = place;
  const { anchors } = list;
  if (list.isClosed) {
    const opened = [...anchors.slice(index), ...anchors.slice(0, index)];
    return replaceList(lists, listIndex, { anchors: opened, isClosed: false });
  }
  const ends = [index === 1 && earlier.id, index === anchors.length - 1 && laterId].filter(
    (id) => id !== false,
  );
  if (ends.length > 0) return removeAnchors(lists, ends);
  const parts = [anchors.slice(0, index), anchors.slice(index)];
  return [...replaceList(lists, listIndex), ...parts.map((part) => ({ anchors: part, isClosed: false }))];
}

/** Adds an anchor to the end of a contour, or begins a new contour. */
export function extendContour(
  lists: AnchorLists,
  from: AnchorPlace | undefined,
  anchor: AnchorData,
): AnchorLists {
  if (!from) return [...lists, { anchors: [anchor], isClosed: false }];
  const { anchors } = from.list;
  const isAtStart = from.index === 0 && anchors.length > 1;
  const extended = isAtStart ? [anchor, ...anchors] : [...anchors, anchor];
  return replaceList(lists, from.listIndex, { anchors: extended, isClosed: false });
}

export function closeContour(lists: AnchorLists, listIndex: number): AnchorLists {
  return replaceList(lists, listIndex, { ...lists[listIndex]!, isClosed: true });
}

/**
 * For each type, the types that are less strict about handles. A change to one of these keeps the handles; any other change
 * computes new ones.
 */
const LOOSER: Partial<Record<AnchorType, readonly AnchorType[]>> = {
  MIRROR_ANGLE_AND_LENGTH: [AnchorType.NO_MIRRORING, AnchorType.MIRROR_ANGLE],
  MIRROR_ANGLE: [AnchorType.NO_MIRRORING],
};

export function changeAnchorType(lists: AnchorLists, ids: Iterable<string>, type: AnchorType): AnchorLists {
  const changed: AnchorData[] = [];
  for (const id of ids) {
    const place = findAnchor(lists, id);
    if (place) changed.push(retyped(place, type));
  }
  return replaceAnchors(lists, changed);
}

function retyped({ list, index }: AnchorPlace, cpType: AnchorType): AnchorData {
  const anchor = list.anchors[index]!;
  if (cpType === AnchorType.STRAIGHT) return withoutHandles(anchor);
  if (LOOSER[anchor.cpType]?.includes(cpType)) return { ...anchor, cpType };
  const before = anchorBefore(list, index)?.position;
  const after = anchorAfter(list, index)?.position;
  const calculate =
    cpType === AnchorType.MIRROR_ANGLE_AND_LENGTH ? calcNodeControlPoints : calcNodeControlPointsAsymmetric;
  const { cp1, cp2 } = calculate(before ?? after, anchor.position, after ?? before);
  return { ...anchor, controlPoints: [cp1, cp2], cpType };
}

/**
 * Joins anchors after a drag with others at the same place: with the other end of their contour, the end of another open
 * contour, or their neighbours. The reach is in millimetres.
 */
export function mergeOverlapping(
  lists: AnchorLists,
  ids: readonly string[],
  reach: number,
): { lists: AnchorLists; merged: string[] } {
  let result = lists;
  const merged: string[] = [];
  const fuse = (id: string, find: (place: AnchorPlace) => Fusion | undefined) => {
    const place = findAnchor(result, id);
    const fusion = place && find(place);
    if (!fusion) return;
    merged.push(fusion.removed);
    result = fusion.lists;
  };
  for (const id of ids) {
    fuse(id, (place) => closeOnOtherEnd(result, place));
    fuse(id, (place) => joinOtherContour(result, place, reach));
    for (const slot of [IN, OUT]) fuse(id, (place) => absorbNeighbour(result, place, slot, reach));
  }
  return { lists: result, merged };
}

interface Fusion {
  lists: AnchorLists;
  removed: string;
}

/**
 * The kept anchor takes over the removed one's handle on that side, so that the curve there stays the same. A handle that lies
 * on its anchor goes along with it, as it would bend a straight line otherwise.
 */
function takeOver(kept: AnchorData, gone: AnchorData, slot: HandleSlot): AnchorData {
  const handle = gone.controlPoints?.[slot] && (visibleHandle(gone, slot) ?? kept.position);
  if (!handle && !kept.controlPoints?.[slot]) return kept;
  const joined = withHandle(kept, slot, handle);
  const [before, after] = joined.controlPoints!;
  if (!before && !after) return withoutHandles(kept);
  const cpType =
    before && after
      ? anchorMirrorType({ position: kept.position, controlPoints: [before, after] })!
      : AnchorType.NO_MIRRORING;
  return { ...joined, cpType };
}

function closeOnOtherEnd(lists: AnchorLists, place: AnchorPlace): Fusion | undefined {
  const { list, listIndex, index } = place;
  const { anchors } = list;
  if (!isOpenEnd(place) || anchors.length <= FEWEST_CLOSED) return undefined;
  const kept = anchors[index]!;
  const gone = index === 0 ? anchors.at(-1)! : anchors[0]!;
  const isSame =
    Math.abs(kept.position.x - gone.position.x) < SAME_END &&
    Math.abs(kept.position.y - gone.position.y) < SAME_END;
  if (!isSame) return undefined;
  const joined = takeOver(kept, gone, index === 0 ? IN : OUT);
  const rest = anchors
    .filter((anchor) => anchor !== gone)
    .map((anchor) => (anchor === kept ? joined : anchor));
  return { lists: replaceList(lists, listIndex, { anchors: rest, isClosed: true }), removed: gone.id };
}

function joinOtherContour(lists: AnchorLists, place: AnchorPlace, reach: number): Fusion | undefined {
  if (!isOpenEnd(place)) return undefined;
  const kept = place.list.anchors[place.index]!;
  for (const [otherIndex, other] of lists.entries()) {
    if (otherIndex === place.listIndex || other.isClosed) continue;
    const gone = [other.anchors[0]!, other.anchors.at(-1)!].find(
      ({ position }) => pointDistance(position, kept.position) < reach,
    );
    if (!gone) continue;
    // The first part ends with the dropped anchor, the second begins with the one below it.
    const first =
      place.index === place.list.anchors.length - 1 ? place.list.anchors : reversed(place.list.anchors);
    const second = gone === other.anchors[0] ? other.anchors : reversed(other.anchors);
    const joined = takeOver(first.at(-1)!, second[0]!, OUT);
    const anchors = [...first.slice(0, -1), joined, ...second.slice(1)];
    const [low, high] = [place.listIndex, otherIndex].sort((a, b) => a - b) as [number, number];
    const without = replaceList(lists, high);
    return { lists: replaceList(without, low, { anchors, isClosed: false }), removed: gone.id };
  }
  return undefined;
}

/** The same contour in the opposite direction. */
function reversed(anchors: readonly AnchorData[]): AnchorData[] {
  return anchors
    .map((anchor) => {
      const { controlPoints } = anchor;
      return controlPoints
        ? { ...anchor, controlPoints: [controlPoints[1], controlPoints[0]] as const }
        : anchor;
    })
    .reverse();
}

function absorbNeighbour(
  lists: AnchorLists,
  { list, index }: AnchorPlace,
  slot: HandleSlot,
  reach: number,
): Fusion | undefined {
  const kept = list.anchors[index]!;
  const gone = slot === IN ? anchorBefore(list, index) : anchorAfter(list, index);
  if (!gone || gone === kept || pointDistance(gone.position, kept.position) >= reach) return undefined;
  const joined = takeOver(kept, gone, slot);
  return { lists: removeAnchors(replaceAnchors(lists, [joined]), [gone.id]), removed: gone.id };
}
