import type { Bounds, Point } from '../geometry/types';

/** The points of a shape where holes for hanging it up are attached. */
export interface TopAnchors {
  leftMinYPoint?: Point;
  rightMinYPoint?: Point;
}

/** Which of the points near the top of a side the hole is attached to. */
export type PointPosition = 'side' | 'center' | 'third' | (string & {});

export interface BandOptions {
  bounds: Bounds;
  /** How far below the topmost point others are still considered. */
  band: number;
  position: PointPosition;
}

/** Takes the topmost points of the left and of the right half. */
export function anchorsInTopBand(
  points: readonly Point[],
  { bounds, band, position }: BandOptions,
): TopAnchors {
  const middle = (bounds.minX + bounds.maxX) / 2;
  const left = points.filter(({ x }) => x <= middle);
  const right = points.filter(({ x }) => x > middle);
  return {
    leftMinYPoint: pickInBand(left, band, position, -1),
    rightMinYPoint: pickInBand(right, band, position, 1),
  };
}

function pickInBand(
  points: readonly Point[],
  band: number,
  position: PointPosition,
  outwards: -1 | 1,
): Point | undefined {
  const top = points.reduce((least, { y }) => Math.min(least, y), Number.POSITIVE_INFINITY);
  const candidates = points.filter(({ y }) => y <= top + band);
  if (position === 'side') return best(candidates, ({ x }) => -outwards * x);
  candidates.sort((one, other) => one.x - other.x);
  const count = candidates.length;
  const third = outwards === 1 ? (2 * count) / 3 : count / 3;
  const index = { center: count / 2, third }[position as string] ?? 0;
  return candidates[Math.floor(index)];
}

/** Sends a ray from each top corner of the bounds inwards, and takes the highest point where it crosses the line. */
export function anchorsOnRays(line: readonly Point[], bounds: Bounds, degrees: number): TopAnchors {
  const { minX, minY, maxX, maxY } = bounds;
  const length = 2 * Math.max(maxX - minX, maxY - minY);
  const dx = length * Math.cos((degrees * Math.PI) / 180);
  const dy = length * Math.sin((degrees * Math.PI) / 180);
  const highest = (from: Point, to: Point) => best(crossings(from, to, line), ({ y }) => y);
  return {
    leftMinYPoint: highest({ x: minX, y: minY }, { x: minX + dx, y: minY + dy }),
    rightMinYPoint: highest({ x: maxX, y: minY }, { x: maxX - dx, y: minY + dy }),
  };
}

/** The first point with the smallest value. */
function best(points: readonly Point[], measure: (point: Point) => number): Point | undefined {
  let found: Point | undefined;
  for (const point of points) if (!found || measure(point) < measure(found)) found = point;
  return found;
}

function crossings(from: Point, to: Point, line: readonly Point[]): Point[] {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const found: Point[] = [];
  for (let at = 1; at < line.length; at++) {
    const a = line[at - 1]!;
    const b = line[at]!;
    const cross = dx * (b.y - a.y) - dy * (b.x - a.x);
    if (cross === 0) continue;
    const onRay = ((a.x - from.x) * (b.y - a.y) - (a.y - from.y) * (b.x - a.x)) / cross;
    const onLine = ((a.x - from.x) * dy - (a.y - from.y) * dx) / cross;
    if (onRay < 0 || onRay > 1 || onLine < 0 || onLine > 1) continue;
    found.push({ x: from.x + onRay * dx, y: from.y + onRay * dy });
  }
  return found;
}
