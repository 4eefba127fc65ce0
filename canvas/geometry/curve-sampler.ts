/*
 * Turns Bézier curves into flat lists of x and y. A curve's length is estimated from its chord and
 * its control polygon, the settings turn this into a number of segments, and the parameter then
 * runs evenly through them. Points are appended to the list that the caller passes, so several
 * curves can fill one list.
 */
import { type CurveOptions, CurveSettings } from './curve-settings';

/** Cuts curves into points. The curve's start is left out, its end is the last point. */
export class CurveSampler {
  readonly settings: CurveSettings;

  constructor(options?: CurveOptions) {
    this.settings = new CurveSettings(options);
  }

  countQuadraticBezierPoints(x0: number, y0: number, cx: number, cy: number, x: number, y: number): number {
    // A chord of 60 and a hull of 100 give (2 * 60 + 100) / 3, about 73.3. With a longest segment
    // of 10 that makes 8 segments, before the minimum and maximum apply.
    const hull = Math.hypot(cx - x0, cy - y0) + Math.hypot(x - cx, y - cy);
    return this.settings._segmentsCount((2 * Math.hypot(x - x0, y - y0) + hull) / 3);
  }

  countCubicBezierPoints(
    x0: number,
    y0: number,
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
  ): number {
    const hull =
      Math.hypot(c1x - x0, c1y - y0) + Math.hypot(c2x - c1x, c2y - c1y) + Math.hypot(x - c2x, y - c2y);
    return this.settings._segmentsCount((Math.hypot(x - x0, y - y0) + hull) / 2);
  }

  getQuadraticBezierPoints(
    x0: number,
    y0: number,
    cx: number,
    cy: number,
    x: number,
    y: number,
    out: number[] = [],
  ): number[] {
    const segments = this.countQuadraticBezierPoints(x0, y0, cx, cy, x, y);
    for (let index = 1; index <= segments; index++) {
      const t = index / segments;
      const u = 1 - t;
      out.push(u * u * x0 + 2 * u * t * cx + t * t * x, u * u * y0 + 2 * u * t * cy + t * t * y);
    }
    return out;
  }

  getCubicBezierPoints(
    x0: number,
    y0: number,
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    out: number[] = [],
  ): number[] {
    const segments = this.countCubicBezierPoints(x0, y0, c1x, c1y, c2x, c2y, x, y);
    // Beginning at 1 leaves out the start. The last t is exactly 1, so the curve ends on its end
    // point without rounding.
    for (let index = 1; index <= segments; index++) {
      const t = index / segments;
      const u = 1 - t;
      const a = u * u * u;
      const b = 3 * u * u * t;
      const c = 3 * u * t * t;
      const d = t * t * t;
      out.push(a * x0 + b * c1x + c * c2x + d * x, a * y0 + b * c1y + c * c2y + d * y);
    }
    return out;
  }
}
