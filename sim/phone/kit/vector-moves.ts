import type { ProcessElement } from '@/gcode/job/types';
import type { MoveWriter } from './axes';
import { type Point, type Polyline, polylinesOf } from './polylines';
import { readSvg } from './svg-document';

/** The commands that follow an element's outlines once. */
export function* vectorMoves(element: ProcessElement, svg: string, moves: MoveWriter): Generator<string> {
  const lines = outlinesOf(element, svg);
  // What is cut out first has to be what lies inside: the rest moves once it is loose.
  if (element.planningMode === 'InsideFirst') lines.sort((a, b) => extent(a) - extent(b));
  const power = element.power ?? 0;
  for (const line of lines) {
    const [start, ...rest] = line;
    yield moves.jump(start!) + rest.map((point) => moves.burn(point, power)).join('');
  }
}

/** The element's lines at their place on the design. */
export function outlinesOf({ x, y }: ProcessElement, svg: string): Polyline[] {
  const { box, paths } = readSvg(svg);
  const place = (point: Point): Point => [point[0] + x - box.x, point[1] + y - box.y];
  return paths.flatMap(({ pathData }) => polylinesOf(pathData)).map((line) => line.map(place));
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
