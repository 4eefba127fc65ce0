export interface DragOptions {
  /** Items can't be dragged. */
  disabled?: boolean;
  /** A selector. Items can only be dragged by elements that match it. */
  handle?: string;
  /** The duration of the neighbours' movement, in milliseconds. */
  animation?: number;
  /** How far the pointer has to move past the centre of an item to take its place. */
  swapThreshold?: number;
  /** In pixels per frame. By default it depends on the height of the dragged item. */
  autoScrollSpeed?: number;
}

export function idleDrag() {
  return {
    dragging: false,
    dragIndex: -1,
    dropIndex: -1,
    startX: 0,
    startY: 0,
    currentX: 0,
    currentY: 0,
    /** The length of the dragged item along the list. */
    dragItemHeight: 0,
  };
}

export type DragState = ReturnType<typeof idleDrag>;

export interface RenderedRange {
  start: number;
  end: number;
}

/** The distance by which an item makes room for the dragged one. */
export function slideOf(
  index: number,
  { dragging, dragIndex, dropIndex, dragItemHeight }: DragState,
): number {
  if (!dragging) return 0;
  if (index > dragIndex && index <= dropIndex) return -dragItemHeight;
  if (index < dragIndex && index >= dropIndex) return dragItemHeight;
  return 0;
}

/** The index that the dragged item would get. `place` is the position of the pointer from the start of the list. */
export function dropIndexAt(
  place: number,
  from: number,
  options: { range: RenderedRange; threshold: number; centreOf: (index: number) => number },
): number {
  const { range, threshold, centreOf } = options;
  let drop = from;
  if (place > centreOf(from)) {
    for (let next = Math.max(from + 1, range.start); next <= range.end; next++) {
      if (place < centreOf(next) + threshold) break;
      drop = next;
    }
  } else {
    for (let next = Math.min(from - 1, range.end); next >= range.start; next--) {
      if (place > centreOf(next) - threshold) break;
      drop = next;
    }
  }
  return drop;
}
