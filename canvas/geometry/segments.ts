/*
 * Tests whether segments meet, how far a point is from a segment, whether it lies in a polygon,
 * and how large a polygon is. The functions share no state and leave their arguments unchanged.
 */
import { pointDistance, roundPointToMicro } from './points';
import type { Point } from './types';

export type Segment = readonly [Point, Point];

/** Whether the segments meet, including their ends. Parallel segments never do. */
export function segmentsCross(p1: Point, p2: Point, p3: Point, p4: Point): boolean {
  const d = (p1.x - p2.x) * (p3.y - p4.y) - (p1.y - p2.y) * (p3.x - p4.x);
  // Also true for a segment without length and for overlapping ones on the same line; going on
  // would divide by 0.
  if (d === 0) return false;
  // `t` and `u` tell how far along each segment the two lines cross. For 0,0 to 2,2 and 0,2 to
  // 2,0, `d` is -8 and both are 0.5.
  const t = ((p4.x - p3.x) * (p1.y - p3.y) - (p4.y - p3.y) * (p1.x - p3.x)) / d;
  const u = ((p2.x - p1.x) * (p1.y - p3.y) - (p2.y - p1.y) * (p1.x - p3.x)) / d;
  return t >= 0 && t <= 1 && u >= 0 && u <= 1;
}

export function anySegmentsIntersect(segmentsA: Segment[], segmentsB: Segment[]): boolean {
  return segmentsA.some(([a1, a2]) => segmentsB.some(([b1, b2]) => segmentsCross(a1, a2, b1, b2)));
}

export function pointToSegmentDistance(p: Point, a: Point, b: Point): number {
  const dx = b.x - a.x;
  const dy = b.y - a.y;
  // If both ends coincide, the divisor 1 makes `t` 0, and the distance to `a` results.
  const t = ((p.x - a.x) * dx + (p.y - a.y) * dy) / (dx * dx + dy * dy || 1);
  const along = Math.min(1, Math.max(0, t));
  return pointDistance(p, { x: a.x + along * dx, y: a.y + along * dy });
}

/** By the even-odd rule. The polygon is closed automatically. */
export function pointInPolygon(point: Point, polygon: Point[]): boolean {
  const p = roundPointToMicro(point);
  const vertices = polygon.map(roundPointToMicro);
  let isInside = false;
  let before = vertices.at(-1)!;
  for (const vertex of vertices) {
    // Only edges with ends on different sides of the point's height count, so the division below
    // never meets a level edge.
    if (
      vertex.y > p.y !== before.y > p.y &&
      p.x < ((before.x - vertex.x) * (p.y - vertex.y)) / (before.y - vertex.y) + vertex.x
    ) {
      isInside = !isInside;
    }
    before = vertex;
  }
  return isInside;
}

/** The area of a closed polygon, given as a flat list. */
export function polygonArea(points: ArrayLike<number>): number {
  if (points.length < 6) return 0;
  let doubled = 0;
  for (let at = 0; at < points.length; at += 2) {
    // The remainder joins the last corner to the first.
    const next = (at + 2) % points.length;
    doubled += points[at]! * points[next + 1]! - points[next]! * points[at + 1]!;
  }
  return Math.abs(doubled) / 2;
}
