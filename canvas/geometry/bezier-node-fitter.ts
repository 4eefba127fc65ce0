import { lerpPoint, pointDistance } from './points';
import type { Point } from './types';

const SAMPLES = 100;
const NEAR_ENOUGH = 0.0001;
const SMALLEST_STEP = 1e-12;
const STRAIGHT = 1e-10;

/** Geometry for anchor editing. A curve is the list of its control points, including both ends. */
export const BezierNodeFitter = {
  /** The levels of de Casteljau's algorithm at the curve's point that is nearest to the given one. */
  calControlPOfNodeAdd(curve: Point[], point: Point): Point[][] {
    return BezierNodeFitter.calculateControlPoints(BezierNodeFitter.computeT(curve, point), curve);
  },

  /** The parameter of the curve's point that is nearest to the given one. */
  computeT(curve: Point[], point: Point, from = 0, to = 1): number {
    let start = from;
    let step = (to - from) / SAMPLES;
    for (;;) {
      let best = { t: 0, distance: Number.POSITIVE_INFINITY };
      for (let index = 0; index <= SAMPLES; index++) {
        const t = start + index * step;
        const distance = pointDistance(BezierNodeFitter.calculateBezierPoint(t, curve), point);
        if (distance < best.distance) best = { t, distance };
        if (distance < NEAR_ENOUGH) return t;
      }
      if (step < SMALLEST_STEP) return best.t;
      start = Math.max(from, best.t - step);
      step = (Math.min(to, best.t + step) - start) / SAMPLES;
    }
  },

  /** The levels of de Casteljau's algorithm. The last one has a single point, which lies on the curve. */
  calculateControlPoints(t: number, curve: Point[]): Point[][] {
    const levels: Point[][] = [];
    for (let level = curve; level.length > 1; ) {
      level = level.slice(1).map((point, index) => lerpPoint(level[index]!, point, t));
      levels.push(level);
    }
    return levels;
  },

  calculateBezierPoint(t: number, curve: Point[]): Point {
    const n = curve.length - 1;
    const sum = { x: 0, y: 0 };
    curve.forEach(({ x, y }, k) => {
      const weight = BezierNodeFitter.binomialCoefficient(n, k) * (1 - t) ** (n - k) * t ** k;
      sum.x += weight * x;
      sum.y += weight * y;
    });
    return sum;
  },

  binomialCoefficient(n: number, k: number): number {
    let product = 1;
    for (let index = 1; index <= k; index++) product = (product * (n - k + index)) / index;
    return product;
  },

  calculateDistance: pointDistance,

  /** The middle one of a segment's sample points. */
  centerPOnCubicBezier(samples: Point[]): Point | undefined {
    return samples[Math.floor((samples.length - 1) / 2)];
  },

  /** Whether a quadratic (3 points) or cubic (4 points) curve is a straight line. */
  isBezierDegenerateToLine(points: Point[]): boolean {
    if (points.length !== 3 && points.length !== 4) {
      throw new Error('贝塞尔曲线点的数量必须是3个(二次贝塞尔)或4个(三次贝塞尔)');
    }
    const first = points[0]!;
    const last = points.at(-1)!;
    const length = pointDistance(first, last);
    return points.slice(1, -1).every(({ x, y }) => {
      const dx = x - first.x;
      const dy = y - first.y;
      if (length < STRAIGHT) return Math.abs(dx) < STRAIGHT && Math.abs(dy) < STRAIGHT;
      return Math.abs(dx * (last.y - first.y) - dy * (last.x - first.x)) < STRAIGHT * length;
    });
  },
};
