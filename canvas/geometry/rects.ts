import { applyMatrix, IDENTITY } from './matrix';
import { rotatePoint } from './points';
import type { Bounds, Matrix, Point, Rect } from './types';

export function emptyBounds(): Bounds {
  return {
    minX: Number.POSITIVE_INFINITY,
    minY: Number.POSITIVE_INFINITY,
    maxX: Number.NEGATIVE_INFINITY,
    maxY: Number.NEGATIVE_INFINITY,
  };
}

export function addPointToBounds(bounds: Bounds, x: number, y: number): void {
  bounds.minX = Math.min(bounds.minX, x);
  bounds.minY = Math.min(bounds.minY, y);
  bounds.maxX = Math.max(bounds.maxX, x);
  bounds.maxY = Math.max(bounds.maxY, y);
}

export function addRectToBounds<B extends Bounds>(bounds: B, rect: Rect, matrix?: Matrix): B {
  for (const { x, y } of rectCorners(rect, matrix)) addPointToBounds(bounds, x, y);
  return bounds;
}

export function pointsBounds(points: Iterable<Point>): Bounds {
  const bounds = emptyBounds();
  for (const { x, y } of points) addPointToBounds(bounds, x, y);
  return bounds;
}

export function boundsToRect({ minX, minY, maxX, maxY }: Bounds): Rect {
  return { x: minX, y: minY, width: maxX - minX, height: maxY - minY };
}

export function pointsRect(points: Iterable<Point>): Rect {
  return boundsToRect(pointsBounds(points));
}

/** The corners, clockwise from the top left. */
export function boundsCorners({ minX, minY, maxX, maxY }: Bounds, matrix: Matrix = IDENTITY): Point[] {
  return [
    { x: minX, y: minY },
    { x: maxX, y: minY },
    { x: maxX, y: maxY },
    { x: minX, y: maxY },
  ].map((corner) => applyMatrix(matrix, corner));
}

export function rectCorners({ x, y, width, height }: Rect, matrix?: Matrix): Point[] {
  return boundsCorners({ minX: x, minY: y, maxX: x + width, maxY: y + height }, matrix);
}

/** Replaces the rectangle by the upright box around its transformed corners. */
export function transformRectBounds<R extends Rect>(rect: R, matrix: Matrix): R {
  return Object.assign(rect, pointsRect(rectCorners(rect, matrix)));
}

/** Uses the outer rectangle's own `contains`, with its rule for points on the edges. */
export function rectContainsRect(outer: { contains(x: number, y: number): boolean }, inner: Rect): boolean {
  return rectCorners(inner).every(({ x, y }) => outer.contains(x, y));
}

/** Rectangles that only touch don't overlap. */
export function rectsOverlap(
  x1: number,
  y1: number,
  w1: number,
  h1: number,
  x2: number,
  y2: number,
  w2: number,
  h2: number,
): boolean {
  return x1 < x2 + w2 && x1 + w1 > x2 && y1 < y2 + h2 && y1 + h1 > y2;
}

/** The top-left corner of a rectangle after it was turned about the pivot. */
export function rotatedRectCorner({ x, y, width, height }: Rect, angle: number, pivot?: Point): Point {
  const centre = rotatePoint({ x: x + width / 2, y: y + height / 2 }, angle, pivot);
  const corner = rotatePoint({ x: -width / 2, y: -height / 2 }, angle);
  return { x: centre.x + corner.x, y: centre.y + corner.y };
}

export function pointInBounds(
  { minX, minY, maxX, maxY }: Bounds,
  { x, y }: Point,
  tolerance = 0.001,
): boolean {
  return x >= minX - tolerance && x <= maxX + tolerance && y >= minY - tolerance && y <= maxY + tolerance;
}

/** 0 for points inside. The distances are scaled, so that a display's units can be compared with a view's. */
export function pointToRectDistance(
  x: number,
  y: number,
  minX: number,
  minY: number,
  maxX: number,
  maxY: number,
  sx = 1,
  sy = 1,
): number {
  return Math.hypot(Math.max(minX - x, 0, x - maxX) * sx, Math.max(minY - y, 0, y - maxY) * sy);
}

export function isValidRect({ x, y, width, height }: Rect): boolean {
  return [x, y, width, height].every(Number.isFinite) && width >= 0 && height >= 0;
}

export function isNonEmptyRect(rect: Rect): boolean {
  return isValidRect(rect) && (rect.width > 0 || rect.height > 0);
}
