import type { Bounds } from '../../geometry/types';

/** A line to which a box can snap: its place on one axis, and its extent along the other. */
export interface SnapLine {
  at: number;
  from: number;
  to: number;
}

export interface Snap {
  /** How far the box has to be moved. */
  shift: number;
  line: SnapLine;
}

export interface SnapLines {
  /** The vertical lines in `x`, the horizontal ones in `y`, sorted by their place. */
  x: SnapLine[];
  y: SnapLine[];
}

/** Lines along the edges and through the centres of the boxes. */
export function snapLinesOf(boxes: readonly Bounds[]): SnapLines {
  const byPlace = (one: SnapLine, other: SnapLine) => one.at - other.at;
  const x = boxes.flatMap(({ minX, minY, maxX, maxY }) =>
    [minX, (minX + maxX) / 2, maxX].map((at) => ({ at, from: minY, to: maxY })),
  );
  const y = boxes.flatMap(({ minX, minY, maxX, maxY }) =>
    [minY, (minY + maxY) / 2, maxY].map((at) => ({ at, from: minX, to: maxX })),
  );
  return { x: x.sort(byPlace), y: y.sort(byPlace) };
}

/** The line that is nearest to one of the places. If several are equally near, the first one. */
export function nearestSnap(
  lines: readonly SnapLine[],
  places: readonly number[],
  reach: number,
): Snap | undefined {
  let best: Snap | undefined;
  for (const place of places) {
    const next = firstFrom(lines, place);
    for (const line of [lines[next - 1], lines[next]]) {
      if (!line) continue;
      const shift = line.at - place;
      if (Math.abs(shift) <= reach && !(best && Math.abs(best.shift) <= Math.abs(shift)))
        best = { shift, line };
    }
  }
  return best;
}

function firstFrom(lines: readonly SnapLine[], place: number): number {
  let low = 0;
  let high = lines.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (lines[middle]!.at < place) low = middle + 1;
    else high = middle;
  }
  return low;
}
