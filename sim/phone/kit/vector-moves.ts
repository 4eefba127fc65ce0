import type { ProcessElement } from '@/gcode/job/types';
import type { MoveWriter } from './axes';
import { type Point, type Polyline, polylinesOf } from './polylines';
import { readSvg } from './svg-document';

/** The element's lines at their place on the design, in the order in which they are burnt. */
export function outlinesOf({ x, y, planningMode }: ProcessElement, svg: string): Polyline[] {
  const { box, paths } = readSvg(svg);
  const place = (point: Point): Point => [point[0] + x - box.x, point[1] + y - box.y];
  const outlines = paths.flatMap(({ pathData }) => polylinesOf(pathData)).map((line) => line.map(place));
  // Inner shapes have to be cut first: the outer one moves once it is loose.
  return planningMode === 'InsideFirst' ? outlines.sort((a, b) => extent(a) - extent(b)) : outlines;
}

/** The commands that follow the outlines once. */
export function* vectorMoves(
  outlines: readonly Polyline[],
  power: number,
  moves: MoveWriter,
): Generator<string> {
  for (const [start, ...rest] of outlines) {
    yield moves.jump(start!) + rest.map((point) => moves.burn(point, power)).join('');
  }
}

function extent(line: Polyline): number {
  const side = (axis: 0 | 1) => {
    let low = Number.POSITIVE_INFINITY;
    let high = Number.NEGATIVE_INFINITY;
    for (const point of line) {
      low = Math.min(low, point[axis]);
      high = Math.max(high, point[axis]);
    }
    return high - low;
  };
  return side(0) * side(1);
}
