import type { ProcessElement } from '@/gcode/job/types';
import type { MoveWriter } from './axes';
import { type Point, type Polyline, polylinesOf } from './polylines';
import { readSvg } from './svg-document';

/** The commands that follow an element's outlines once. */
export function* vectorMoves(element: ProcessElement, svg: string, moves: MoveWriter): Generator<string> {
  const { box, paths } = readSvg(svg);
  const shift: Point = [element.x - box.x, element.y - box.y];
  const lines = paths.flatMap(({ pathData }) => polylinesOf(pathData));
  // What is cut out first has to be what lies inside: the rest moves once it is loose.
  if (element.planningMode === 'InsideFirst') lines.sort((a, b) => extent(a) - extent(b));
  const power = element.power ?? 0;
  for (const line of lines) {
    const [start, ...rest] = line.map(([x, y]): Point => [x + shift[0], y + shift[1]]);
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
