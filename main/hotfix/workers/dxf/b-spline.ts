import type { Point } from '@/canvas/geometry/types';

/**
 * A point with a higher weight draws the curve closer to it, which makes exact circles possible. By default all have the
 * same weight.
 */
export interface ControlPoint extends Point {
  weight?: number;
}

/** Splines with more control points are reduced before they are drawn. */
const MANY_POINTS = 500;
const MOST_KNOTS = 1500;
/** If the numbers of knots and points differ by more than this, the file contains doubled points. */
const KNOT_SURPLUS = 100;

/**
 * The polyline of a B-spline. The sample between two spans is contained twice. Empty if the numbers of points and knots
 * don't match. If there are too many points to compute, the control points themselves are returned.
 */
export function interpolateBSpline(
  controlPoints: ControlPoint[],
  degree: number,
  knotValues: number[],
  samplesPerSpan: number,
): Point[] {
  const isLarge = controlPoints.length > MANY_POINTS;
  const [points, knots] = isLarge ? dropDoubled(controlPoints, knotValues) : [controlPoints, knotValues];
  if (isLarge && knots.length > MOST_KNOTS) return points;
  if (degree < 1 || degree > points.length - 1 || knots.length !== points.length + degree + 1) return [];

  const polyline: Point[] = [];
  for (let span = degree; span < points.length; span++) {
    const [from, to] = [knots[span]!, knots[span + 1]!];
    if (!(from < to)) continue;
    for (let sample = 0; sample <= samplesPerSpan; sample++) {
      const point = evaluate(points, degree, knots, span, from + (sample / samplesPerSpan) * (to - from));
      if (Number.isFinite(point.x) && Number.isFinite(point.y)) polyline.push(point);
    }
  }
  return polyline;
}

function dropDoubled(points: ControlPoint[], knots: number[]): [ControlPoint[], number[]] {
  if (Math.abs(knots.length - points.length) <= KNOT_SURPLUS) return [points, knots];
  const kept = points.flatMap(({ x, y }, at) => {
    const before = points[at - 1];
    return before && before.x === x && before.y === y ? [] : [at];
  });
  const end = knots.at(-1)!;
  return [kept.map((at) => points[at]!), [...kept.map((at) => knots[at]!), end, end, end, end]];
}

/** De Boor's algorithm for a knot within the span. */
function evaluate(
  points: ControlPoint[],
  degree: number,
  knots: number[],
  span: number,
  knot: number,
): Point {
  const near = points
    .slice(span - degree, span + 1)
    .map(({ x, y, weight = 1 }) => ({ x: x * weight, y: y * weight, weight }));
  for (let level = 1; level <= degree; level++) {
    for (let at = degree; at >= level; at--) {
      const low = knots[span - degree + at]!;
      const part = (knot - low) / (knots[span + 1 + at - level]! - low);
      const [from, to] = [near[at - 1]!, near[at]!];
      const mix = (field: 'x' | 'y' | 'weight') => from[field] + part * (to[field] - from[field]);
      near[at] = { x: mix('x'), y: mix('y'), weight: mix('weight') };
    }
  }
  const { x, y, weight } = near[degree]!;
  return { x: x / weight, y: y / weight };
}
