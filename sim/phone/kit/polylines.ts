import svgpath from 'svgpath';
import { appendParsedPath, PathData } from '@/canvas/geometry/path-data';

export type Point = readonly [x: number, y: number];

/** The corners of a line. A closed line ends where it began. */
export type Polyline = Point[];

/** In mm: fine enough that no curve shows corners. */
const CURVES = { minSegments: 8, maxLength: 0.2 };

/** The lines that a path's data draw, curves as many short ones. */
export function polylinesOf(pathData: string): Polyline[] {
  const parsed = svgpath(pathData);
  // Otherwise the part before the fault would be taken for the whole path.
  if (parsed.err) throw new Error(`path data can't be read: ${parsed.err}`);
  const polylines: Polyline[] = [];
  for (const { type, values } of appendParsedPath(parsed, new PathData())
    .convertToLines(CURVES)
    .iterateCommands()) {
    const line = polylines.at(-1);
    if (type === 'M') polylines.push([[values[0]!, values[1]!]]);
    else line?.push(type === 'Z' ? line[0]! : [values[0]!, values[1]!]);
  }
  return polylines.filter(({ length }) => length > 1);
}

export function pathDataOf(polylines: readonly Polyline[]): string {
  const place = ([x, y]: Point) => `${Number(x.toFixed(4))} ${Number(y.toFixed(4))}`;
  return polylines.map((line) => `M${line.map(place).join('L')}`).join('');
}
