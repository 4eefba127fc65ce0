import type { Point } from '../../geometry/types';
import type { CurveInfo } from '../../text/curve';

/** The point on the same arc at another horizontal distance from the anchor. The distance is at most the radius. */
export function offsetOnArc({ curveDir, curveRadius = 0 }: CurveInfo, x: number): Point {
  if (curveDir === 0) return { x, y: 0 };
  const radius = Math.abs(curveRadius);
  const reached = Math.abs(x) < radius ? x : Math.sign(x) * radius;
  return { x: reached, y: curveDir * (radius - Math.sqrt(radius * radius - reached * reached)) };
}
