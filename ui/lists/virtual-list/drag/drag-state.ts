export interface DragOptions {
  /** No drag starts. */
  disabled?: boolean;
  /** A drag starts only inside an element that this selector matches. */
  handle?: string;
  /** Milliseconds of the neighbours' way. */
  animation?: number;
  /** How far beyond an item's centre the pointer has to be before the place moves over it. */
  swapThreshold?: number;
  /** Pixels per frame; from the dragged item's height without it. */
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
    /** Its length along the list. */
    dragItemHeight: 0,
  };
}

export type DragState = ReturnType<typeof idleDrag>;

export interface RenderedRange {
  start: number;
  end: number;
}

/** How far an item makes way for the dragged one. */
export function slideOf(
  index: number,
  { dragging, dragIndex, dropIndex, dragItemHeight }: DragState,
): number {
  if (!dragging) return 0;
  if (index > dragIndex && index <= dropIndex) return -dragItemHeight;
  if (index < dragIndex && index >= dropIndex) return dragItemHeight;
  return 0;
}

/** The item whose place the dragged one would take with the pointer at `place`, counted from the list's start. */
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
