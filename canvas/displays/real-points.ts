import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { applyMatrix } from '../geometry/matrix';
import type { PathData } from '../geometry/path-data';
import { addPointToBounds } from '../geometry/rects';
import type { Bounds, Matrix, Point } from '../geometry/types';
import type { Display } from './display';
import { matrixIn } from './transforms';

const log = createTaggedLogger('[display]');

/** The points of a flat list; those that are no numbers are left out. */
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

/** The points of the display in the container's coordinates, or in its own without a container. */
export function pointsInContainer(points: Point[], display: Container, container?: Container): Point[] {
  if (!container) return points;
  const matrix = matrixIn(display, container);
  return points.map((point) => applyMatrix(matrix, point));
}

/**
 * The outline as one list of points. Unless the display's export asks for all, a point that repeats the one before is left out,
 * and the end of a closed outline; a line that comes back to one of its points goes through it again.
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
