import { applyMatrix } from './matrix';
import { AnchorType, type ContourNode } from './path-contours';
import { mirrorPoint, pointDistance, pointsNear } from './points';
import type { Matrix, Point } from './types';

/** IN is the handle towards the anchor before, OUT the one towards the next. */
export const HandleSlot = { IN: 0, OUT: 1 } as const;
export type HandleSlot = (typeof HandleSlot)[keyof typeof HandleSlot];

export type Handles = readonly [Point | undefined, Point | undefined];

/**
 * An anchor of a path that is being edited, in world coordinates. It is never changed, only replaced, so an old object still
 * has the old state. A segment with two handles is a cubic curve, with one a quadratic curve, and without any a line.
 */
export interface AnchorData {
  readonly id: string;
  readonly position: Readonly<Point>;
  readonly controlPoints?: Handles;
  readonly cpType: AnchorType;
}

/** The anchors of one contour in drawing order. If it is closed, the last segment leads back to the first anchor. */
export interface AnchorList {
  readonly anchors: readonly AnchorData[];
  readonly isClosed: boolean;
}

export type AnchorLists = readonly AnchorList[];

/** Separates the two parts of an id that is made from an anchor's id and its handle's. */
const LINE_CONNECTION_TAG = '_';

const handleId = (anchorId: string, slot: HandleSlot) =>
  `${anchorId}-${slot === HandleSlot.IN ? 'in' : 'out'}`;
export const handleTag = (anchorId: string, slot: HandleSlot) =>
  `${anchorId}${LINE_CONNECTION_TAG}${handleId(anchorId, slot)}`;

type LooseNode = Omit<ContourNode, 'controlPoints'> & { id?: string; controlPoints?: Handles };

/** Converts contours as they are read from paths, where a closed one ends with a copy of its first node. */
export function toAnchorLists(
  contours: Iterable<readonly LooseNode[]>,
  newId: () => string,
  matrix?: Matrix,
): AnchorList[] {
  const place = ({ x, y }: Point) => (matrix ? applyMatrix(matrix, { x, y }) : { x, y });
  const lists: AnchorList[] = [];
  for (const nodes of contours) {
    const first = nodes[0]?.position;
    const last = nodes.at(-1)?.position;
    const isClosed = nodes.length > 1 && first!.x === last!.x && first!.y === last!.y;
    const own = isClosed ? nodes.slice(0, -1) : nodes;
    const anchors = own.map(({ id = newId(), position, controlPoints, cpType = AnchorType.STRAIGHT }) => ({
      id,
      position: place(position),
      controlPoints: controlPoints && mapHandles(controlPoints, place),
      cpType,
    }));
    if (anchors.length > 0) lists.push({ anchors, isClosed });
  }
  return lists;
}

/** Converts back: a closed contour gets a copy of its first anchor at the end. */
export function toContour({ anchors, isClosed }: AnchorList): readonly AnchorData[] {
  return isClosed && anchors.length > 0 ? [...anchors, anchors[0]!] : anchors;
}

function mapHandles([before, after]: Handles, change: (handle: Point) => Point): Handles {
  return [before && change(before), after && change(after)];
}

/** The place of an anchor in the lists. */
export interface AnchorPlace {
  list: AnchorList;
  listIndex: number;
  index: number;
}

export function findAnchor(lists: AnchorLists, id: string): AnchorPlace | undefined {
  for (const [listIndex, list] of lists.entries()) {
    const index = list.anchors.findIndex((anchor) => anchor.id === id);
    if (index >= 0) return { list, listIndex, index };
  }
  return undefined;
}

export function anchorBefore({ anchors, isClosed }: AnchorList, index: number): AnchorData | undefined {
  return anchors[index - 1] ?? (isClosed ? anchors.at(-1) : undefined);
}

export function anchorAfter({ anchors, isClosed }: AnchorList, index: number): AnchorData | undefined {
  return anchors[index + 1] ?? (isClosed ? anchors[0] : undefined);
}

/** Whether the anchor is the end of an open contour, where a pen can continue. */
export function isOpenEnd({ list, index }: AnchorPlace): boolean {
  return !list.isClosed && (index === 0 || index === list.anchors.length - 1);
}

/** Moves an anchor together with its handles. */
export function moveAnchor(anchor: AnchorData, to: Point): AnchorData {
  const { position, controlPoints } = anchor;
  const dx = to.x - position.x;
  const dy = to.y - position.y;
  const shift = ({ x, y }: Point) => ({ x: x + dx, y: y + dy });
  return {
    ...anchor,
    position: { x: to.x, y: to.y },
    controlPoints: controlPoints && mapHandles(controlPoints, shift),
  };
}

/** Moves a handle. The opposite one follows according to the anchor's type. */
export function moveHandle(anchor: AnchorData, slot: HandleSlot, to: Point): AnchorData {
  const { controlPoints, cpType, position } = anchor;
  const moved = { x: to.x, y: to.y };
  const opposite = controlPoints?.[1 - slot];
  const other = opposite && oppositeHandle(cpType, moved, opposite, position);
  return { ...anchor, controlPoints: slot === HandleSlot.IN ? [moved, other] : [other, moved] };
}

function oppositeHandle(type: AnchorType, moved: Point, old: Point, anchor: Point): Point {
  if (type === AnchorType.MIRROR_ANGLE_AND_LENGTH) return mirrorPoint(moved, anchor);
  const reach = pointDistance(moved, anchor);
  if (type !== AnchorType.MIRROR_ANGLE || reach === 0) return old;
  const length = pointDistance(old, anchor) / reach;
  return { x: anchor.x - length * (moved.x - anchor.x), y: anchor.y - length * (moved.y - anchor.y) };
}

/** The handle, unless it lies on its anchor, where it can be neither seen nor dragged. */
export function visibleHandle({ controlPoints, position }: AnchorData, slot: HandleSlot): Point | undefined {
  const handle = controlPoints?.[slot];
  return handle && !pointsNear(handle, position) ? handle : undefined;
}

/** An anchor with its neighbours, for hosts. */
export interface NodeLog {
  data: AnchorData & { cpIds: string[] };
  prevNodeTag?: string;
  nextNodeTag?: string;
  /** The last anchor of the contour. */
  headTag?: string;
}

export function nodeLogs(lists: AnchorLists): Record<string, NodeLog> {
  const logs: Record<string, NodeLog> = {};
  for (const list of lists) {
    for (const [index, anchor] of list.anchors.entries()) {
      const cpIds = anchor.controlPoints
        ? [handleId(anchor.id, HandleSlot.IN), handleId(anchor.id, HandleSlot.OUT)]
        : [];
      logs[anchor.id] = {
        data: structuredClone({ ...anchor, cpIds }),
        prevNodeTag: anchorBefore(list, index)?.id,
        nextNodeTag: anchorAfter(list, index)?.id,
        headTag: list.anchors.at(-1)?.id,
      };
    }
  }
  return logs;
}
