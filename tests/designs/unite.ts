/*
 * Combines shapes by working on their borders alone. All strokes are first cut where they cross,
 * then each piece is kept if the result covers exactly one of its sides. Kept pieces are turned so
 * that the covered side is the same for all, which lets them be chained from end to start into
 * closed lines.
 */
import { type Line, type Point, type Stroke, strokesOf, windingAt } from './plane';

export const UNITING = ['union', 'difference', 'intersection', 'xor'] as const;
export type Uniting = (typeof UNITING)[number];

/** The area of one shape. */
export interface Area {
  lines: readonly Line[];
  fillRule: 'nonzero' | 'evenodd';
}

const covers = ({ lines, fillRule }: Area, point: Point) => {
  const winding = windingAt(point, lines);
  // A winding can be negative, and -1 % 2 is -1 in JavaScript, so the remainder is compared with 0
  // and not with 1.
  return fillRule === 'evenodd' ? winding % 2 !== 0 : winding !== 0;
};

/** Whether the result covers a point. `areas` says which shapes cover it, from the bottom up. */
const COVERED: Record<Uniting, (areas: boolean[]) => boolean> = {
  union: (areas) => areas.includes(true),
  difference: ([lowest, ...others]) => lowest! && !others.includes(true),
  intersection: (areas) => !areas.includes(false),
  // An odd number of shapes covers the point, so where three overlap the result is covered again.
  xor: (areas) => areas.filter(Boolean).length % 2 === 1,
};

/** How far beside a line the areas on its two sides are checked, in mm. */
const BESIDE = 1e-5;
const nameOf = ([x, y]: Point) => `${x.toFixed(7)} ${y.toFixed(7)}`;

/** The border of the result: closed lines, with what they cover on one side. */
export function unite(op: Uniting, areas: readonly Area[]): Line[] {
  const isCovered = (point: Point) => COVERED[op](areas.map((area) => covers(area, point)));
  const border = new Map<string, Stroke[]>();
  for (const stroke of cutWhereTheyCross(areas.flatMap(({ lines }) => lines.flatMap(strokesOf)))) {
    const { from, to } = stroke;
    const [alongX, alongY] = [to[0] - from[0], to[1] - from[1]];
    const length = Math.hypot(alongX, alongY);
    // Also keeps a length of 0 out of the divisions below.
    if (length < BESIDE) continue;
    const [x, y] = [(from[0] + to[0]) / 2, (from[1] + to[1]) / 2];
    // The offset stands at a right angle to the stroke. From 0 0 to 10 0, the points checked are 5
    // 0.00001 and 5 -0.00001.
    const [offX, offY] = [(-alongY / length) * BESIDE, (alongX / length) * BESIDE];
    const isLeft = isCovered([x + offX, y + offY]);
    // Equal sides mean that the piece runs inside the result or outside it, such as an edge of one
    // united shape within another.
    if (isLeft === isCovered([x - offX, y - offY])) continue;
    const directed = isLeft ? stroke : { from: to, to: from };
    const name = nameOf(directed.from);
    border.set(name, [...(border.get(name) ?? []), directed]);
  }
  return chained(border);
}

/**
 * Empties the map as it goes, so no stroke is used twice. A square's four strokes give five
 * points, the last one being the first again.
 */
function chained(border: Map<string, Stroke[]>): Line[] {
  const lines: Line[] = [];
  for (const strokes of border.values()) {
    while (strokes.length > 0) {
      const { from, to } = strokes.pop()!;
      const line = [from, to];
      let next = border.get(nameOf(to))?.pop();
      while (next) {
        line.push(next.to);
        next = border.get(nameOf(next.to))?.pop();
      }
      lines.push(line);
    }
  }
  return lines;
}

function cutWhereTheyCross(strokes: readonly Stroke[]): Stroke[] {
  const cuts = strokes.map((): { part: number; point: Point }[] => []);
  for (const [at, one] of strokes.entries()) {
    for (let other = at + 1; other < strokes.length; other++) {
      const crossing = crossingOf(one, strokes[other]!);
      if (!crossing) continue;
      const { point, parts } = crossing;
      // Both strokes get the same point, so the pieces that meet there find each other by name.
      cuts[at]!.push({ part: parts[0], point });
      cuts[other]!.push({ part: parts[1], point });
    }
  }
  return strokes.flatMap(({ from, to }, at) => {
    // Crossings were found in the order of the other strokes, not along this one.
    const points = cuts[at]!.sort((one, other) => one.part - other.part).map(({ point }) => point);
    return strokesOf([from, ...points, to]);
  });
}

function crossingOf(one: Stroke, other: Stroke): { point: Point; parts: Point } | undefined {
  const [x, y] = one.from;
  const [alongX, alongY] = [one.to[0] - x, one.to[1] - y];
  const [otherX, otherY] = [other.to[0] - other.from[0], other.to[1] - other.from[1]];
  // Twice the area between the directions, 0 if they are parallel. For 0 0 to 10 0 and 4 -5 to 4 5
  // it is 100, the parts are 0.4 and 0.5, and the point is 4 0.
  const area = alongX * otherY - alongY * otherX;
  if (!area) return undefined;
  const [farX, farY] = [other.from[0] - x, other.from[1] - y];
  const part = (farX * otherY - farY * otherX) / area;
  const otherPart = (farX * alongY - farY * alongX) / area;
  if (part <= 0 || part >= 1 || otherPart <= 0 || otherPart >= 1) return undefined;
  return { point: [x + part * alongX, y + part * alongY], parts: [part, otherPart] };
}
