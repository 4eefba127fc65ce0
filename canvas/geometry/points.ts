import type { Point } from './types';

/** Points closer than this on both axes are the same point. */
export const POINT_TOLERANCE = 0.000001;
const ANGLE_TOLERANCE = degToRad(0.001);

export type Pair = readonly [number, number];

export function degToRad(degrees: number): number {
  return (degrees / 180) * Math.PI;
}

export function radToDeg(radians: number): number {
  return (radians * 180) / Math.PI;
}

export function pointDistance(a: Point, b: Point): number {
  return Math.hypot(b.x - a.x, b.y - a.y);
}

export function pointAngle(a: Point, b: Point): number {
  return Math.atan2(b.y - a.y, b.x - a.x);
}

/** Whether two directions are parallel, whichever way they point. */
export function anglesCollinear(angle1: number, angle2: number, tolerance = ANGLE_TOLERANCE): boolean {
  // Rounding errors may make opposite directions a little less than half a turn apart.
  const beyond = Math.abs(angle1 - angle2) % Math.PI;
  return Math.min(beyond, Math.PI - beyond) < tolerance;
}

export function pointsNear(a?: Point | null, b?: Point | null, tolerance = POINT_TOLERANCE): boolean {
  return !!a && !!b && Math.abs(a.x - b.x) < tolerance && Math.abs(a.y - b.y) < tolerance;
}

export function pairsNear(a?: Pair | null, b?: Pair | null, tolerance = POINT_TOLERANCE): boolean {
  return !!a && !!b && Math.abs(a[0] - b[0]) < tolerance && Math.abs(a[1] - b[1]) < tolerance;
}

export function rotatePoint(point: Point, angle: number, centre: Point = { x: 0, y: 0 }): Point {
  const cosine = Math.cos(angle);
  const sine = Math.sin(angle);
  const dx = point.x - centre.x;
  const dy = point.y - centre.y;
  return { x: dx * cosine - dy * sine + centre.x, y: dy * cosine + dx * sine + centre.y };
}

export function mirrorPoint(point: Point, centre: Point): Point {
  return { x: 2 * centre.x - point.x, y: 2 * centre.y - point.y };
}

export function lerpPoint(p: Point, q: Point, t: number): Point {
  return { x: p.x * (1 - t) + q.x * t, y: p.y * (1 - t) + q.y * t };
}

export function roundPointToMicro({ x, y }: Point): Point {
  return { x: Math.round(x * 1e6) / 1e6, y: Math.round(y * 1e6) / 1e6 };
}

/** The acute angle between a line in this direction and the x-axis, in degrees. */
export function foldAngle(degrees: number): number {
  const folded = (((degrees % 360) + 360) % 360) % 180;
  return folded > 90 ? 180 - folded : folded;
}

/** Converts a direction on the page to one in the box of an object that is scaled by the ratio on one axis. */
export function getObjBoundAngleFromGlobalAngle(degrees: number, ratio: number): number {
  const folded = degToRad(foldAngle(degrees));
  const turn = radToDeg(Math.atan(Math.tan(folded) * ratio) - folded);
  return degrees + Math.sign(Math.tan(degToRad(degrees))) * turn;
}

export function getGlobalAngleFromObjBoundAngle(degrees: number, ratio: number): number {
  return getObjBoundAngleFromGlobalAngle(degrees, 1 / ratio);
}
