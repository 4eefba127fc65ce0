import { applyMatrix } from '@/canvas/geometry/matrix';
import type { Matrix, Point } from '@/canvas/geometry/types';

/** Part of an ellipse: its points are center + u·cosine + v·sine of the angle. */
export interface EllipseArc {
  center: Point;
  u: Point;
  v: Point;
  start: number;
  /** The angle from the start to the end. A negative one runs backwards. */
  sweep: number;
}

export const FULL_TURN = 2 * Math.PI;

/** The point at a fraction of the arc, from 0 to 1. */
export function pointOnArc({ center, u, v, start, sweep }: EllipseArc, part: number): Point {
  const cosine = Math.cos(start + part * sweep);
  const sine = Math.sin(start + part * sweep);
  return { x: center.x + u.x * cosine + v.x * sine, y: center.y + u.y * cosine + v.y * sine };
}

/** The arc between two vertices of a polyline. */
export function bulgeArc(from: Point, to: Point, bulge: number): EllipseArc {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const aside = (1 - bulge * bulge) / (4 * bulge);
  const center = { x: (from.x + to.x) / 2 - dy * aside, y: (from.y + to.y) / 2 + dx * aside };
  const u = { x: from.x - center.x, y: from.y - center.y };
  return { center, u, v: { x: -u.y, y: u.x }, start: 0, sweep: 4 * Math.atan(bulge) };
}

export function transformArc(arc: EllipseArc, matrix: Matrix): EllipseArc {
  const direction = { ...matrix, tx: 0, ty: 0 };
  return {
    ...arc,
    center: applyMatrix(matrix, arc.center),
    u: applyMatrix(direction, arc.u),
    v: applyMatrix(direction, arc.v),
  };
}

/** Both ends, and the points where the arc turns back along x or y. They determine its bounding box. */
export function arcExtremes(arc: EllipseArc): Point[] {
  const { u, v, start, sweep } = arc;
  const parts = [0, 1];
  for (const turning of [Math.atan2(v.x, u.x), Math.atan2(v.y, u.y)]) {
    for (const angle of [turning, turning + Math.PI]) {
      const ahead = (((Math.sign(sweep) * (angle - start)) % FULL_TURN) + FULL_TURN) % FULL_TURN;
      if (ahead < Math.abs(sweep)) parts.push(ahead / Math.abs(sweep));
    }
  }
  return parts.map((part) => pointOnArc(arc, part));
}
