import type { PathData } from './path-data';
import { polygonArea } from './segments';
import type { Bounds, Point } from './types';

interface Outline {
  /** A flat list of coordinates. */
  points: number[];
  bounds: Bounds;
  area: number;
  rows?: Int32Array[];
  depth?: number;
  parent?: number;
}

/**
 * Groups outlines that don't cross. Each group has an area, followed by the holes that lie directly in it. Outlines without
 * area are left out.
 */
export function groupNestedAreas(paths: PathData[]): number[][] {
  const outlines = paths.map((path): Outline => {
    const points = path.getPoints({ minSegments: 4, maxSegments: 16 });
    return { points, bounds: boundsOf(points), area: polygonArea(points) };
  });
  const index = new AreaIndex(outlines);
  const largestFirst = outlines
    .map((_, at) => at)
    .filter((at) => outlines[at]!.area > 0)
    .sort((a, b) => outlines[b]!.area - outlines[a]!.area);
  for (const at of largestFirst) {
    const outline = outlines[at]!;
    const inside = innerPoint(outline);
    let parent: number | undefined;
    for (const other of index.near(inside)) {
      const around = outlines[other]!;
      if (around.area <= outline.area || (parent !== undefined && around.area >= outlines[parent]!.area))
        continue;
      if (holds(around.bounds, outline.bounds) && contains(around, inside)) parent = other;
    }
    outline.parent = parent;
    outline.depth = parent === undefined ? 0 : outlines[parent]!.depth! + 1;
  }

  const groups = new Map<number, number[]>();
  outlines.forEach(({ depth }, at) => {
    if (depth !== undefined && depth % 2 === 0) groups.set(at, [at]);
  });
  outlines.forEach(({ depth, parent }, at) => {
    if (depth !== undefined && depth % 2 === 1) groups.get(parent!)!.push(at);
  });
  return [...groups.values()];
}

/**
 * Finds the outlines whose boxes may contain a point. Each outline is listed in the cells of a grid, which is coarser for
 * larger outlines.
 */
class AreaIndex {
  private readonly cells = new Map<string, number[]>();
  private readonly levels = new Set<number>();

  constructor(outlines: Outline[]) {
    outlines.forEach(({ area, bounds: { minX, minY, maxX, maxY } }, at) => {
      if (area === 0) return;
      const level = Math.ceil(Math.log2(Math.max(maxX - minX, maxY - minY)));
      this.levels.add(level);
      for (const key of new Set(
        [minX, maxX].flatMap((x) => [minY, maxY].map((y) => AreaIndex.keyOf(level, { x, y }))),
      )) {
        const cell = this.cells.get(key);
        if (cell) cell.push(at);
        else this.cells.set(key, [at]);
      }
    });
  }

  *near(point: Point): Generator<number> {
    for (const level of this.levels) yield* this.cells.get(AreaIndex.keyOf(level, point)) ?? [];
  }

  private static keyOf(level: number, { x, y }: Point): string {
    const side = 2 ** level;
    return `${level}:${Math.floor(x / side)},${Math.floor(y / side)}`;
  }
}

function boundsOf(points: number[]): Bounds {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (let at = 0; at < points.length; at += 2) {
    bounds.minX = Math.min(bounds.minX, points[at]!);
    bounds.maxX = Math.max(bounds.maxX, points[at]!);
    bounds.minY = Math.min(bounds.minY, points[at + 1]!);
    bounds.maxY = Math.max(bounds.maxY, points[at + 1]!);
  }
  return bounds;
}

function holds(outer: Bounds, inner: Bounds): boolean {
  return (
    outer.minX <= inner.minX &&
    outer.minY <= inner.minY &&
    outer.maxX >= inner.maxX &&
    outer.maxY >= inner.maxY
  );
}

/** The x values at which the outline crosses a horizontal line, from left to right. */
function crossings(outline: Outline, y: number): number[] {
  const { points } = outline;
  const found: number[] = [];
  for (const at of sidesNear(outline, y)) {
    const next = (at + 2) % points.length;
    const [x1, y1, x2, y2] = [points[at]!, points[at + 1]!, points[next]!, points[next + 1]!];
    if (y1 > y !== y2 > y) found.push(x1 + ((y - y1) / (y2 - y1)) * (x2 - x1));
  }
  return found.sort((a, b) => a - b);
}

function contains(outline: Outline, { x, y }: Point): boolean {
  return crossings(outline, y).filter((crossing) => crossing > x).length % 2 === 1;
}

/** A point far from all sides: the middle of the widest part at half height. */
function innerPoint(outline: Outline): Point {
  const { minY, maxY } = outline.bounds;
  // Not exactly half the height, as corners often lie there.
  const y = minY + 0.4987 * (maxY - minY);
  const found = crossings(outline, y);
  let [x, width] = [outline.points[0]!, 0];
  for (let at = 0; at + 1 < found.length; at += 2) {
    const gap = found[at + 1]! - found[at]!;
    if (gap > width) [x, width] = [found[at]! + gap / 2, gap];
  }
  return { x, y };
}

const SIDES_PER_ROW = 8;

/**
 * The sides that may cross this height. Large outlines are checked thousands of times, so their sides are sorted into rows.
 */
function sidesNear(outline: Outline, y: number): ArrayLike<number> & Iterable<number> {
  const { points, bounds } = outline;
  const count = Math.ceil(points.length / 2 / SIDES_PER_ROW);
  const rowAt = (height: number) =>
    Math.min(
      count - 1,
      Math.max(0, Math.floor(((height - bounds.minY) / (bounds.maxY - bounds.minY)) * count)),
    );
  if (!outline.rows) {
    const rows = Array.from({ length: count }, (): number[] => []);
    for (let at = 0; at < points.length; at += 2) {
      const ends = [rowAt(points[at + 1]!), rowAt(points[(at + 3) % points.length]!)];
      for (let row = Math.min(...ends); row <= Math.max(...ends); row++) rows[row]!.push(at);
    }
    outline.rows = rows.map((row) => Int32Array.from(row));
  }
  return outline.rows[rowAt(y)]!;
}
