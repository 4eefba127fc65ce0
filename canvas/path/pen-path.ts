import type { PathCommand } from '../geometry/path-command';
import type { Point } from '../geometry/types';

/** A path as it was laid down with the pen. */
export type PenPath = {
  /** The anchors. */
  points: Point[];
  /** The handles of an anchor, the arriving one first; a corner has none. */
  controlPoints: Record<number, Point[]>;
  isClosePath: boolean;
};

const CLOSING_DISTANCE = 3;

/** A closing segment ends on the first anchor; no close follows it. */
export function* penCommands({ points, controlPoints, isClosePath }: PenPath): Generator<PathCommand> {
  if (points.length === 0) return;
  yield { type: 'M', values: [points[0]!.x, points[0]!.y] };
  for (let to = 1; to < points.length; to++) yield segment(to - 1, to);
  if (isClosePath) yield segment(points.length - 1, 0);

  function segment(from: number, to: number): PathCommand {
    const leaving = controlPoints[from]?.[1];
    const arriving = controlPoints[to]?.[0];
    const handles = [leaving, arriving].filter((handle) => handle !== undefined);
    const type = (['L', 'Q', 'C'] as const)[handles.length]!;
    return { type, values: [...handles, points[to]!].flatMap(({ x, y }) => [x, y]) };
  }
}

export function pointsWithin(a: Point, b: Point, tolerance = CLOSING_DISTANCE): boolean {
  return Math.abs(a.x - b.x) < tolerance && Math.abs(a.y - b.y) < tolerance;
}

/** Whether a click here closes the figure: on its first point, as soon as the figure reaches beyond that. */
export function isClosingPoint(point: Point, points: Point[], tolerance = CLOSING_DISTANCE): boolean {
  const [first] = points;
  if (!first || points.every((other) => pointsWithin(other, first, tolerance))) return false;
  return pointsWithin(point, first, tolerance);
}
