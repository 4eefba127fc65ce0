import type { Bounds } from '../../geometry/types';

/** A line that a box can lie on: where it is on its axis, and how far it reaches along the other one. */
export interface SnapLine {
  at: number;
  from: number;
  to: number;
}

export interface Snap {
  /** How far the box has to move. */
  shift: number;
  line: SnapLine;
}

export interface SnapLines {
  /** Upright lines, then level ones, each sorted. */
  x: SnapLine[];
  y: SnapLine[];
}

/** The edges and centres of boxes. */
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

/** The line that takes the shortest way to one of the places; the first of equals. */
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
