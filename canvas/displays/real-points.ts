import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { applyMatrix } from '../geometry/matrix';
import type { PathData } from '../geometry/path-data';
import { addPointToBounds } from '../geometry/rects';
import type { Bounds, Matrix, Point } from '../geometry/types';
import type { Display } from './display';
import { matrixIn } from './transforms';

const log = createTaggedLogger('[display]');

/** The points of a flat list, without those that aren't numbers. */
export function combinePoints(coordinates: ArrayLike<number>): Point[] {
  const points: Point[] = [];
  for (let at = 0; at < coordinates.length; at += 2) {
    const x = coordinates[at]!;
    const y = coordinates[at + 1]!;
    if (Number.isNaN(x) || Number.isNaN(y)) log.warn('pathPointUtils combinePoints points is NaN!!');
    else points.push({ x, y });
  }
  return points;
}

/** The points of each contour. */
export const pathPointLists = (path: PathData): Point[][] =>
  [...path.iterateContoursAsPathData()].map((contour) => combinePoints(contour.getPoints()));

/** Converts the display's points to the container's coordinates, if one is given. */
export function pointsInContainer(points: Point[], display: Container, container?: Container): Point[] {
  if (!container) return points;
  const matrix = matrixIn(display, container);
  return points.map((point) => applyMatrix(matrix, point));
}

/**
 * The outline as one list of points. By default this leaves out a point that repeats the one before, and the end of a closed
 * outline. A line that comes back to an earlier point keeps it.
 */
export function displayRealPoints(
  display: Display & { getOriginalPoints(): number[] },
  container?: Container,
): Point[][] {
  const points = pointsInContainer(combinePoints(display.getOriginalPoints()), display, container);
  if (!display.exportOption.removeSamePoint) return [points];
  const isSame = (one: Point, other?: Point) => one.x === other?.x && one.y === other.y;
  const kept = points.filter((point, at) => !isSame(point, points[at - 1]));
  if (display.isClosePath && kept.length > 1 && isSame(kept.at(-1)!, kept[0])) kept.pop();
  return [kept];
}

export function addPointsToBounds<B extends Bounds>(
  bounds: B,
  coordinates: ArrayLike<number>,
  { a, b, c, d, tx, ty }: Matrix,
): B {
  for (let at = 0; at < coordinates.length; at += 2) {
    const x = coordinates[at]!;
    const y = coordinates[at + 1]!;
    addPointToBounds(bounds, a * x + c * y + tx, b * x + d * y + ty);
  }
  return bounds;
}
