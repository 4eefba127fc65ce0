import type { PathCommand } from '../geometry/path-command';
import type { Point } from '../geometry/types';

/** A path that was drawn with the pen. */
export type PenPath = {
  /** The anchors. */
  points: Point[];
  /** The handles of each anchor, the arriving one first. Corners have none. */
  controlPoints: Record<number, Point[]>;
  isClosePath: boolean;
};

const CLOSING_DISTANCE = 3;

/** A closed path ends with a segment to the first anchor, without a close command. */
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

/** Whether a click here closes the shape: it has to be on the first point, and the shape must have other points. */
export function isClosingPoint(point: Point, points: Point[], tolerance = CLOSING_DISTANCE): boolean {
  const [first] = points;
  if (!first || points.every((other) => pointsWithin(other, first, tolerance))) return false;
  return pointsWithin(point, first, tolerance);
}
